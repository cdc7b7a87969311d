// How a request goes on that stopped because an app was not connected.
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskResume } from '../../contracts/providers/calendar.ts';
import type { ActionButton } from '../../contracts/tasks/conversation/conversation.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { askNext, isTurnWorking } from '../tasks/contract.ts';

/** What is to be asked again, if anything. */
type CommandOf = (waiting: Partial<TaskExecution>, taskCommand: string) => string | undefined;

/** Remembers how a task goes on, for the button under the answer that tells what is missing. */
export function captureResume(
  page: PageParts,
  { dataset }: ActionButton,
  commandOf: CommandOf,
): TaskResume | null {
  return dataset.surface === 'browser_ask' ? captureAskResume(page) : captureTaskResume(page, commandOf);
}

function captureTaskResume(page: PageParts, commandOf: CommandOf): TaskResume | null {
  const { task } = page.stores;
  const { currentTaskId, currentExecution: waiting, currentTaskCommand } = task.snapshot();
  if (!currentTaskId || !waiting) return null;
  const command = commandOf(waiting, currentTaskCommand);
  if (!command && !isApprovedStep(waiting)) return null;
  const options = page.browser.loginContinuationOptions();
  return {
    state() {
      const { currentTaskId: shown, currentExecution: now } = task.snapshot();
      if (shown !== currentTaskId || page.stores.workspace.snapshot().taskRestorePending) return 'elsewhere';
      // The task comes back as it was saved.
      const isWaiting = now?.reason === waiting.reason && !isTurnWorking(page, currentTaskId);
      return isWaiting ? 'waiting' : 'over';
    },
    isSigningIn() {
      const { browserLinkReturnTasks } = page.stores.browser.resources;
      return [...browserLinkReturnTasks.values()].includes(currentTaskId);
    },
    resume: (account) =>
      command ? void askNext(page, command, options).catch(reportError) : offerSending(account),
  };
}

/** It waits as the person approved it, and nothing but their press sends it. */
const isApprovedStep = ({ reason }: Partial<TaskExecution>) => reason === 'permission_required';
const offerSending = (account = '') =>
  feature('toast').show(
    account
      ? `Google is connected as ${account}. You can send it now, if it is meant to come from there.`
      : 'Google is connected. You can send it now.',
  );

function captureAskResume({ pageChat }: PageParts): TaskResume | null {
  const asked = pageChat.askTask();
  if (!asked) return null;
  const options = { continuation: 'login_complete', suppressInitialUserMessage: true } as const;
  return {
    state() {
      const now = pageChat.askTask();
      if (now?.id !== asked.id) return 'elsewhere';
      return now.lastTurnId === asked.lastTurnId ? 'waiting' : 'over';
    },
    isSigningIn: () => false,
    resume: (account) =>
      isApprovedStep(asked.result?.execution ?? {})
        ? offerSending(account)
        : void pageChat.runAssistantTask(asked.command, options).catch(reportError),
  };
}
