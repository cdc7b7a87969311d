// Keeps the user company while a sign-in is open elsewhere, and notices by itself when it has ended.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isOneOf } from '#shared/checks.ts';
import type { SiteMcpConnectionStatus as Status } from '#shared/providers/site-access.ts';
import type { DialogChoice } from '../../../contracts/core/orvan-dialog.ts';
import type { ServerKey } from '../../../contracts/integrations/connecting.ts';
import type { TaskInputOptions } from '../../../contracts/tasks/answers/task-input.ts';
import type { AgentConversation, AgentState } from './agent-conversation.ts';

type Server = ServerKey & { readonly label: string };

const POLL_MS = 2000;
const RETRY_MS = 5000;
const FAILED = ['error', 'needs_login', 'disconnected', 'available'] as const;

const CHOICES = [
  { value: 'check', label: 'Check connection' },
  { value: 'reopen', label: 'Open authorization again' },
  { value: 'done', label: 'Finish for now' },
];

/** A question that is answered by pressing one of its choices. */
export function choiceQuestion(choices: readonly DialogChoice[]): TaskInputOptions {
  return {
    choices,
    singleChoice: true,
    choiceButtons: true,
    choiceDescriptions: true,
    choicesRequired: true,
    confirmLabel: 'Continue',
  };
}

function post(action: 'status' | 'continue-authorization', { origin, serverId }: ServerKey): Promise<Status> {
  return window.OrvanApi.json(`/api/mcp/connections/${action}`, {
    method: 'POST',
    body: { origin, serverId },
  });
}

/** Goes on waiting for a sign-in in a saved task: no page is opened unasked. */
export async function resumeWaiting(
  conversation: AgentConversation,
  server: Server,
): Promise<AgentState | null> {
  const status = await conversation.request(post('status', server));
  if (status?.state !== 'connected') return waitForAuthorization(conversation, server, status);
  conversation.succeed(status, server.label);
  return null;
}

/** Gives the state with which the agent goes on after a failure, or ends for now; null when it is done. */
export async function waitForAuthorization(
  conversation: AgentConversation,
  server: Server,
  first: Status | null,
): Promise<AgentState | null> {
  const { label } = server;
  conversation.save({ stage: 'awaiting_login', ...server });
  let known = first;
  let lastNote = '';
  while (conversation.isAlive()) {
    const asked = askWhileWatching(conversation, server, known);
    if (known?.authorizationUrl) {
      const { authorizationUrl: url, authorizationMode: mode, userCode } = known;
      const isOpen = await conversation.openSignIn({ url, mode, userCode, label });
      conversation.say(openingText(label, known === first, isOpen && (mode ?? 'browser')));
    }
    const { choice, noticed } = await asked;
    if (!choice) return null;
    if (choice === 'done') return { stage: 'finished' };

    const action = choice === 'reopen' ? 'continue-authorization' : 'status';
    const status = noticed ?? (await conversation.request(post(action, server)));
    if (status?.state === 'connected') {
      conversation.succeed(status, label);
      return null;
    }
    if (status && !status.authorizationUrl && isOneOf(status.state, FAILED)) {
      conversation.say(
        status.error || 'Authorization is no longer pending. Start a new connection when you are ready.',
      );
      return { stage: 'choose_connection' };
    }
    const note =
      status?.state === 'awaiting_login'
        ? 'I’m still waiting for authorization to finish. Complete authorization in the opened window, then check again.'
        : 'I could not verify the connection yet. You can check again or finish for now.';
    if (status && !status.authorizationUrl && note !== lastNote) {
      conversation.say(note);
      lastNote = note;
    }
    const before = known && { ...known, authorizationUrl: null };
    known = status?.authorizationUrl ? status : status && { ...before, ...status };
    known ??= before;
  }
  return null;
}

/** Asks the user, and answers for them as soon as the connection has settled. */
async function askWhileWatching(conversation: AgentConversation, server: Server, known: Status | null) {
  let noticed: Status | undefined;
  let isOpen = true;
  let timer = setTimeout(poll, POLL_MS);

  async function poll(): Promise<void> {
    const status = await post('status', server).catch(() => null);
    if (!isOpen || !conversation.isAlive()) return;
    if (status && known?.attemptId && status.attemptId !== known.attemptId) {
      const error = 'This authorization attempt was replaced. Connect again to continue.';
      noticed = { ...status, state: 'needs_login', error };
    } else if (status && isOneOf(status.state, ['connected', ...FAILED])) {
      noticed = status;
    }
    if (noticed) conversation.choose('check');
    else timer = setTimeout(poll, status ? POLL_MS : RETRY_MS);
  }

  const detail = known?.userCode
    ? `Enter verification code ${known.userCode} on the provider’s device authorization page in any signed-in browser. This task will update when authorization finishes.`
    : 'Authorize account access in the other tab. This task will update when authorization finishes. Website sign-in is separate.';
  const answer = await conversation.ask({ ...choiceQuestion(CHOICES), title: 'Finish connecting', detail });
  isOpen = false;
  clearTimeout(timer);
  return { choice: answer?.choices?.[0], noticed };
}

function openingText(label: string, isFirst: boolean, openedIn: 'browser' | 'external' | false): string {
  const [first, again] = {
    external: [
      `Authorize ${label} in your regular browser using the verification code shown here. This task will update automatically.`,
      `The authorization page for ${label} is open in your regular browser. Enter the current verification code shown here.`,
    ],
    browser: [
      `Authorize ${label} access in the new ${BRAND_NAME} tab, then return to this task. This connects your account to Ask; signing in to the website is separate.`,
      `A new authorization tab for ${label} is open in ${BRAND_NAME}. Finish there, then return here. The website may still require a separate sign-in.`,
    ],
    nowhere: [
      `I found ${label}, but could not open its authorization page. Use “Open authorization again” to retry.`,
      `I could not open a new authorization page for ${label}. Try again.`,
    ],
  }[openedIn || 'nowhere'];
  return (isFirst ? first : again) ?? '';
}
