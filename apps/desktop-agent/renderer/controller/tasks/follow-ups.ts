import type { FollowUpQueue } from '../../contracts/features/task-execution.ts';
import { brandText } from '../../page/utilities/brand-text.ts';
import { feature } from '../feature.ts';
import { hasPendingTurn } from '../navigation/task-exits.ts';
import type { PageParts } from '../page-parts.ts';

/** The follow-ups that wait for the task on screen, and how the composer tells of them. */
export function createFollowUps(page: PageParts): FollowUpQueue {
  const { task, tabs, view } = page.stores;
  const composer = window.OrvanRenderer.surfaceState('taskComposer');

  function tell(placeholder: string, status: string): void {
    composer.patch('command', { placeholder });
    view.statusEl.textContent = status;
  }

  return feature('taskExecution').createFollowUpQueue({
    task: {
      currentId: () => task.snapshot().currentTaskId,
      isWorking: (taskId) => hasPendingTurn(page, taskId),
      session: (taskId) => tabs.session(taskId),
    },
    turn: { run: (message, options) => page.turns.runAgentTurn(message, options) },
    view: {
      queued(count) {
        if (count === 1) tell('Follow-up queued — it will run next', 'Follow-up queued');
        else tell(`${count} follow-ups queued`, `${count} follow-ups queued`);
      },
      running(count) {
        const waiting = `${count} ${count === 1 ? 'follow-up' : 'follow-ups'} queued`;
        tell(count === 0 ? brandText('Message {{BRAND_NAME}}…') : waiting, 'Running queued follow-up');
      },
    },
  });
}
