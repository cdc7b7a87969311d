/*
 * Checks how long approvals live: until used, until a browser plan's deadline passes, or until
 * their thread is cleared. A clock held in a variable lets the tests move time without waiting.
 */
import { expect, test } from 'vitest';

import { createApprovalStore } from './approval-store.ts';

test('an approval is good for one use, whenever the user gets to it', () => {
  let now = 0;
  const approvals = createApprovalStore({ now: () => now });
  const { approvalToken, expiresAt } = approvals.issue({ threadId: 'thread', command: 'send it' });
  // 24 random bytes give exactly 32 base64url characters.
  expect(approvalToken).toMatch(/^[\w-]{32}$/);
  expect(expiresAt).toBeNull();

  now = 1e12;
  expect(approvals.peek(approvalToken)?.command).toBe('send it');
  // Peeking left the approval in place; consuming removes it, so the next attempt gets null.
  expect(approvals.consume(approvalToken)?.command).toBe('send it');
  expect(approvals.consume(approvalToken)).toBeNull();
  expect(approvals.peek(undefined)).toBeNull();
});

test('a prepared browser plan grows stale', () => {
  let now = 0;
  const approvals = createApprovalStore({ now: () => now });
  const issue = (deadline: unknown) =>
    approvals.issue({ threadId: 'thread', sandboxPlan: { engine: 'playwright_mcp', expiresAt: deadline } });

  // Two are needed because consuming uses one up.
  const [inTime, late] = [issue(10_000), issue(10_000)];
  expect(inTime.expiresAt).toBe('1970-01-01T00:00:10.000Z');
  now = 10_000;
  // The deadline itself is still in time: 10,000 is not less than 10,000.
  expect(approvals.consume(inTime.approvalToken)).not.toBeNull();
  now = 10_001;
  expect(approvals.consume(late.approvalToken)).toBeNull();
  // A deadline that is no number is set to one millisecond ago, here 10,000, so the approval is
  // expired from the start.
  expect(approvals.consume(issue('soon').approvalToken)).toBeNull();
});

test('a thread that is reset loses its approvals, and only its own', () => {
  const approvals = createApprovalStore();
  const mine = approvals.issue({ threadId: 'mine' }).approvalToken;
  const other = approvals.issue({ threadId: 'other' }).approvalToken;
  approvals.clearThread('mine');
  expect([approvals.peek(mine), approvals.peek(other)?.threadId]).toEqual([null, 'other']);
});
