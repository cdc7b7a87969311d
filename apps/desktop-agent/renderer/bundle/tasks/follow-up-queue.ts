import type {
  FollowUpQueue,
  FollowUpQueueSources,
  QueuedFollowUp,
} from '../../contracts/tasks/task-execution.ts';
import type { TaskResult, TaskTurnOptions } from '../../contracts/tasks/task-turn.ts';
import { reviewToken } from './answers/approvals/pending-approval.ts';
import { isAnsweredByPage } from './engine/turn/local-executor.ts';
import { askAlone, isNextInLine, joinLine, leaveLine, prepareLine } from './follow-up-line.ts';
import { asksInWords } from './results/asks-in-words.ts';

interface Waiting {
  readonly entries: QueuedFollowUp[];
  draining: boolean;
}

export function createFollowUpQueue({ task, turn, view }: FollowUpQueueSources): FollowUpQueue {
  let isDisposed = false;
  prepareLine();

  const waitingFor = (taskId: string) => task.session(taskId)?.followUps as Waiting | undefined;
  const isSeen = (taskId: string) => task.currentId() === taskId && task.isShown();
  function mayRun(taskId: string, waiting: Waiting): boolean {
    if (isDisposed || waitingFor(taskId) !== waiting) return false;
    return isSeen(taskId) ? !waitsForAnswer(taskId) : goesOnUnseen(task.result(taskId));
  }

  function waitsForAnswer(taskId: string): boolean {
    const result = task.result(taskId);
    const next = waitingFor(taskId)?.entries[0];
    // An automation, and the agent that connects apps, greet with a card, which would swallow it. What came by a control
    // of the page's agent, such as a résumé, is what it asks for.
    const isMeant = next?.answersGreeting || next?.options.execute !== undefined;
    const isAnswer = isMeant && isAnsweredByPage(result?.execution);
    return !isAnswer && asksInWords(result);
  }

  function nextOf(taskId: string, { entries }: Waiting): QueuedFollowUp | undefined {
    const isUndecided = task.isUndecided(taskId);
    return entries.find(({ awaitsDecision }) => !awaitsDecision || !isUndecided);
  }

  function drain(taskId: string | null = task.currentId()): boolean {
    const waiting = taskId ? waitingFor(taskId) : undefined;
    if (!taskId || !waiting || !mayRun(taskId, waiting)) return false;
    const next = nextOf(taskId, waiting);
    if (waiting.draining || !next) return false;
    if (task.isWorking(taskId)) {
      if (taskId === task.currentId()) view.queued(waiting.entries.length);
      return false;
    }
    if (!isNextInLine(next)) return false;
    waiting.draining = true;
    queueMicrotask(() => void runNext(taskId, waiting));
    return true;
  }

  async function runNext(taskId: string, waiting: Waiting): Promise<void> {
    const canRun = mayRun(taskId, waiting) && !task.isWorking(taskId);
    const next = canRun ? nextOf(taskId, waiting) : undefined;
    if (next) {
      waiting.entries.splice(waiting.entries.indexOf(next), 1);
      if (taskId === task.currentId()) view.running(waiting.entries.length);
      const options = { ...next.options, hasWaited: true, ...(!isSeen(taskId) && { taskId }) };
      // The turn shows its own failure.
      await turn.run(next.message, options).catch(() => undefined);
      leaveLine(next);
    }
    waiting.draining = false;
    if (next && mayRun(taskId, waiting)) drain(taskId);
  }

  return Object.freeze({
    enqueue(taskId: string, message: string, options: TaskTurnOptions = {}, awaitsDecision = false) {
      const session = task.session(taskId);
      if (isDisposed || !session) return false;
      const waiting = waitingFor(taskId) ?? { entries: [], draining: false };
      session.followUps = waiting;
      const answersGreeting = waiting.entries.length === 0 && task.isBeforeGreeting(taskId);
      const entry = { message, options, awaitsDecision, answersGreeting };
      waiting.entries.push(entry);
      // It has had its turn, and waits for the decision alone.
      if (!awaitsDecision) joinLine(entry, taskId, () => drain(taskId));
      if (taskId === task.currentId()) view.queued(waiting.entries.length);
      return true;
    },
    drain,
    askAlone,
    waiting: (taskId: string) => waitingFor(taskId)?.entries ?? [],
    waitsForAnswer,
    takeBack(taskId: string) {
      const taken = waitingFor(taskId)?.entries.splice(0) ?? [];
      for (const entry of taken) leaveLine(entry);
      return taken;
    },
    drop(taskId: string, message: string) {
      const entries = waitingFor(taskId)?.entries ?? [];
      const at = entries.findIndex((next) => next.message === message);
      for (const entry of at < 0 ? [] : entries.splice(at, 1)) leaveLine(entry);
      if (taskId === task.currentId()) view.running(entries.length);
    },
    dispose() {
      isDisposed = true;
    },
  });
}

/**
 * Whether a task can go on out of sight. What it asks its user waits for them, and an agent of the page shows
 * there what it does.
 */
function goesOnUnseen(result: TaskResult | null): boolean {
  const { status, execution } = result ?? {};
  return (
    (status === 'completed' || status === 'blocked') &&
    !execution?.needsUserInput &&
    reviewToken(execution) === '' &&
    !isAnsweredByPage(execution)
  );
}
