import type { SavedMessage } from '#shared/turns/history.ts';
import { withEarlierAgent } from '#shared/turns/turn-agent.ts';
import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type {
  MessageAction,
  MessageOptions,
  MessageRole,
} from '../../../../contracts/tasks/conversation/conversation.ts';
import type {
  TaskOutput,
  TaskOutputFeature,
  TaskOutputSources,
  TaskOutputs,
} from '../../../../contracts/tasks/conversation/task-output.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { opensAutomations } from '../../../../page/results/recovery-actions.ts';
import { askedStep, askedStepOfCard } from '../../answers/approvals/pending-approval.ts';
import { withAnswer } from '../../conversation/messages/with-answer.ts';
import { historyCopy } from './history-copy.ts';
import { historySafeResult } from './history-safe-result.ts';

export const taskOutput: TaskOutputFeature = { init: createTaskOutputs };

/** Lets work that ends late write into the task that began it, wherever the user is by then. */
function createTaskOutputs({
  task,
  conversation,
  persistence,
  resultPresentation,
}: TaskOutputSources): TaskOutputs {
  const saves = new Map<string, Promise<unknown>>();
  const isCurrent = (taskId: string) => taskId === task.getCurrentId();

  function save(taskId: string, snapshot: TaskTabSnapshot): void {
    const earlier = saves.get(taskId) ?? Promise.resolve();
    const latest = earlier
      .then(() => persistence.save(snapshot))
      .catch(() => null)
      .finally(() => {
        if (saves.get(taskId) === latest) saves.delete(taskId);
      });
    saves.set(taskId, latest);
  }

  /**
   * The conversation after an answer. One that came while the user was elsewhere stands in the task's tab
   * before it is on screen.
   */
  function conversationAfter(
    held: TaskTabSnapshot | null | undefined,
    show: () => TaskTabSnapshot['messages'],
  ): TaskTabSnapshot['messages'] {
    const earlier = conversation.snapshot()?.length ?? 0;
    const shown = show() ?? [];
    const known = held?.messages ?? [];
    return known.length > earlier ? [...known, ...shown.slice(earlier)] : shown;
  }

  function capture(given: string | null = task.getCurrentId()): TaskOutput {
    const taskId = given ?? '';
    let owner = task.captureInteraction(taskId);
    const tab = () => task.getTaskTabs().get(taskId);

    const isAlive = () => Boolean(taskId && tab()) && task.isInteractionCurrent(owner);
    const isProjected = () => Boolean(tab()) && isCurrent(taskId) && (task.isProjected?.(taskId) ?? true);
    const isVisible = () => isAlive() && isProjected();

    const store: TaskOutput['store'] = (updater, { persist = true } = {}) => {
      const held = isAlive() ? tab()?.snapshot : null;
      if (!held) return null;
      const next = updater(held);
      if (!next || next === held) return next ?? null;
      task.getTaskTabs().setSnapshot(taskId, next);
      const safe = resultPresentation?.historySafeResult;
      const copy = safe ? historyCopy(next, safe) : next;
      persistence.publish(taskId, { snapshot: copy })?.catch(() => undefined);
      if (persist && !next.privateSession && !task.isPrivate?.(taskId)) save(taskId, copy);
      return next;
    };

    return Object.freeze({
      taskId,
      get owner() {
        return owner;
      },
      isAlive,
      isProjected,
      isVisible,
      renew(other) {
        if (!tab()) return false;
        if (!other && !isCurrent(taskId)) return false;
        const next = other ?? task.captureInteraction(taskId);
        if (next.taskId !== taskId || !task.isInteractionCurrent(next)) return false;
        owner = next;
        return true;
      },
      store,
      append(role, text, actions = [], options = {}) {
        if (!isAlive()) return false;
        const held = tab()?.snapshot;
        if (!isVisible() && !held) return false;
        const messages = isVisible()
          ? conversationAfter(held, () => {
              conversation.appendVisible(role, text, actions, options);
              return conversation.snapshot();
            })
          : [...(held?.messages ?? []), savedMessage(role, text, actions, options)];
        store((snapshot) => ({ ...snapshot, updatedAt: new Date().toISOString(), messages }));
        return true;
      },
      commitVisible(apply) {
        if (!isVisible()) return false;
        apply();
        return true;
      },
    } satisfies TaskOutput);
  }

  function commitResult(output: TaskOutput, outcome: TaskResult): TaskTabSnapshot | null {
    if (!output.isAlive()) return null;
    const asked = task.getTaskTabs().get(output.taskId)?.snapshot?.result?.execution;
    const { execution } = outcome;
    const result = execution ? { ...outcome, execution: withEarlierAgent(execution, asked) } : outcome;
    if (!resultPresentation) throw new Error('Task result presentation is unavailable.');
    const { render, conversationWithResult, message, redact, presentation } = resultPresentation;
    const show = () => {
      render(result);
      return conversationWithResult(result);
    };
    const held = task.getTaskTabs().get(output.taskId)?.snapshot;
    const shown = output.isVisible() ? conversationAfter(held, show) : null;
    return output.store((snapshot) => {
      return {
        ...snapshot,
        result,
        updatedAt: new Date().toISOString(),
        messages: shown ?? withAnswer(snapshot.messages ?? [], redact(message(result)).trim()),
        presentation: presentation(result, snapshot.presentation) ?? snapshot.presentation,
        streamingText: '',
      };
    });
  }

  return Object.freeze({ capture, commitResult });
}

function savedMessage(
  role: MessageRole,
  text: unknown,
  actions: readonly MessageAction[],
  { sources = [], pdfExportable, decision }: MessageOptions,
): SavedMessage {
  const asked = askedStepOfCard(actions);
  return {
    role,
    text: String(text),
    ...(sources.length > 0 && { sources }),
    ...(pdfExportable === true && { pdfExportable }),
    ...(decision && { decision }),
    ...(opensAutomations(actions) && { opensAutomations: true }),
    ...(asked && askedStep(asked.command, historySafeResult({ execution: asked.execution }))),
  };
}
