import { vi } from 'vitest';

import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import type { AgentTurnCore, AgentTurnOptions } from '../turns/core/types.ts';
import { openTestRuntime } from './open-test-runtime.ts';

type Areas = Partial<RuntimeServices> | ((services: RuntimeServices) => Partial<RuntimeServices>);

export const threadId = 'thread-1';
export const streamTurnId = 'turn-0001';

export const done: AgentTurnResult = {
  ok: true,
  mode: 'agent_turn',
  status: 'completed',
  assistantMessage: 'Done.',
  execution: { ok: true, message: 'Done.' },
};

/** Turns of one conversation, whose core does what the test says. */
export async function openTestTurn(
  runAgentTurn: (turn: AgentTurnOptions) => Promise<AgentTurnResult | null> = async () => done,
  areas: Areas = {},
) {
  const core = vi.fn(async (_runtime, turn: AgentTurnOptions) => (await runAgentTurn(turn)) ?? done);
  const continueTaskPlan = vi.fn<AgentTurnCore['runTaskPlanContinuation']>();
  const runtime = await openTestRuntime((services) => ({
    ...(typeof areas === 'function' ? areas(services) : areas),
    agentTurnCore: {
      ...services.agentTurnCore,
      runAgentTurn: core,
      runTaskPlanContinuation: continueTaskPlan,
    } satisfies AgentTurnCore,
  }));
  const { get, post } = runtime;
  return {
    ...runtime,
    core,
    continueTaskPlan,
    ask: (fields: object = {}) =>
      post('/api/agent-turn', { threadId, streamTurnId, message: 'Do it', ...fields }),
    /** The last turn as everybody may find it afterwards. */
    async find() {
      const [execution, stream, history] = await Promise.all([
        get(`/api/agent-executions/${threadId}`),
        get(`/api/agent-turn-stream/${threadId}`),
        get(`/api/task-history/${threadId}`),
      ]);
      return { execution: execution.body.execution, stream: stream.body, task: history.body.task };
    },
  };
}
