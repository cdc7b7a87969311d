import { expect, test, vi } from 'vitest';
import type { CookieControlsSettings } from '#shared/privacy/cookie-settings.ts';
import type { ApiRequest } from '../../contracts/globals/api.ts';
import { cookieControlsTask } from './cookie-controls-task.ts';

const SETTINGS: CookieControlsSettings = {
  version: 1,
  enabled: true,
  notify: true,
  insights: true,
  consent: { answer: 'off', policy: '', sites: { 'kept.example': 'approve', 'gone.example': 'reject' } },
  blockCookies: { enabled: false, keepNecessary: true, allowedSites: ['bank.example'] },
};

function instruct(result: object | null, signal = new AbortController().signal) {
  const updateCookieControls = vi.fn(async () => SETTINGS);
  const turn = cookieControlsTask.createTurn({
    bridge: { getCookieControls: async () => SETTINGS, updateCookieControls },
    apiRequest: (async () => Response.json({ ok: true, result })) as ApiRequest,
  });
  const context = { taskId: 'task', streamTurnId: 'turn', onAnswerDelta() {} };
  return { updateCookieControls, answer: turn({ message: 'Reject them' }, signal, context) };
}

const understood = { reply: 'Done.', understood: true };
const siteRules = [
  { host: 'https://Shop.Example/', answer: 'reject' },
  { host: 'gone.example', answer: 'remove' },
  { host: 'intranet', answer: 'reject' },
  { host: 'port.example:8080', answer: 'reject' },
];

test.each([
  [
    { ...understood, siteRules },
    true,
    { consent: { sites: { 'kept.example': 'approve', 'shop.example': 'reject' } } },
  ],
  [
    { ...understood, blockCookies: true, cookieExceptions: [{ host: 'bank.example', allow: true }] },
    true,
    { blockCookies: { enabled: true, allowedSites: ['bank.example'] } },
  ],
  [{ ...understood, protection: 'strict' }, true, { blockCookies: { keepNecessary: false } }],
  [understood, true, null],
  [{ reply: 'What do you mean?', enabled: false }, true, null],
  [{ understood: true, reply: ' ', enabled: false }, false, null],
])('the answer %j changes only what it states', async (result, ok, patch) => {
  const { answer, updateCookieControls } = instruct(result);
  expect(await answer).toMatchObject({ ok, execution: { action: 'cookie_controls' } });
  expect(updateCookieControls.mock.calls).toEqual(patch ? [[patch]] : []);
});

test('a site that no rule can be kept for is told, whatever the agent says', async () => {
  const cookieExceptions = [
    { host: 'localhost:3000', allow: true },
    { host: 'bank.example', allow: true },
  ];
  const { assistantMessage } = await instruct({ ...understood, siteRules, cookieExceptions }).answer;
  expect(assistantMessage).toMatch(
    /^Done\.\n\nNothing was saved for intranet, port\.example:8080, localhost:3000\. /,
  );
});

test('a policy that was saved while the agent thought about another change stays', async () => {
  const policies = ['', 'Reject all.'];
  const updateCookieControls = vi.fn(async () => SETTINGS);
  const getCookieControls = async () => ({
    ...SETTINGS,
    consent: { ...SETTINGS.consent, policy: policies.shift() ?? '' },
  });
  const turn = cookieControlsTask.createTurn({
    bridge: { getCookieControls, updateCookieControls },
    apiRequest: (async () =>
      Response.json({ ok: true, result: { ...understood, policy: 'Accept on banks.' } })) as ApiRequest,
  });
  const context = { taskId: 'task', streamTurnId: 'turn', onAnswerDelta() {} };
  await turn({ message: 'Accept on banks' }, new AbortController().signal, context);
  const both = { consent: { policy: 'Reject all. Accept on banks.' } };
  expect(updateCookieControls.mock.calls).toEqual([[both]]);
});

test.each([{ ...understood, enabled: false }, null])(
  'a stopped turn changes nothing, whatever the answer %j',
  async (result) => {
    const { answer, updateCookieControls } = instruct(result, AbortSignal.abort());
    await expect(answer).rejects.toMatchObject({ name: 'AbortError' });
    expect(updateCookieControls).not.toHaveBeenCalled();
  },
);
