import { expect, test } from 'vitest';

import { completedExecutionMessage } from './completed-message.ts';
import { executionBrowserEvidenceUrl } from './evidence-url.ts';
import { sanitizeNextActions } from './next-actions.ts';
import { createStoppedTaskResult, isUserStoppedResult } from './stopped-result.ts';
import { executionSummaryDocument } from './summary-document.ts';

test('a stopped task keeps what it did and says that it was stopped', () => {
  const execution = { ok: false, action: 'send_email', reason: 'gmail_api_failed' } as const;
  const result = createStoppedTaskResult({ execution, message: 'Stopped.' });
  expect(result).toEqual({
    ok: true,
    status: 'completed',
    assistantMessage: 'Stopped.',
    execution: {
      ok: true,
      action: 'send_email',
      state: 'stopped',
      reason: 'request_cancelled',
      message: 'Stopped.',
    },
  });
  expect([result, { execution }, null].map(isUserStoppedResult)).toEqual([true, false, false]);
  expect(() => createStoppedTaskResult({ message: ' ' })).toThrow(TypeError);
});

test.each([
  [{ evidenceCache: { url: 'https://a.example' }, url: 'https://b.example' }, 'https://a.example'],
  [{ evidenceCache: null, url: 'https://b.example' }, 'https://b.example'],
  [{ evidenceCache: { kind: 'api', url: 'https://api.example' }, url: 'https://b.example' }, ''],
  [{ evidenceCache: { action: 'dynamic_api_code', url: 'https://api.example' } }, ''],
  [{ source: 'jira_api', url: 'https://jira.example/browse/WEB-9' }, ''],
  [null, ''],
])('the evidence of %j is at "%s"', (execution, url) => {
  expect(executionBrowserEvidenceUrl(execution)).toBe(url);
});

test('only a few short suggestions without risk are kept', () => {
  const action = { label: ' Open it ', command: ' Open the page ', risk: 'navigation', token: 'x' };
  const clean = { label: 'Open it', command: 'Open the page', risk: 'navigation' };
  const offered = [
    { ...action, risk: 'state_change' },
    { ...action, label: 'x'.repeat(201) },
    { ...action, command: ' ' },
    { ...action, reason: ' ' },
    { ...action, reason: 'x'.repeat(1001) },
    { ...action, label: ` ${'x'.repeat(200)} ` },
    action,
    action,
  ];
  expect(sanitizeNextActions(offered)).toEqual([
    { ...clean, reason: '' },
    clean,
    { ...clean, label: 'x'.repeat(200) },
    clean,
  ]);
  expect(sanitizeNextActions('Open it')).toEqual([]);
});

const done = { ok: true, message: ' Sent. ' };

test.each([
  [{ ...done, verified: true }, 'Sent.'],
  [{ ...done, verification: { verified: true } }, 'Sent.'],
  [{ ...done, verified: true, evidence: { verified: false } }, ''],
  [{ ...done, verified: true, needsLogin: true }, ''],
  [{ ...done, ok: false, verified: true }, ''],
  [done, ''],
])('%j is told with "%s"', (execution, message) => {
  expect(completedExecutionMessage(execution)).toBe(message);
});

test('a document is sent to be summarised without what stood beside it', () => {
  const output = {
    kind: 'document',
    title: 'Notes',
    content: 'x'.repeat(16_001),
    page: { cookies: 'secret' },
  };
  expect(executionSummaryDocument(output)).toEqual({
    kind: 'document',
    format: 'text',
    title: 'Notes',
    sourceUrl: '',
    content: 'x'.repeat(16_000),
    truncated: true,
  });
  expect(executionSummaryDocument({ kind: 'document', content: 'Short' })?.truncated).toBe(false);
  expect(executionSummaryDocument({ kind: 'document', content: ' ' })).toBe(null);
  expect(executionSummaryDocument({ kind: 'page', content: 'Short' })).toBe(null);
});
