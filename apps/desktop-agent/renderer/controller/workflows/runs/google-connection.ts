// Connects an app of Google's, or switches the account, from within the task of a run that waits for it.
import type { GoogleAuthorizationStatus } from '#shared/integrations/google.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { TaskInputAnswer, TaskInputOptions } from '../../../contracts/tasks/answers/task-input.ts';

export interface GoogleConnectionSources {
  readonly api: Pick<ApiGlobal, 'json'>;
  /** Asks in the run's task. Never confirmed once that has moved on. */
  ask(question: TaskInputOptions): Promise<Pick<TaskInputAnswer, 'confirmed'>>;
  isCurrent(): boolean;
  openExternalAuthorizationUrl(url: string): Promise<boolean>;
}

export const CONNECTION_STYLE = {
  chatInput: true,
  variant: 'connection',
  dismissal: 'pause',
  cancelLabel: 'Not now',
} as const;

const SWITCH_ACCOUNT = {
  title: 'Switch Google account',
  confirmLabel: 'Choose Google account',
  detail:
    'Choose the account to send this invite from. This also switches your connected Gmail, Drive, and Sheets account.\n\nYour meeting details stay here. You’ll review the invite before sending.',
};

interface Words {
  /** The card that begins the sign-in, and comes back after a setback. */
  readonly connect: Pick<TaskInputOptions, 'title' | 'confirmLabel' | 'detail'>;
  /** The title while the sign-in is open. */
  readonly finish: string;
  /** What the app is called in the middle of a sentence. */
  readonly app: string;
  readonly next: string;
  readonly purpose: string;
  /** What a setback leaves as it was. */
  readonly unsent: string;
  readonly kept: string;
}

const CALENDAR: Words = {
  connect: {
    title: 'Connect your calendar',
    confirmLabel: 'Connect Google Calendar',
    detail:
      'Connect Google Calendar once. Next time, just tell Orvanta who to invite and when.\n\nYou’ll review every invitation before it’s sent.',
  },
  finish: 'Finish connecting your calendar',
  app: 'Calendar',
  next: 'I’ll bring you back here to review the invite.',
  purpose: 'create invitations',
  unsent: 'Nothing was sent.',
  kept: 'Your meeting details are kept.',
};

function wordsFor(app: string): Words {
  return {
    connect: {
      title: `Connect ${app}`,
      confirmLabel: `Connect ${app}`,
      detail: `The next step needs your permission to use ${app}. The automation goes on once it’s connected.`,
    },
    finish: `Finish connecting ${app}`,
    app,
    next: 'The automation then goes on.',
    purpose: 'go on',
    unsent: 'This step was not done.',
    kept: 'The automation waits for it.',
  };
}

const checkCard = ({ app, next }: Words) => ({
  confirmLabel: 'Check connection',
  detail: `Finish signing in with Google and allow ${app} access. ${next}`,
});
const reopenCard = ({ app }: Words) => ({
  confirmLabel: 'Open Google sign-in',
  detail: `Google sign-in is still waiting to finish. If you closed the sign-in tab, open it again to connect ${app}.`,
});
const ENDINGS: { readonly [Status in GoogleAuthorizationStatus]?: string } = {
  cancelled: 'Google sign-in was cancelled.',
  expired: 'The Google sign-in link expired.',
  failed: 'Google sign-in could not finish.',
  needs_reconnect: 'Google Calendar needs to be reconnected.',
};

/** What is to be connected. Without `access` it is the calendar, to send invitations. */
export interface GoogleConnection {
  readonly changeAccount?: boolean;
  /** Why a step that was approved has not been done. */
  readonly setback?: string;
  readonly access?: { readonly service: string; readonly permissions: readonly string[] };
}

/**
 * Has the user connect an app of Google's. True once it is connected; false when they stop. It never fails: a setback
 * is said on the next card.
 */
export async function connectGoogle(
  sources: GoogleConnectionSources,
  { changeAccount = false, access, setback }: GoogleConnection = {},
): Promise<boolean> {
  const { api, ask, isCurrent } = sources;
  const words = access ? wordsFor(access.service) : CALENDAR;
  const permissions = access?.permissions ?? ['calendar'];
  let card = changeAccount ? SWITCH_ACCOUNT : { ...words.connect, ...(setback && { detail: setback }) };
  while (isCurrent() && (await ask({ ...CONNECTION_STYLE, ...card })).confirmed) {
    const started = await api
      .json('/api/connections/google-workspace/start', { method: 'POST', body: { permissions } })
      .catch(() => null);
    const outcome = started?.authorizationUrl
      ? await signIn(sources, started.authorizationUrl, words, permissions)
      : `I couldn’t start the ${words.app} connection. Try again when you’re ready. ${words.kept}`;
    if (typeof outcome === 'boolean') return outcome && isCurrent();
    card = { ...card, detail: outcome };
  }
  return false;
}

/** Whether it is connected, or the setback with which the first card comes back. */
async function signIn(
  sources: GoogleConnectionSources,
  url: string,
  words: Words,
  permissions: readonly string[],
): Promise<boolean | string> {
  const { api, ask, isCurrent } = sources;
  const { app, finish, unsent, kept, purpose } = words;
  const [check, reopen] = [checkCard(words), reopenCard(words)];
  let [form, detail, opensPage] = [check, check.detail, true];
  while (isCurrent()) {
    // The card comes first: the page that ends the sign-in answers it.
    const answer = ask({
      ...CONNECTION_STYLE,
      title: finish,
      authorizationProvider: 'google_workspace',
      ...form,
      detail,
    });
    if (opensPage && !(await sources.openExternalAuthorizationUrl(url).catch(() => false)))
      return `Google sign-in could not open. Try again; ${kept.charAt(0).toLowerCase()}${kept.slice(1)}`;
    opensPage = false;
    if (!(await answer).confirmed) {
      if (isCurrent())
        await api.json('/api/connections/google-workspace/cancel', { method: 'POST' }).catch(() => null);
      return false;
    }

    const state = await api
      .json('/api/connections/google-workspace', { cache: 'no-store' })
      .catch(() => null);
    if (!state) {
      detail = `I couldn’t check ${app} access. You can check again; ${kept.charAt(0).toLowerCase()}${kept.slice(1)}`;
      continue;
    }
    const status = state.authorization?.status ?? 'connected';
    if (ENDINGS[status]) return `${ENDINGS[status]} ${unsent} Connect again when you’re ready.`;
    if (status === 'connected') {
      const granted: Readonly<Record<string, boolean | undefined>> = state.permissions;
      if (state.connected && state.email && permissions.every((name) => granted[name])) return true;
      return `${app} access was not granted. Connect again and allow ${app} access to ${purpose}. ${kept}`;
    }
    opensPage = form === reopen;
    form = opensPage ? check : reopen;
    detail = form.detail;
  }
  return false;
}
