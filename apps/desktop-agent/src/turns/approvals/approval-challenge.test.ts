import { expect, test } from 'vitest';

import type { TaskExecution } from '#shared/turns/execution.ts';
import type { ProposalStanding } from '#shared/turns/proposal.ts';
import { attachApprovalChallenge } from './approval-challenge.ts';

const RUN = 'An earlier attempt may have gone through. Check before you approve.';
const origin = {
  threadId: 'thread-0001',
  turnId: 'turn-0001',
  command: 'Do it',
  privateSession: false,
  activeBrowserUrl: null,
  activePageContext: false,
};

const mailTo = (person: string) => ({ what: 'Send an email', where: 'Gmail', toWhom: [person] });

test.each([
  ['eva@a.test', RUN],
  ['bob@a.test', 'This action has not run yet.'],
])('after a mail to Eva of which nobody knows what became, one to %s ends with "%s"', async (person, end) => {
  const execution: TaskExecution = {
    ok: false,
    reason: 'permission_required',
    message: 'Review this email. Nothing has been sent.',
    permission: { action: 'send_email', risk: 'state_change', domain: 'gmail.com', scope: '', label: '' },
    subject: mailTo(person),
    approvalPreview: { messages: [{ recipient: person, subject: 'Tonight', body: 'I come at four.' }] },
  };
  const known: Partial<ProposalStanding> = { state: 'unknown', subject: mailTo('eva@a.test') };
  const standing = known as ProposalStanding;
  const { message } = await attachApprovalChallenge(execution, origin, {
    standings: async () => [standing],
    propose: async (step) => {
      // A spoken "yes, at five" is none to this.
      expect(step.voiceProposal).toMatch(new RegExp(`${person}.*I come at four`, 's'));
      return { standing, isRepeated: false };
    },
  });
  expect(message).toBe(`Review this email. ${end}`);
});

test.each([
  ['L-1 (“Desk lamp”)', RUN],
  ['C-1 (“Office chair”)', 'This action has not run yet.'],
  ['C-1 (Colour: Black; Size: L)', 'This action has not run yet.'],
  // Nobody can tell which one that is.
  ['C-1', RUN],
])(
  'after a new price of the lamp of which nobody knows what became, one for %s ends with "%s"',
  async (sku, end) => {
    const subject = { what: 'Set price', where: 'Shop', toWhom: [] };
    const fields = [
      { label: 'Sku', value: sku },
      { label: 'Price', value: '42' },
    ];
    const execution: TaskExecution = {
      ok: false,
      reason: 'permission_required',
      message: 'A new price is ready for your review. Nothing has changed yet.',
      permission: {
        action: 'connected_provider_action',
        risk: 'state_change',
        domain: 'shop.test',
        scope: '',
        label: '',
      },
      subject,
      approvalPreview: { fields },
    };
    const known: Partial<ProposalStanding> = {
      state: 'unknown',
      subject,
      about: 'Sku: L-1 (“Desk lamp”); Price: 42',
    };
    const standing = known as ProposalStanding;
    const { message } = await attachApprovalChallenge(execution, origin, {
      standings: async () => [standing],
      propose: async () => ({ standing, isRepeated: false }),
    });
    expect(message).toBe(`A new price is ready for your review. ${end}`);
  },
);
