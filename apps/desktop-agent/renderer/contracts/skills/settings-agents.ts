import type { ApiRequest } from '../globals/api.ts';
import type { HostBridge } from '../globals/host.ts';
import type { Execution, LocalAgentTurn } from '../tasks/operations.ts';
import type { TaskExecutionController } from '../tasks/task-execution-controller.ts';
import type { TaskResult } from '../tasks/task-turn.ts';

/** An agent of the catalog that manages settings. */
export interface SettingsAgent {
  readonly id?: string;
  readonly name: string;
  readonly description?: string;
  readonly facts?: readonly string[];
}

type StartNewTask = TaskExecutionController['startNewTask'];

/** Opens such an agent in a task, whose first answer comes from the page itself. */
export interface SettingsAgentTask {
  init(page: {
    readonly startNewTask: StartNewTask;
  }): (agent: SettingsAgent, taskId?: string) => ReturnType<StartNewTask>;
}

/** An agent that answers every message by pointing to the settings beside the conversation. */
export interface GuidingAgentTask extends SettingsAgentTask {
  turn(execution: Execution): TaskResult;
}

export interface CookieTurnSources {
  readonly bridge: Pick<HostBridge, 'getCookieControls' | 'updateCookieControls'> | undefined;
  readonly apiRequest: ApiRequest;
}

/** The agent that turns an instruction into cookie settings. */
export interface CookieControlsTask extends SettingsAgentTask {
  createTurn(sources: CookieTurnSources): LocalAgentTurn<{ readonly message: string }>;
}
