import { expect, test } from 'vitest';

import type { TaskExecution } from '#shared/turns/execution.ts';
import type { ProposalStanding } from '#shared/turns/proposal.ts';
import { attachApprovalChallenge } from './approval-challenge.ts';

const mailTo = (person: string) => ({ what: 'Send an email', where: 'Gmail', toWhom: [person] });

test.each([
  ['eva@a.test', 'An earlier attempt may have gone through. Check before you approve.'],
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
  const origin = {
    threadId: 'thread-0001',
    turnId: 'turn-0001',
    command: 'Mail them',
    privateSession: false,
    activeBrowserUrl: null,
    activePageContext: false,
  };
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
