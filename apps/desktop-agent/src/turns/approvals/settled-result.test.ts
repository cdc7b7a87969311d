import { expect, test } from 'vitest';

import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { ProposalStanding } from '#shared/turns/proposal.ts';
import { proposalNote } from './proposal-notes.ts';
import { withSettledProposal } from './settled-result.ts';

test.each([
  ['pressed', { ok: true, retryable: false }],
  [null, { ok: false, retryable: true }],
] as const)('only what nobody has done can be tried again (%s)', (page, expected) => {
  const result = { execution: { permission: { approvalToken: 'token' } } };
  const note = proposalNote('expired', { step: null, hasEarlierSteps: false, page });
  const standing = { approvalToken: 'token', state: 'expired', note } as ProposalStanding;
  const settled = withSettledProposal({ messages: [], result } as unknown as TaskHistoryEntry, standing);
  expect(settled?.result).toMatchObject({ execution: expected });
});

test('what came of a step in an app is still known as the app’s: no steps on a website can be shown for it', () => {
  const asked = { action: 'sandboxed_browser_steps', source: 'connected_provider' } as const;
  const result = { execution: { ...asked, permission: { approvalToken: 'token' } } };
  const standing = { approvalToken: 'token', state: 'unknown', note: null } as ProposalStanding;
  const settled = withSettledProposal({ messages: [], result } as unknown as TaskHistoryEntry, standing);
  expect(settled?.result).toMatchObject({ execution: asked });
});
