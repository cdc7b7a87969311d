import { expect, test } from 'vitest';

import type { TaskExecution } from '#shared/turns/execution.ts';
import { openTestRuntime } from '../testing/open-test-runtime.ts';
import type { AgentTurnCore } from '../turns/core/types.ts';

const turn = { threadId: 'thread-1', streamTurnId: 'turn-0001', message: 'Publish my notes' };
const permission = {
  action: 'publish_wordpress_document',
  risk: 'state_change',
  domain: 'blog.test',
  scope: 'digest',
  label: 'Publish “Notes”',
} as const;

test('an approved step runs once, whatever is sent again', async () => {
  const { post, published } = await openRuntimeThatAsks();
  const asked = await post('/api/agent-turn', turn);
  expect(asked).toMatchObject({ status: 200, body: { status: 'needs_input', assistantMessage: 'Publish?' } });
  const { execution } = asked.body as { execution: TaskExecution };
  expect(execution).not.toHaveProperty('wordpressPlan');
  expect(execution.permission).toMatchObject({ ...permission, rememberAllowed: false, expiresAt: null });

  const decision = { approvalToken: Object(execution.permission).approvalToken };
  const [granted, again] = await Promise.all([
    post('/api/permissions/grant', decision),
    post('/api/permissions/grant', decision),
  ]);
  expect(granted).toMatchObject({
    status: 200,
    body: { ok: true, grant: null, command: turn.message, execution: { ok: true, message: 'Published.' } },
  });
  expect(again).toEqual({
    status: 400,
    body: { ok: false, reason: 'approval_expired', error: 'Approval request is invalid or expired.' },
  });
  expect(published).toEqual([{ title: 'Notes' }]);
});

/** A runtime whose core comes to a step that needs leave. */
async function openRuntimeThatAsks(execution: Partial<TaskExecution> = {}) {
  const published: unknown[] = [];
  const runtime = await openTestRuntime(({ agentTurnCore, chatDocuments }) => ({
    agentTurnCore: {
      ...agentTurnCore,
      runAgentTurn: async () => ({
        ok: false,
        mode: 'agent_turn',
        status: 'needs_input',
        assistantMessage: 'Publish?',
        execution: {
          ok: false,
          reason: 'permission_required',
          permission,
          wordpressPlan: { title: 'Notes' },
          ...execution,
        },
      }),
    } satisfies AgentTurnCore,
    chatDocuments: {
      ...chatDocuments,
      async executeWordpressPublish(plan) {
        published.push(plan);
        return { ok: true, message: 'Published.' };
      },
    },
  }));
  return { ...runtime, published };
}
