import { isRecord } from '#shared/checks.ts';
import { createStoppedTaskResult, stoppedAnswer } from '#shared/tasks/stopped-result.ts';
import type { TaskExecutionCollaborators } from '../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../contracts/tasks/task-execution-controller.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { brandText } from '../../core/brand-text.ts';
import { surfaceState } from '../../core/surface-state.ts';

export type TaskStatusServices = Pick<
  TaskExecutionController,
  | 'refreshStatus'
  | 'loadActionConfig'
  | 'setPrivateTaskDraft'
  | 'setCurrentTaskPrivate'
  | 'setTaskAgentName'
  | 'redactSensitiveMessage'
  | 'workingTaskResult'
  | 'stoppedTaskResult'
>;

export interface StatusClock {
  readonly now: () => number;
  readonly schedule: (callback: () => void, delay: number) => unknown;
  readonly cancel: (timer: unknown) => void;
}

const RETRY_MS = 5_000;
const SHORTEST_MS = 1_000;
const LONGEST_MS = 60_000;

/**
 * The state without any commands. Always the same, so that nobody hears of a change when there are still
 * none.
 */
const NO_COMMANDS = Object.freeze({});

/** An API token of the provider whose tokens begin this way. */
const PROVIDER_TOKEN = /\bATATT[\w=-]{20,}/g;

export function createTaskStatus(
  { apiRequest, conversation, taskPrivacy, taskSessionState, view }: TaskExecutionCollaborators,
  clock: StatusClock = PAGE_CLOCK,
): TaskStatusServices {
  const header = surfaceState('taskHeader');
  let loading: Promise<void> | null = null;
  let nextLoad: unknown;

  async function loadActionConfig(): Promise<void> {
    clock.cancel(nextLoad);
    let delay = RETRY_MS;
    try {
      const { commands, expiresAt } = await readActionConfig();
      taskSessionState.patch({ actionCommands: expiringCommands(commands, expiresAt, clock.now) });
      delay = Math.min(Math.max(expiresAt - clock.now(), SHORTEST_MS), LONGEST_MS);
    } catch {
      taskSessionState.patch({ actionCommands: NO_COMMANDS });
    }
    nextLoad = clock.schedule(() => void services.loadActionConfig(), delay);
  }

  async function readActionConfig() {
    const response = await apiRequest('/api/config/actions');
    const body: unknown = await response.json();
    const isUsable =
      response.ok &&
      isRecord(body) &&
      body.ok === true &&
      isRecord(body.commands) &&
      Number.isFinite(body.expiresAt);
    const expiresAt = isUsable ? Number(body.expiresAt) : 0;
    if (!isUsable || expiresAt <= clock.now()) throw new Error('Action configuration unavailable.');
    return { commands: body.commands as Record<string, unknown>, expiresAt };
  }

  const services: TaskStatusServices = {
    async refreshStatus() {
      const body: unknown = await (await apiRequest('/api/status')).json();
      const isUp = isRecord(body) && body.ok === true;
      header.patch('runtime-state', { children: isUp ? '' : 'Connection unavailable' });
      view.statusEl.textContent = isUp ? '' : brandText('{{BRAND_NAME}} is unavailable');
    },
    loadActionConfig() {
      loading ??= loadActionConfig().finally(() => {
        loading = null;
      });
      return loading;
    },
    setPrivateTaskDraft: (enabled) => taskPrivacy.setDraft(enabled),
    setCurrentTaskPrivate: (enabled) => taskPrivacy.setCurrent(enabled),
    setTaskAgentName(name) {
      const shown = String(name ?? '').trim();
      header.patch('task-agent-name', { children: shown, hidden: !shown });
    },
    redactSensitiveMessage: (text) =>
      conversation.redactSensitiveTaskText(text).replace(PROVIDER_TOKEN, '[redacted]'),
    workingTaskResult(previous, jobSearchState, execution = null) {
      const current = execution ?? previous?.execution;
      return {
        ...previous,
        ok: true,
        status: 'working',
        assistantMessage: 'Working…',
        execution: isRecord(jobSearchState)
          ? { ...current, jobSearchState: { ...jobSearchState, stage: 'searching' } }
          : current,
      };
    },
    stoppedTaskResult: (execution = null): TaskResult =>
      createStoppedTaskResult({ execution, message: stoppedAnswer() }),
  };
  return services;
}

/** Commands that read as absent once their time is over. */
function expiringCommands(
  commands: Readonly<Record<string, unknown>>,
  expiresAt: number,
  now: () => number,
): Readonly<Record<string, string | undefined>> {
  const texts = Object.entries(commands).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  );
  const expiring = texts.map(([name, text]) => [
    name,
    { enumerable: true, get: () => (now() < expiresAt ? text : undefined) },
  ]);
  return Object.defineProperties({}, Object.fromEntries(expiring));
}

const PAGE_CLOCK: StatusClock = {
  now: Date.now,
  schedule: (callback, delay) => setTimeout(callback, delay),
  cancel: (timer) => clearTimeout(timer as ReturnType<typeof setTimeout> | undefined),
};
