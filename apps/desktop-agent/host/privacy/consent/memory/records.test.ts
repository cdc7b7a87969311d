import { expect, test, vi } from 'vitest';

import type { ConsentQuestion } from '#shared/privacy/consent.ts';
import { createCookieAgentRecords } from './records.ts';

const DAY_MS = 86_400_000;
const QUESTION: ConsentQuestion = {
  dialogText: 'We use cookies',
  controls: [
    { id: 'p1c1', role: 'button', text: 'Accept' },
    { id: 'p1c2', role: 'button', text: 'Reject' },
  ],
};
const EFFECTS = { p1c1: 'accepts', p1c2: 'declines' };
const verdict = (effects: object = EFFECTS) => ({
  isConsentPrompt: true,
  controls: Object.entries(effects).map(([id, effect]) => ({ id, effect })),
});

/** Records whose file and clock the test holds. */
function open(stored?: object) {
  const kept = { now: 10 * DAY_MS, file: stored };
  const reopen = () =>
    createCookieAgentRecords({
      load: () => kept.file,
      save: (value) => {
        kept.file = JSON.parse(JSON.stringify(value));
      },
      now: () => kept.now,
    });
  return { kept, reopen, records: reopen() };
}

test('answers outlast a restart, a week at most, and notes a day', () => {
  const { kept, reopen, records } = open();
  records.remember('shop.example', { answer: 'reject', signature: 's' });
  records.remember('plain.example', { answer: 'none', signature: '' });
  expect(records.remember('', { answer: 'reject', signature: '' })).toBe(false);
  expect(reopen().list()).toEqual([{ host: 'shop.example', answer: 'reject', handledAt: kept.now }]);
  kept.now += DAY_MS;
  expect([reopen().get('plain.example'), reopen().get('shop.example')?.answer]).toEqual([null, 'reject']);
  kept.now += 6 * DAY_MS;
  expect(reopen().get('shop.example')).toBeNull();
});

test('what an older version took for an answer is judged anew', () => {
  const handledAt = 10 * DAY_MS;
  const { records } = open({
    version: 1,
    records: {
      'a.example': { answer: 'reject', handledAt, signature: '' },
      'b.example': { answer: 'hidden', handledAt, signature: '' },
      'c.example': { answer: 'maybe', handledAt, signature: '' },
    },
    consentCookies: { 'a.example': ['_ga'] },
  });
  expect(records.list().map(({ host }) => host)).toEqual(['a.example']);
  expect(records.keepsConsentCookie('a.example', '_ga')).toBe(false);
});

test('during an answer the cookies of the site and its parents are held, and only confirmed ones stay afterwards', () => {
  const { kept, records } = open();
  const keeps = (host: string) => records.keepsConsentCookie(host, 'choice');
  expect(keeps('shop.example')).toBe(false);
  records.openAnswerWindow('www.shop.example');
  expect(['shop.example', 'www.shop.example', 'news.shop.example'].map(keeps)).toEqual([true, true, false]);
  expect(records.takePendingConsentCookies('www.shop.example')).toHaveLength(2);
  expect(records.takePendingConsentCookies('www.shop.example')).toEqual([]);
  records.confirmConsentCookie('shop.example', 'choice');
  kept.now += 6_000;
  expect(['shop.example', 'www.shop.example'].map(keeps)).toEqual([true, false]);
});

test('a prompt is asked about once, whatever ids its controls have by then', async () => {
  const { kept, reopen, records } = open();
  const choose = vi.fn(async () => verdict());
  const ask = (from = records, question = QUESTION) => from.classifyPrompt('shop.example', question, choose);
  expect(await Promise.all([ask(), ask()])).toEqual([verdict(), verdict()]);
  const renamed = QUESTION.controls.map((control) => ({ ...control, id: `f1${control.id}` }));
  expect((await ask(reopen(), { ...QUESTION, controls: renamed }))?.controls[1]).toEqual({
    id: 'f1p1c2',
    effect: 'declines',
  });
  expect(choose).toHaveBeenCalledTimes(1);
  kept.now += 7 * DAY_MS;
  await ask();
  expect(choose).toHaveBeenCalledTimes(2);
  expect(JSON.stringify(kept.file)).not.toContain('We use');
});

test.each([
  ['no answer', null],
  ['a control left out', verdict({ p1c1: 'accepts' })],
  ['a control named twice', { ...verdict(), controls: [verdict().controls[0], verdict().controls[0]] }],
  ['an effect that nobody knows', verdict({ ...EFFECTS, p1c2: 'explodes' })],
])('%s is no verdict, and the service is left alone for a minute', async (_, reply) => {
  const { kept, records } = open();
  const choose = vi.fn(async (): Promise<unknown> => reply);
  const ask = () => records.classifyPrompt('shop.example', QUESTION, choose);
  expect([await ask(), await ask()]).toEqual([null, null]);
  expect(choose).toHaveBeenCalledTimes(1);
  kept.now += 60_000;
  choose.mockResolvedValue({ isConsentPrompt: false });
  expect(await ask()).toEqual({ isConsentPrompt: false, controls: [] });
});

test('what was asked before the history was cleared is neither kept nor given', async () => {
  const { kept, records } = open();
  const { promise, resolve } = Promise.withResolvers<unknown>();
  const asked = records.classifyPrompt('shop.example', QUESTION, () => promise);
  records.rememberNoPrompt('plain.example');
  records.clear();
  resolve(verdict());
  expect(await asked).toBeNull();
  expect(records.skipDiscovery('plain.example')).toBe(false);
  expect(kept.file).toMatchObject({ records: {}, consentCache: { entries: {}, emptyHosts: {} } });
});
