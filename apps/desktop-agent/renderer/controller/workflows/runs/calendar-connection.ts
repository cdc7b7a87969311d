// Connects Google Calendar, or switches the account, from within the task of a run that waits for it.
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { TaskInputAnswer, TaskInputOptions } from '../../../contracts/tasks/answers/task-input.ts';

export interface CalendarConnectionSources {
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

const CONNECT = {
  title: 'Connect your calendar',
  confirmLabel: 'Connect Google Calendar',
  detail:
    'Connect Google Calendar once. Next time, just tell Orvanta who to invite and when.\n\nYou’ll review every invitation before it’s sent.',
};
const SWITCH_ACCOUNT = {
  title: 'Switch Google account',
  confirmLabel: 'Choose Google account',
  detail:
    'Choose the account to send this invite from. This also switches your connected Gmail, Drive, and Sheets account.\n\nYour meeting details stay here. You’ll review the invite before sending.',
};
const SIGN_IN = { title: 'Finish connecting your calendar', authorizationProvider: 'google_workspace' };
const CHECK = {
  confirmLabel: 'Check connection',
  detail:
    'Finish signing in with Google and allow Calendar access. I’ll bring you back here to review the invite.',
};
const REOPEN = {
  confirmLabel: 'Open Google sign-in',
  detail:
    'Google sign-in is still waiting to finish. If you closed the sign-in tab, open it again to connect Calendar.',
};

const NOT_STARTED =
  'I couldn’t start the Calendar connection. Try again when you’re ready. Your meeting details are kept.';
const NOT_OPENED = 'Google sign-in could not open. Try again; your meeting details are kept.';
const NOT_CHECKED = 'I couldn’t check Calendar access. You can check again; your meeting details are kept.';
const NOT_GRANTED =
  'Calendar access was not granted. Connect again and allow Calendar access to create invitations. Your meeting details are kept.';
const ENDINGS: Readonly<Record<string, string>> = {
  cancelled: 'Google sign-in was cancelled.',
  expired: 'The Google sign-in link expired.',
  failed: 'Google sign-in could not finish.',
  needs_reconnect: 'Google Calendar needs to be reconnected.',
};

/** True once Calendar is connected; false when the user stops. It never fails: a setback is said on the next card. */
export async function connectCalendar(
  sources: CalendarConnectionSources,
  { changeAccount = false } = {},
): Promise<boolean> {
  const { api, ask, isCurrent } = sources;
  let card = changeAccount ? SWITCH_ACCOUNT : CONNECT;
  while (isCurrent() && (await ask({ ...CONNECTION_STYLE, ...card })).confirmed) {
    const started = await api
      .json('/api/connections/google-workspace/start', {
        method: 'POST',
        body: { permissions: ['calendar'] },
      })
      .catch(() => null);
    const outcome = started?.authorizationUrl ? await signIn(sources, started.authorizationUrl) : NOT_STARTED;
    if (typeof outcome === 'boolean') return outcome && isCurrent();
    card = { ...card, detail: outcome };
  }
  return false;
}

/** Whether it is connected, or the setback with which the first card comes back. */
async function signIn(sources: CalendarConnectionSources, url: string): Promise<boolean | string> {
  const { api, ask, isCurrent } = sources;
  let [form, detail, opensPage] = [CHECK, CHECK.detail, true];
  while (isCurrent()) {
    // The card comes first: the page that ends the sign-in answers it.
    const answer = ask({ ...CONNECTION_STYLE, ...SIGN_IN, ...form, detail });
    if (opensPage && !(await sources.openExternalAuthorizationUrl(url).catch(() => false))) return NOT_OPENED;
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
      detail = NOT_CHECKED;
      continue;
    }
    const status = state.authorization?.status ?? 'connected';
    if (ENDINGS[status]) return `${ENDINGS[status]} Nothing was sent. Connect again when you’re ready.`;
    if (status === 'connected')
      return state.connected && state.permissions.calendar && state.email ? true : NOT_GRANTED;
    opensPage = form === REOPEN;
    form = opensPage ? CHECK : REOPEN;
    detail = form.detail;
  }
  return false;
}
