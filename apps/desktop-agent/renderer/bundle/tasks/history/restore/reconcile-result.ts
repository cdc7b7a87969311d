import { textOf } from '#shared/checks.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { TaskRestorePage } from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { interruptedResult } from '../../../../page/turns/interrupted-result.ts';
import { isTurnRunHere, type LoadedTask, type RestorableTask } from './load-task.ts';

export interface ReconciledTask {
  readonly entry: RestorableTask;
  readonly result: TaskResult;
}

const NOTHING_SAVED: TaskResult = {
  ok: false,
  status: 'blocked',
  assistantMessage: 'No saved result is available.',
};
const PLACEHOLDER = 'Working…';

/** Settles tasks that were saved at work although nobody works on them any more. */
export function createResultReconciler(page: TaskRestorePage) {
  return function reconcile({
    entry,
    execution,
    lookupFailed,
  }: Pick<LoadedTask, 'entry' | 'execution' | 'lookupFailed'>): ReconciledTask {
    const result = page.resultFormat.normalizeUserFacingResult(entry.result ?? NOTHING_SAVED);
    const isLeft =
      result.status === 'working' &&
      !isTurnRunHere(page, entry.id) &&
      !lookupFailed &&
      execution?.state !== 'running';
    if (!isLeft) return { entry, result };

    // The turn may have ended well and only not be saved: whoever reads "interrupted" would do it all again.
    const ended = execution?.result ? page.resultFormat.normalizeUserFacingResult(execution.result) : null;
    const settled = ended ?? interruptedResult(result, entry);
    const answer = ended
      ? page.conversation.resultConversationMessage(ended)
      : textOf(settled.assistantMessage);
    const kept = settledEntry(page, entry, settled, answer);
    // Nobody waits for it: until the task is shown, the next message would go into the one before.
    if (!entry.privateSession) void page.history.saveTaskHistory(kept).catch(() => null);
    return { entry: kept, result: settled };
  };
}

function settledEntry(
  { conversation, history }: TaskRestorePage,
  entry: RestorableTask,
  result: TaskResult,
  answer: string,
): RestorableTask {
  const text = conversation.redactSensitiveTaskText(answer).trim();
  return {
    ...entry,
    result: history.historySafeResult(result),
    messages: answered(entry.messages ?? [], text),
    updatedAt: new Date().toISOString(),
  };
}

/** The conversation with this as its answer, unless it has one. */
function answered(messages: readonly SavedMessage[], text: string): readonly SavedMessage[] {
  const last = messages.at(-1);
  const isAnswered = last?.role === 'assistant' && last.text !== PLACEHOLDER;
  return isAnswered || !text ? messages : [...messages, { role: 'assistant', text }];
}
