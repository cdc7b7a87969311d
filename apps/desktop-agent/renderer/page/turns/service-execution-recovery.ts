import { isRecord, membersOf, textOf } from '#shared/checks.ts';
import type { AgentExecutionSnapshot, RecoveredTurnResult } from '#shared/turns/running.ts';
import type {
  RecoverableExecution,
  RecoverableTask,
  RecoveryOptions,
  RecoverySurface,
  ServiceRecovery,
  ServiceRecoverySources,
} from '../../contracts/globals/service-execution-recovery.ts';
import type { ExecutionChannel } from '../../contracts/globals/task-execution-scopes.ts';
import type { HeldTask } from '../../contracts/globals/task-tabs.ts';
import type { ExecutionScopeEntry } from '../../contracts/tasks/task-session.ts';
import { interruptedResult } from './interrupted-result.ts';

interface Recovery {
  readonly item: RecoverableTask;
  readonly execution: RecoverableExecution;
  readonly options: RecoveryOptions;
  readonly surface: RecoverySurface;
  readonly channel: ExecutionChannel;
  /** The hold of whoever in this page began the turn and still waits for it. */
  readonly holder: ExecutionScopeEntry | null;
  /** Lets go of what this page began for the turn. */
  readonly release: () => void;
  /** How often nobody could tell what has become of the turn. */
  unsettled: number;
  /** The runtime has known the turn, so no page works it out. */
  isOfRuntime: boolean;
}

const FIRST_POLL_MS = 200;
const POLL_MS = 300;
const RETRY_MS = 600;
/** The page that had asked may have died, too, and a busy machine takes some ten seconds to bring it back. */
const MOST_UNSETTLED = 50;

const LOST_EXECUTION =
  'The local service no longer has this execution. Its outcome could not be confirmed. Check the provider or page before starting another attempt.';

/**
 * Joins a turn that the runtime finishes whether or not a page looks on. For a page that comes back it counts as
 * running again, its answer is followed, and its end is shown as if the page had never left.
 */
export class ServiceExecutionRecovery<Projection> implements ServiceRecovery {
  readonly #sources: ServiceRecoverySources<Projection>;
  readonly #recoveries = new Map<string, Recovery>();

  constructor(sources: ServiceRecoverySources<Projection>) {
    this.#sources = sources;
  }

  async get(threadId: string, turnId = ''): Promise<AgentExecutionSnapshot | null> {
    const query = turnId && `?turnId=${encodeURIComponent(turnId)}`;
    const path = `/api/agent-executions/${encodeURIComponent(threadId)}${query}` as const;
    const response = await this.#sources.request(path);
    const body = await response.json();
    if (response.ok && body?.ok === true) return body.execution ?? null;
    throw new Error(textOf(membersOf(body).error) || 'Execution state is unavailable.');
  }

  resume(item: RecoverableTask, execution: RecoverableExecution, options: RecoveryOptions = {}): boolean {
    if (!item?.id || execution?.state !== 'running' || !execution.turnId) return false;
    const surface = options.surface === 'page_chat' ? 'page_chat' : 'workspace';
    const channel = surface === 'page_chat' ? 'assistant' : 'workspace';
    const key = [item.id, execution.turnId, surface].join('\0');
    if (this.#recoveries.has(key)) return true;

    const current = this.#sources.scopes.current(item.id, channel);
    if (current && current.turnId !== execution.turnId) return false;
    const watched = { item, execution, options, surface, channel, holder: current } as const;
    // Whoever still holds the turn in this page shows it as well; only its end is left to watch for.
    const release = current ? () => undefined : this.#project(watched);
    this.#recoveries.set(key, { ...watched, release, unsettled: 0, isOfRuntime: false });
    this.#sources.onProjectionChanged();
    this.#schedule(key, FIRST_POLL_MS);
    return true;
  }

  #project({
    item,
    execution: { turnId },
    options,
    surface,
    channel,
  }: Omit<Recovery, 'release' | 'unsettled' | 'isOfRuntime'>) {
    const { scopes, startStream, onProjectionStarted, onProjectionFinished } = this.#sources;
    const execution: ExecutionScopeEntry = scopes.start(item.id, channel, { turnId });
    const stopStream = startStream(item.id, turnId, surface);
    const projection = onProjectionStarted({ item, execution, stopStream, surface, options });
    return () => {
      stopStream();
      scopes.finish(execution);
      onProjectionFinished(projection);
    };
  }

  #schedule(key: string, delay: number): void {
    const { schedule = setTimeout } = this.#sources;
    schedule(() => void this.#poll(key), delay);
  }

  async #poll(key: string): Promise<void> {
    const recovery = this.#recoveries.get(key);
    if (!recovery) return;
    try {
      if (await this.#isStillRunning(recovery)) return this.#schedule(key, POLL_MS);
    } catch {
      return this.#schedule(key, RETRY_MS);
    }
    this.#recoveries.delete(key);
    recovery.release();
    this.#sources.onProjectionChanged();
  }

  /** False once there is nothing more to watch for; a turn that ended has been shown by then. */
  async #isStillRunning(recovery: Recovery): Promise<boolean> {
    const { item, execution: watched, surface, options, holder } = recovery;
    if (this.#isSuperseded(recovery)) return false;
    const known = await this.get(item.id, watched.turnId);
    if (known) recovery.isOfRuntime = true;
    // The runtime knows nothing of what an agent of the page works out.
    if (!known && holder && this.#sources.scopes.isCurrent(holder)) return true;
    const execution = known ?? (await this.#forgotten(recovery));
    if (execution.state === 'running') return true;
    if (execution.state !== 'terminal') return false;

    const task = await this.#finishedTask(recovery, execution);
    const isOfThisTurn = textOf(task?.lastTurnId) === watched.turnId;
    if (!task || !isOfThisTurn || this.#isSuperseded(recovery)) return false;
    await this.#sources.onTerminal({ item, execution, task, surface, options });
    return false;
  }

  /**
   * The page of another window may have asked or worked it out: how that ended stands in the history alone, as soon as
   * that page is back.
   */
  async #forgotten(recovery: Recovery): Promise<AgentExecutionSnapshot> {
    const lost = lostExecution(recovery);
    const saved = await this.#savedTask(recovery.item.id);
    if (saved?.lastTurnId !== lost.turnId) return lost;
    if (saved.result?.status !== 'working') return { ...lost, historyPersisted: true };
    const result = interruptedResult(saved.result, saved) as RecoveredTurnResult;
    // Only the runtime writes an answer down as it grows: it has died, and what is there can still be read.
    if (saved.draft?.text && saved.draft.turnId === lost.turnId) return { ...lost, result };
    recovery.unsettled += 1;
    if (recovery.unsettled < MOST_UNSETTLED) return { ...lost, state: 'running' };
    // Nothing but an answer was lost with the runtime, and with the page that would have told.
    return recovery.isOfRuntime && result.execution?.executableCommand ? { ...lost, result } : lost;
  }

  #isSuperseded({ item, execution, channel }: Recovery): boolean {
    const current = this.#sources.scopes.current(item.id, channel);
    return current !== null && current.turnId !== execution.turnId;
  }

  async #finishedTask(
    { item, execution }: Recovery,
    { historyPersisted, result }: AgentExecutionSnapshot,
  ): Promise<HeldTask | null> {
    if (!historyPersisted) return result ? withResult(item, execution.turnId, result) : null;
    const saved = await this.#savedTask(item.id);
    if (saved) return saved;
    throw new Error('Terminal task history is unavailable.');
  }

  async #savedTask(id: string): Promise<HeldTask | null> {
    const response = await this.#sources.request(`/api/task-history/${encodeURIComponent(id)}`);
    const body = await response.json();
    return response.ok && body?.ok === true && isRecord(body.task) ? body.task : null;
  }
}

function lostExecution({ item, execution }: Recovery): AgentExecutionSnapshot {
  const outcome = { ok: false, outcomeUnknown: true, retryable: false };
  const now = new Date().toISOString();
  return {
    threadId: item.id,
    surfaceId: '',
    status: 'blocked',
    sequence: 0,
    startedAt: now,
    updatedAt: now,
    ...execution,
    state: 'terminal',
    historyPersisted: false,
    result: {
      ...outcome,
      status: 'blocked',
      assistantMessage: LOST_EXECUTION,
      execution: {
        ...outcome,
        action: 'direct_answer',
        reason: 'execution_outcome_unknown',
        message: LOST_EXECUTION,
      },
    },
  };
}

/** The task as it would have been saved: private ones never are, and a save can fail. */
function withResult(item: RecoverableTask, lastTurnId: string, result: RecoveredTurnResult): HeldTask {
  const messages = item.messages ?? [];
  const text = textOf(result.assistantMessage || result.execution?.message).trim();
  const isNew = text !== '' && text !== messages.at(-1)?.text;
  return {
    title: '',
    command: '',
    startedAt: '',
    browserContext: null,
    ...item,
    lastTurnId,
    updatedAt: new Date().toISOString(),
    result,
    messages: isNew ? [...messages, { role: 'assistant', text }] : messages,
  };
}
