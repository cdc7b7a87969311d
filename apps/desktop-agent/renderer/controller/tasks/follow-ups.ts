import type { FollowUpQueue } from '../../contracts/tasks/task-execution.ts';
import type { TaskTurnOptions } from '../../contracts/tasks/task-turn.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { hasPendingTurn } from './pending-turn.ts';
import { WEBSITE_QUESTION } from './website-question.ts';

/** Asks the task on screen, after the turn that still runs: a new one at once would end it. */
export async function askNext(
  page: PageParts,
  message: string,
  given: TaskTurnOptions = {},
): Promise<unknown> {
  const options = { ...pageContext(page), ...given };
  const { currentTaskId } = page.stores.task.snapshot();
  nameAfterQuestion(page, given.displayMessage || message);
  if (currentTaskId) page.stores.tabs.session(currentTaskId)?.inlineApproval?.options.onReply?.(message);
  const mustWait = currentTaskId !== null && hasPendingTurn(page, currentTaskId);
  return mustWait
    ? page.followUps.enqueue(currentTaskId, message, options)
    : page.turns.runAgentTurn(message, options);
}

/** A task that began with a website, and not with a question, is named after the first one. */
function nameAfterQuestion({ stores, conversation, history }: PageParts, message: string): void {
  if (stores.view.taskTitle?.textContent !== WEBSITE_QUESTION.title) return;
  const question = conversation.redactSensitiveMessage(message);
  const title = history.titleFromCommand(question);
  window.OrvanRenderer.surfaceState('taskHeader').patch('task-title', { children: title });
  stores.task.patch({ currentTaskInitialCommand: question });
}

/** A task that stands beside its page is asked about it, and keeps it in view. */
function pageContext({ stores: { workspace, browser } }: PageParts): TaskTurnOptions {
  const isBesidePage = workspace.presentation().taskOwnsBrowserDocument && browser.isBrowserPanelVisible();
  return isBesidePage ? { preserveBrowser: true, activePageContext: true } : {};
}

/** The follow-ups that wait for the task on screen, and how the composer tells of them. */
export function createFollowUps(page: PageParts): FollowUpQueue {
  const { task, tabs, view } = page.stores;
  const tell = (phase: 'queued' | 'running') => (count: number) => {
    view.statusEl.textContent = feature('taskComposer').renderFollowUp({ phase, count }).status;
    showWaiting();
    page.unsentText.keep();
  };
  const composer = window.OrvanRenderer.surfaceState('taskComposer');

  function showWaiting(): void {
    const waiting = queue.waiting(task.snapshot().currentTaskId ?? '');
    const texts = waiting.map(({ message, options }) => `Queued: ${options.displayMessage || message}`);
    const children = page.conversation.redactSensitiveTaskText(texts.join('\n'));
    composer.patch('followup-queue', { children, hidden: waiting.length === 0 });
  }

  const queue = feature('taskExecution').createFollowUpQueue({
    task: {
      currentId: () => task.snapshot().currentTaskId,
      isShown: () => page.browser.selectedTaskOwnsSurface(),
      isWorking: (taskId) => hasPendingTurn(page, taskId),
      session: (taskId) => tabs.session(taskId),
    },
    turn: {
      async run(message, options) {
        const told = view.statusEl.textContent;
        await page.turns.runAgentTurn(message, options);
        // Nobody else has had anything to say since.
        if (view.statusEl.textContent === told) view.statusEl.textContent = '';
      },
    },
    view: { queued: tell('queued'), running: tell('running') },
  });
  page.lifetime.add(() => queue.dispose());
  page.lifetime.add(task.subscribe(showWaiting));
  return queue;
}
