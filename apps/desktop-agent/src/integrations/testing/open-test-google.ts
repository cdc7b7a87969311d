import { randomUUID } from 'node:crypto';
import { vi } from 'vitest';

import { type JsonRecord, membersOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import {
  type ConversationPlan,
  conversationPlan,
} from '../../../../../services/hosted/ai/conversation-plan.ts';
import { openTestProviders } from '../../providers/testing/open-test-providers.ts';
import { ADA, GOOGLE_CLIENT, serveGoogle } from './test-google.ts';

/** The runtime with an OAuth client of Google's, signed in with the given permissions. */
export async function openTestGoogle(permissions?: readonly string[], seed?: JsonRecord) {
  const runtime = await openTestProviders();
  for (const [name, value] of Object.entries(GOOGLE_CLIENT)) vi.stubEnv(name, value);
  const server = await serveGoogle(runtime.internet, seed);
  const { post, comeBack, service } = runtime;
  const start = async (asked: readonly string[]) =>
    (await post('/api/connections/google-workspace/start', { permissions: asked })).body.authorizationUrl;
  const signIn = async (asked: readonly string[], email = ADA) =>
    comeBack(await server.consent(await start(asked), { email }));
  if (permissions) await signIn(permissions);

  return {
    ...runtime,
    ...runtime.services.areas.integrations.google,
    server,
    start,
    signIn,
    status: async () => (await runtime.get('/api/connections/google-workspace')).body,
    /** A turn whose planner says this, in a conversation with these messages. */
    async turn(
      plan: Omit<ConversationPlan, 'status'> & Partial<ConversationPlan>,
      ...messages: readonly JsonRecord[]
    ): Promise<TaskExecution> {
      const data = conversationPlan({ status: 'ready', effect: 'state_change', outcome: 'Do it', ...plan });
      service.reply('planConversationTurn', { result: { ok: true, data } });
      const asked = { message: randomUUID(), threadId: 'thread-0001' };
      const { body } = await post('/api/agent-turn', { ...asked, ...(messages.length > 0 && { messages }) });
      return body.execution as TaskExecution;
    },
    async approve({ permission }: Pick<TaskExecution, 'permission'>) {
      const { approvalToken } = membersOf(permission);
      const { body } = await post('/api/permissions/grant', { approvalToken });
      return (body.execution ?? body) as TaskExecution;
    },
  };
}
