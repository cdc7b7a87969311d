import type { TaskExecutionCollaborators } from '../../../contracts/features/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../contracts/features/task-execution-controller.ts';
import { createAgentTurnRunner } from './agent-turn-runner.ts';
import { createGenerationControl } from './generation-control.ts';
import { createResultApplication } from './result-application.ts';
import { createTaskSessionLifecycle } from './task-session-lifecycle.ts';
import { createTaskStatus } from './task-status.ts';

export function createTaskExecutionController(page: TaskExecutionCollaborators): TaskExecutionController {
  const status = createTaskStatus(page);
  const generation = createGenerationControl(page);
  const { renderResult } = createResultApplication(page);
  const { runAgentTurn } = createAgentTurnRunner(page, { status, generation, renderResult });
  const lifecycle = createTaskSessionLifecycle(page, { status, generation, runAgentTurn });

  return Object.freeze({
    ...status,
    ...generation,
    ...lifecycle,
    runAgentTurn,
    renderResult,
    // Results open no pages until there is a browser to open them in.
    prepareBrowserForResult: async () => false,
    openLoginForExecution: async () => false,
    openExternalAuthorizationUrl: async () => false,
  });
}
