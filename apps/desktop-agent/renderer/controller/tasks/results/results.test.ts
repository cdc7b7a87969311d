import { expect, it, test } from 'vitest';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import {
  assistantTurnErrorMessage,
  creditRecoveryActions,
  isAskBillingResult,
  isCreditExhaustionError,
  isCreditReconciliationError,
} from './credit-problems.ts';
import { repeatableTaskHash, shouldSuggestWorkflowForResult } from './repeated-tasks.ts';

test.each<[TaskResult, boolean]>([
  [{ status: '402' }, true],
  [{ errorCode: 'EMAIL_VERIFICATION_REQUIRED' }, true],
  [{ assistantMessage: 'No (ASK-BILLING-REQUIRED).' }, true],
  [{ assistantMessage: 'xASK-BILLING-REQUIRED' }, false],
  [{ assistantMessage: 'ask-billing-required' }, false],
  [{ status: 'completed' }, false],
])('%j is about credits: %s', (result, isBilling) => {
  expect(isAskBillingResult(result)).toBe(isBilling);
});

test.each([
  [{ creditAccountVerified: false, creditEmailProvided: false }, ['Add email']],
  [{ creditAccountVerified: false }, ['Verify email']],
  [{ creditAccountVerified: true }, ['Open Billing']],
  [{}, ['Open Billing', 'Try again']],
])('an account that is %j can do %j', (result, labels) => {
  expect(creditRecoveryActions(result, 'ask').map(({ label }) => label)).toEqual(labels);
});

it('tells credits that are gone from credits that are being counted', () => {
  expect(
    ['insufficient   credits', 'Your CREDITS are depleted', { status: 402 }].every(isCreditExhaustionError),
  ).toBe(true);
  expect(isCreditExhaustionError(new Error('Your credit card was declined'))).toBe(false);
  const reconciling = {
    status: 402,
    execution: { supportCode: 'ASK-BILLING-RECONCILIATION' },
    message: 'No.',
  };
  expect(isCreditReconciliationError(reconciling)).toBe(true);
  const message = (error: unknown) => assistantTurnErrorMessage(error, { verified: true });
  expect(message(reconciling)).toContain('still being reconciled');
  expect([message({ status: 402 }), message(new Error('Broken.')), message('')]).toEqual([
    expect.stringContaining('don’t have enough AI credits'),
    'Broken.',
    'Orvanta could not run that task.',
  ]);
});

const repeated: TaskResult = {
  ok: true,
  execution: { ok: true, action: 'read_page_content', url: 'https://News.example/today' },
};

function createStorage() {
  const items = new Map<string, string>();
  return {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  };
}

it('offers an automation the third time a task goes well on a site, and only then', () => {
  const storage = createStorage();
  const run = (command: string) => shouldSuggestWorkflowForResult(repeated, command, storage);
  expect(['Read  the news', 'read the news', ' READ the news', 'read the news'].map(run)).toEqual([
    false,
    false,
    true,
    false,
  ]);
});

test.each<[string, TaskResult]>([
  ['use my api key', repeated],
  ['abc', repeated],
  ['pay the bill', { ...repeated, details: { data: { risk: 'financial' } } }],
  ['read the news', { ...repeated, ok: false }],
])('never offers one for %j', (command, result) => {
  const storage = createStorage();
  const offers = [1, 2, 3, 4].map(() => shouldSuggestWorkflowForResult(result, command, storage));
  expect(offers).not.toContain(true);
});

it('goes without offers when nothing can be stored', () => {
  const full = {
    getItem: () => '{broken',
    setItem: () => undefined,
  };
  expect(shouldSuggestWorkflowForResult(repeated, 'read the news', full)).toBe(false);
  expect(repeatableTaskHash('')).toBe((2_166_136_261).toString(36));
  expect(repeatableTaskHash('a')).toBe((0xe40c292c).toString(36));
});
