import { type JsonRecord, membersOf } from '#shared/checks.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { conversationPlan } from '../../../../../services/hosted/ai/conversation-plan.ts';
import { openTestProviders } from '../../providers/testing/open-test-providers.ts';

/** The runtime, with turns whose plan the test dictates. */
export async function openTestApps() {
  const runtime = await openTestProviders();
  const { post, service } = runtime;

  async function send(message: string, request: JsonRecord = {}): Promise<TaskExecution> {
    const { body } = await post('/api/agent-turn', { message, threadId: 'thread-0001', ...request });
    return body.execution as TaskExecution;
  }

  return {
    ...runtime,
    send,
    turn(action: ActionName, effect: string, task: JsonRecord = {}, message = 'Do it') {
      const data = conversationPlan({ status: 'ready', action, effect, outcome: 'Do it', task });
      service.reply('planConversationTurn', { result: { ok: true, data } });
      return send(message);
    },
    async approve({ permission }: TaskExecution): Promise<TaskExecution> {
      const { body } = await post('/api/permissions/grant', {
        approvalToken: membersOf(permission).approvalToken,
      });
      return body.execution as TaskExecution;
    },
  };
}
