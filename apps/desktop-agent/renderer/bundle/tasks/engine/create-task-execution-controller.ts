import type { TaskExecutionCollaborators } from '../../../contracts/features/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../contracts/features/task-execution-controller.ts';
import { createAgentTurnRunner } from './agent-turn-runner.ts';
import { createGenerationControl } from './generation-control.ts';
import { createBrowserResult } from './results/browser-result.ts';
import { createResultApplication } from './results/result-application.ts';
import { createTaskOwnership } from './task-ownership.ts';
import { createTaskSessionLifecycle } from './task-session-lifecycle.ts';
import { createTaskStatus } from './task-status.ts';

export function createTaskExecutionController(page: TaskExecutionCollaborators): TaskExecutionController {
  const status = createTaskStatus(page);
  const generation = createGenerationControl(page);
  const browser = createBrowserResult(page);
  const results = createResultApplication(page, { ...status, ...browser });
  const runner = createAgentTurnRunner(page, { ...status, ...generation, ...browser, ...results });
  const { release, shouldPreserveRunningTask } = createTaskOwnership(page, generation);
  const lifecycle = createTaskSessionLifecycle(page, { status, generation, release, ...runner });
  return Object.freeze({
    ...status,
    ...generation,
    ...browser,
    ...results,
    ...runner,
    ...lifecycle,
    shouldPreserveRunningTask,
  });
}
