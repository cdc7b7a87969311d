// How a request goes on that stopped because an app was not connected.
import { taskRecoveryForExecution } from '#shared/tasks/task-recovery.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskResume } from '../../contracts/providers/calendar.ts';
import type { ActionButton } from '../../contracts/tasks/conversation/conversation.ts';
import { signInOf } from '../../page/results/sign-in-message.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { askNext, isTurnWorking } from '../tasks/contract.ts';

/** What is to be asked again, if anything. */
type CommandOf = (waiting: Partial<TaskExecution>, taskCommand: string) => string | undefined;

export const commandAfterSignIn: CommandOf = (waiting, taskCommand) =>
  taskRecoveryForExecution(waiting, taskCommand)?.continuation?.command;

/** Remembers how a task goes on, for the button under the answer that tells what is missing. */
export function captureResume(
  page: PageParts,
  { dataset }: ActionButton,
  commandOf: CommandOf,
): TaskResume | null {
  return dataset.surface === 'browser_ask'
    ? captureAskResume(page)
    : captureTaskResume(page, dataset, commandOf);
}

function captureTaskResume(page: PageParts, dataset: DOMStringMap, commandOf: CommandOf): TaskResume | null {
  const { task } = page.stores;
  const { currentTaskId, currentExecution: waiting, currentTaskCommand } = task.snapshot();
  // What is being asked beside it is another request.
  if (!currentTaskId || !waiting || isTurnWorking(page, currentTaskId)) return null;
  const command = commandOf(waiting, currentTaskCommand);
  if (!command && !isApprovedStep(waiting)) return null;
  // The button may stand under an earlier answer, whose request still waits for its sign-in.
  const asked = signInOf(cardOf(page, dataset)?.actions);
  if (asked && asked !== command) return null;
  const options = page.browser.loginContinuationOptions();
  return {
    state() {
      if (isElsewhere(page, currentTaskId)) return 'elsewhere';
      // The task comes back as it was saved.
      const isWaiting =
        task.snapshot().currentExecution?.reason === waiting.reason && !isTurnWorking(page, currentTaskId);
      return isWaiting ? 'waiting' : 'over';
    },
    isSigningIn: () => isSigningIn(page, currentTaskId),
    resume: (account) =>
      command ? void askNext(page, command, options).catch(reportError) : offerSending(account),
  };
}

/**
 * What to go on with for a request beside which something else has been asked since: its answer still stands
 * in the conversation on screen, and says what to go on with.
 */
export function captureEarlier(page: PageParts, { dataset }: ActionButton): TaskResume | null {
  const { task } = page.stores;
  const { currentTaskId, currentTaskRevision } = task.snapshot();
  const next = cardOf(page, dataset)?.actions?.find(({ command }) => command);
  const command = next?.command;
  if (!currentTaskId || !command) return null;
  const options = page.browser.loginContinuationOptions();
  return {
    state() {
      if (isElsewhere(page, currentTaskId)) return 'elsewhere';
      return task.snapshot().currentTaskRevision === currentTaskRevision ? 'waiting' : 'over';
    },
    isSigningIn: () => isSigningIn(page, currentTaskId),
    resume: (account) =>
      next.permission ? offerSending(account) : void askNext(page, command, options).catch(reportError),
  };
}

const cardOf = ({ conversation }: PageParts, { ownerMessageId }: DOMStringMap) =>
  conversation.conversationMessages().find(({ id }) => id === ownerMessageId);

const isElsewhere = ({ stores }: PageParts, taskId: string) =>
  stores.task.snapshot().currentTaskId !== taskId || stores.workspace.snapshot().taskRestorePending;
const isSigningIn = ({ stores }: PageParts, taskId: string) =>
  [...stores.browser.resources.browserLinkReturnTasks.values()].includes(taskId);

/** Whether a step waits as the person approved it. Nothing but their press sends it. */
const isApprovedStep = ({ reason }: Partial<TaskExecution>) => reason === 'permission_required';
const offerSending = (account = '') =>
  feature('toast').show(
    account
      ? `Google is connected as ${account}. You can send it now. If it was to come from another account, you see it again first.`
      : 'Google is connected. You can send it now.',
  );

function captureAskResume({ pageChat }: PageParts): TaskResume | null {
  const asked = pageChat.askTask();
  if (!asked) return null;
  const { activePageContext, isOfDock } = asked;
  // It goes on where it was asked, beside the same page.
  const place = { activePageContext, assistantPane: !isOfDock };
  const options = { ...place, continuation: 'login_complete', suppressInitialUserMessage: true } as const;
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
