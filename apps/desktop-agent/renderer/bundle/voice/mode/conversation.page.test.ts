import { expect, test, vi } from 'vitest';

import { createEpoch } from '#shared/epoch.ts';
import type { ProposalState } from '#shared/turns/proposal.ts';
import type { VoiceModePage } from '../../../contracts/voice/voice-mode.ts';
import { proposals } from '../../tasks/contract.ts';
import { createConversation } from './conversation.ts';
import type { VoicePanel } from './voice-mode.ts';

const approvalToken = 'token-of-two-mails';
const threadId = 'thread-0001';
const MAILS = {
  assistantMessage: 'Review 2 emails.',
  execution: { reason: 'permission_required', permission: { approvalToken } },
};

test.each([
  ['Cancel', 1],
  ['What time is it?', 0],
])('%s is asked once the step has ended that was approved in another window', async (words, stops) => {
  const asked: string[] = [];
  const request = async (path: string, { body = '' }: { readonly body?: string } = {}) => {
    // As the runtime tells of a step that waits no more.
    if (path !== '/api/agent-turn') return Response.json({ reason: 'approval_expired' }, { status: 409 });
    asked.push(JSON.parse(body).message);
    return Response.json(asked.length === 1 ? MAILS : { ok: true, assistantMessage: 'All right.' });
  };
  vi.stubGlobal('OrvanApi', { request });
  const stopApprovedWork = vi.fn();
  const conversation = createConversation(
    {
      history: {
        createTaskHistoryId: () => threadId,
        historySafeResult: (result: unknown) => result,
        titleFromCommand: String,
        saveTaskHistory: async () => null,
      },
      stores: { privacy: { isDraft: () => false } },
      turns: { stopApprovedWork },
    } as unknown as VoiceModePage,
    {
      generations: createEpoch(),
      state: () => 'listening',
      isHidden: () => false,
      render: () => {},
      speak: () => {},
    } as unknown as VoicePanel,
  );
  const stands = (state: ProposalState) =>
    proposals.hear({ approvalToken, threadId, state, turnId: 'turn', privateSession: false, note: null });

  stands('waits');
  await conversation.run('Write to Bob and Carol');
  expect(conversation.proposal()).toMatchObject(MAILS);
  stands('runs');
  expect(conversation.proposal()).toBeUndefined();
  const told = conversation.run(words);
  await vi.waitFor(() => expect(stopApprovedWork).toHaveBeenCalledTimes(stops));
  expect(asked).toHaveLength(1);
  stands('unknown');
  await told;
  expect(asked[1]).toBe(words);
  expect(conversation.task()).toMatchObject({ status: 'completed', displayMessage: 'All right.' });
});
