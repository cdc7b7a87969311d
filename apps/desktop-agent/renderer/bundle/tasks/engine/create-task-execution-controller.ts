/*
 * Builds the parts of task execution over one shared page and joins them into a single controller.
 * The order of creation matters: status, generation and browser results come first, because the
 * result handling, the turn runner, the reset and the launch take their methods as arguments.
 */
import type { TaskExecutionCollaborators } from '../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../contracts/tasks/task-execution-controller.ts';
import { composeController } from '../../core/compose-controller.ts';
import { createAgentTurnRunner } from './agent-turn-runner.ts';
import { createGenerationControl } from './generation-control.ts';
import { createBrowserResult } from './results/browser-result.ts';
import { createResultApplication } from './results/result-application.ts';
import { createSessionReset } from './session-reset.ts';
import { createTaskLaunch } from './task-launch.ts';
import { createTaskOwnership } from './task-ownership.ts';
import { createTaskStatus } from './task-status.ts';

export function createTaskExecutionController(page: TaskExecutionCollaborators): TaskExecutionController {
  const status = createTaskStatus(page);
  const generation = createGenerationControl(page);
  const browser = createBrowserResult(page);
  // Parts are merged by spreading, so if two of them had a method of the same name, the later one
  // would win.
  const results = createResultApplication(page, { ...status, ...browser });
  const runner = createAgentTurnRunner(page, { ...status, ...generation, ...browser, ...results });
  // Only shouldPreserveRunningTask becomes part of the controller; release is handed to the reset
  // alone.
  const { release, shouldPreserveRunningTask } = createTaskOwnership(page, generation);
  const reset = createSessionReset(page, { status, generation, release });
  const launch = createTaskLaunch(page, { ...reset, ...runner });
  return composeController('task execution', [
    status,
    generation,
    { shouldPreserveRunningTask },
    runner,
    reset,
    launch,
    browser,
    results,
  ]);
}
