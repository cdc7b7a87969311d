import { membersOf, textOf } from '#shared/checks.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { hasPendingTurn } from '../pending-turn.ts';

const TURN_CHECK_MS = 50;

/**
 * Shows the task at work with what the person has approved, as soon as no turn does that: the last answer may still be
 * written or saved. Gives what ends that.
 */
export function showApprovedWork(
  page: PageParts,
  taskId: string,
  turnId = '',
  { isElsewhere = false }: { readonly isElsewhere?: boolean } = {},
): () => void {
  const isShown = page.outputs.capture(taskId).isProjected;
  const hasOutcome = page.conversationChanges.expectOutcome(taskId);
  let end: (() => void) | undefined;
  let isOver = false;

  function show(): void {
    if (isOver) return;
    if (hasPendingTurn(page, taskId)) page.schedulePageTimeout(show, TURN_CHECK_MS);
    else {
      // Who approves in one window may be reading further up in another.
      const returnToPlace = isElsewhere && isShown() ? page.conversation.placeOfReader() : null;
      end = showAtWork(page, taskId, turnId, isShown);
      if (returnToPlace) requestAnimationFrame(returnToPlace);
    }
  }

  show();
  return () => {
    isOver = true;
    end?.();
    hasOutcome();
  };
}

/** Shows that an approved step is at work. It holds the task like a turn, and can be stopped like one. */
function showAtWork(page: PageParts, taskId: string, turnId: string, isShown: () => boolean): () => void {
  const { scopes, taskTabs, task } = page.stores;
  const { agentName } = membersOf(taskTabs.get(taskId)?.snapshot?.result?.execution);
  const execution = scopes.start(taskId, 'workspace', { turnId });
  const turn = { execution, cancelled: false, stopResponse: () => false };
  task.resources.workspaceTurns.set(taskId, turn);
  page.turns.syncWorkspaceGenerationControl();
  if (isShown()) {
    page.taskView.setTaskState('Working', 'is-working');
    page.conversation.appendRespondingMessage(textOf(agentName));
  }
  return () => {
    if (task.resources.workspaceTurns.get(taskId) === turn) task.resources.workspaceTurns.delete(taskId);
    scopes.finish(execution);
    page.turns.syncWorkspaceGenerationControl();
    if (!isShown()) return;
    page.taskView.setTaskState('');
    page.conversation.removeTransientWorkingMessage();
  };
}

/** Whether something goes on in the task that the person has approved, or an automation. */
export function isApprovedWorkGoingOn({ stores }: Pick<PageParts, 'stores'>, taskId: string): boolean {
  return (
    feature('proposals').isRunning(taskId) ||
    [...stores.task.resources.automationRuns.values()].includes(taskId)
  );
}
