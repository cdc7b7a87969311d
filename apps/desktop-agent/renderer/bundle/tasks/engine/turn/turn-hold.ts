import { jsonText } from '#shared/contracts/routes.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../../contracts/tasks/task-execution-controller.ts';
import type { LocalTurnContext, TaskResult, TaskTurnOptions } from '../../../../contracts/tasks/task-turn.ts';
import type { RunningTurn } from './turn-types.ts';

const TELL_EVERY_MS = 4000;

/** A turn that holds its task, wherever the task is shown. */
export type HeldTurn = Pick<
  RunningTurn,
  'taskId' | 'turnId' | 'entry' | 'working' | 'privateSession' | 'options' | 'scope' | 'record'
>;

export type TurnHold = ReturnType<typeof createTurnHold>;

/** The hold of a turn on its task: how it begins and ends, and who works the turn out meanwhile. */
export function createTurnHold(
  page: TaskExecutionCollaborators,
  { syncWorkspaceGenerationControl }: Pick<TaskExecutionController, 'syncWorkspaceGenerationControl'>,
) {
  const { streaming, taskExecutionScopes: scopes } = page;
  const { workspaceTurns } = page.taskRuntime;

  return Object.freeze({
    take(taskId: string, turnId: string): Pick<HeldTurn, 'scope' | 'record'> {
      const scope = scopes.start(taskId, 'workspace', { turnId });
      const record = { execution: scope, cancelled: false, stopResponse: () => false };
      workspaceTurns.set(taskId, record);
      syncWorkspaceGenerationControl();
      return { scope, record };
    },

    release({ taskId, scope, record }: HeldTurn): void {
      record.stopResponse();
      if (workspaceTurns.get(taskId) === record) workspaceTurns.delete(taskId);
      scopes.finish(scope);
      syncWorkspaceGenerationControl();
      queueMicrotask(() => page.taskLifecycle.drainQueuedFollowUps(taskId));
    },

    /** Shows the answer while it is written. */
    followAnswer({ taskId, turnId, options, record }: HeldTurn): void {
      const { claimAgentResponseTurn, startAgentResponseStream } = streaming;
      const start = options.execute ? claimAgentResponseTurn : startAgentResponseStream;
      record.stopResponse = start(taskId, turnId, { workspace: true });
    },

    /** Lets an agent of the page answer. */
    async execute(
      { taskId: threadId, turnId: streamTurnId, options, scope }: HeldTurn,
      run: NonNullable<TaskTurnOptions['execute']>,
    ): Promise<TaskResult> {
      const context: LocalTurnContext = Object.freeze({
        taskId: threadId,
        streamTurnId,
        userMessageId: options.userMessageId,
        onAnswerDelta: (text: string, agentName?: string) =>
          streaming.applyAgentResponseDelta({ threadId, streamTurnId, workspace: true, text, agentName }),
      });
      const tellRuntime = () =>
        page
          .apiRequest(`/api/agent-executions/${encodeURIComponent(threadId)}/hold`, {
            method: 'POST',
            headers: { 'content-type': 'application/json' },
            body: jsonText({ turnId: streamTurnId }),
          })
          .catch(() => {});
      // Other windows ask the runtime whether anybody still works on the turn.
      const telling = setInterval(tellRuntime, TELL_EVERY_MS);
      try {
        return await run(scope.controller.signal, context);
      } finally {
        clearInterval(telling);
      }
    },

    /** Lets the page go of the turn, which goes on in the runtime and is followed there. */
    followFromRuntime({ taskId, turnId, entry, working, privateSession, record }: HeldTurn): void {
      record.stopResponse();
      const item = { ...entry, privateSession, result: working } as typeof entry;
      const execution = { threadId: taskId, turnId, state: 'running', status: 'working' } as const;
      streaming.resumeServiceExecution(item, execution, { surface: 'workspace' });
    },
  });
}
