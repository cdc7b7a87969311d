import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';

import { parseReply } from '#shared/ai/replies/replies.ts';
import { createProposals } from '../approvals/proposals.ts';
import type { ProposedStep } from '../approvals/proposed-step.ts';
import { testStep } from '../approvals/testing/test-step.ts';
import { voiceApprovalDecision } from './voice-approval.ts';

const threadId = 'thread-1';

function askAloud(voiceProposal = 'Send it?') {
  const approvalToken = 'token';
  const waiting = new Map<string, ProposedStep>([[approvalToken, testStep('Mail', { voiceProposal })]]);
  const reply = (meaning: () => unknown, request: object = {}) =>
    voiceApprovalDecision(
      { approvalToken, transcript: ' Yes ', threadId, ...request },
      {
        proposals: {
          peek: async (token) => waiting.get(token) ?? null,
          hear: () => ({ noteTasks() {}, end() {}, untilHeardBefore: async () => {} }),
          expectWords() {},
        },
        refuse: async (token) => waiting.delete(token),
        interpret: async () => parseReply('interpretVoiceApproval', meaning()),
      },
    );
  return { waiting, approvalToken, reply };
}

test.each([
  [{ decision: 'approve', confidence: 0.95 }, 'approve', true],
  [{ decision: 'approve', confidence: 0.949 }, 'unclear', true],
  [{ decision: 'run', confidence: 1 }, 'unclear', true],
  [{ decision: 'reject', confidence: 1 }, 'reject', false],
  [null, 'unclear', true],
])('the reply that means %j decides: %s', async (meaning, decision, isStillPending) => {
  const { waiting, approvalToken, reply } = askAloud();
  expect(await reply(() => meaning)).toEqual({ status: 200, body: { ok: true, decision } });
  expect(waiting.has(approvalToken)).toBe(isStillPending);
});

test.each([
  ['Yes, but say Tuesday meeting', { decision: 'other', confidence: 0.9 }, 'other'],
  ['Yes, but say Tuesday meeting', { decision: 'approve', confidence: 0.9 }, 'other'],
  ['Say Tuesday meeting', null, 'other'],
  ['No, better not', { decision: 'reject', confidence: 0.9 }, 'reject'],
  ['No, Ben', { decision: 'other', confidence: 0.9 }, 'other'],
  ['I would rather call her', { decision: 'reject', confidence: 0.9 }, 'other'],
])('"%s", understood as %j, is not lost: %s', async (transcript, meaning, decision) => {
  const { waiting, approvalToken, reply } = askAloud();
  expect((await reply(() => meaning, { transcript })).body.decision).toBe(decision);
  expect(waiting.has(approvalToken)).toBe(decision === 'other');
});

test('a "yes" to an invitation that is being changed does not send it as it was', async () => {
  const { waiting, approvalToken, reply } = askAloud();
  const change = (values: Record<string, string>) => () => {
    waiting.set(approvalToken, testStep('Mail', { voiceProposal: 'Send it?', draft: { values } }));
    return { decision: 'approve', confidence: 1 };
  };
  expect((await reply(change({ title: 'Dinner at the lake' }))).body.decision).toBe('other');
  expect((await reply(change({}))).body.decision).toBe('approve');
});

test('an interpreter that fails decides nothing', async () => {
  const failing = () => {
    throw new Error('offline');
  };
  expect((await askAloud().reply(failing)).body.decision).toBe('unclear');
});

test('a reply counts only for the step it was asked about, while that still waits', async () => {
  const expired = { status: 409, body: { ok: false, reason: 'approval_expired' } };
  const approve = () => ({ decision: 'approve', confidence: 1 });
  expect(await askAloud().reply(approve, { threadId: 'thread-2' })).toEqual(expired);
  expect(await askAloud('').reply(approve)).toEqual(expired);
  const { waiting, approvalToken, reply } = askAloud();
  const grantedMeanwhile = () => {
    waiting.delete(approvalToken);
    return approve();
  };
  expect(await reply(grantedMeanwhile)).toEqual(expired);
});

test.each([
  { transcript: ' ' },
  { transcript: 'x'.repeat(2001) },
  { approvalToken: 'x'.repeat(201) },
  { threadId: 1 },
])('%o is no reply', async (request) => {
  expect((await askAloud().reply(() => null, request)).status).toBe(400);
});

test.each([
  ['other', null, 'Not approved yet'],
  ['reject', null, 'No changes were made'],
  ['approve', expect.anything(), 'Approved'],
] as const)('a press beside spoken words waits for what they mean: %s', async (decision, taken, note) => {
  const rootDir = await mkdtemp(join(tmpdir(), 'spoken-'));
  onTestFinished(() => rm(rootDir, { recursive: true, force: true, maxRetries: 5 }));
  const proposals = createProposals({ rootDir, announce() {}, settled: async () => {} });
  const { approvalToken } = (await proposals.propose(testStep('Mail', { voiceProposal: 'Send it?' })))
    .standing;
  const noteOf = async () => (await proposals.standing(approvalToken))?.note;

  let pressed: Promise<ProposedStep | null> | undefined;
  const answer = await voiceApprovalDecision(
    { approvalToken, transcript: 'At nine', threadId },
    {
      proposals,
      refuse: (token) => proposals.withdraw(token, 'refused'),
      async interpret() {
        pressed = proposals.take(approvalToken);
        await expect.poll(noteOf).toContain('This waits');
        return { decision, confidence: 1 };
      },
    },
  );
  expect(answer.body.decision).toBe(decision);
  expect(await pressed).toEqual(taken);
  expect(await noteOf()).toContain(note);
});

test('a spoken no waits for what was typed before it, and refuses nothing that has taken the place of the step', async () => {
  const rootDir = await mkdtemp(join(tmpdir(), 'spoken-'));
  onTestFinished(() => rm(rootDir, { recursive: true, force: true, maxRetries: 5 }));
  const proposals = createProposals({ rootDir });
  const pendingTask = { action: 'send_email' } as const;
  const step = testStep('Mail', { voiceProposal: 'Send it?', pendingTask });
  const { approvalToken } = (await proposals.propose(step)).standing;
  const typed = proposals.hear(threadId, 'Also to Ben');
  const refuse = vi.fn(async () => {});
  const answer = voiceApprovalDecision(
    { approvalToken, transcript: 'Cancel', threadId },
    { proposals, refuse, interpret: async () => ({ decision: 'reject', confidence: 1 }) },
  );
  typed.noteTasks([pendingTask]);
  await setImmediate();
  await proposals.propose(testStep('Mail to both', { voiceProposal: 'Send it to both?' }), [pendingTask]);
  typed.end(true);
  expect((await answer).body.reason).toBe('approval_expired');
  expect(refuse).not.toHaveBeenCalled();
});
