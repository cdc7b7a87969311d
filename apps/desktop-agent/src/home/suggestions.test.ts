import { expect, test, vi } from 'vitest';

import { appendActionLog } from '#common/logs/profile-logs.ts';
import type { BrowserImportSummary } from '#shared/browser-import/contract.ts';
import { codedError } from '#shared/coded-error.ts';
import { openTestRuntime } from '../testing/open-test-runtime.ts';
import { buildHomeSuggestions, loadHomeSuggestions } from './suggestions.ts';

const shortcut = (domain: string, url: string, score: number) =>
  ({ type: 'shortcut', label: '', title: url, command: 'Open', domain, url, score }) as const;

const summary = {
  topDomains: [{ domain: 'news.example', url: 'https://ada:secret@www.news.example/a?token=1#top' }],
  suggestions: [
    shortcut('gmail.com', 'https://gmail.com/', 1),
    shortcut('mail.google.com', 'https://mail.google.com/', 9),
    shortcut('bank.example', 'https://bank.example.evil.test/', 9),
    {
      type: 'action',
      label: 'News',
      title: 'News',
      command: 'WHAT IS MY NEXT MEETING?',
      domain: 'news.example',
      score: 1,
    },
  ],
} as unknown as BrowserImportSummary;

test('suggestions come from imports, recent use and the configuration, each once and the best first', async () => {
  const { get, post, rootDir, services, service } = await openTestRuntime(({ userPlaces }) => ({
    userPlaces: { ...userPlaces, readBrowserImportSummary: async () => summary },
  }));
  await services.hostedServices.ensureAccess();
  for (const integration of ['calendar', 'gmail', 'jira']) {
    await appendActionLog(rootDir, { integration, ok: integration !== 'jira' });
  }
  expect((await get('/api/suggestions')).body).toMatchObject({
    configuration: { state: 'ready' },
    cardsSource: 'hosted',
    shortcuts: [{ url: 'https://gmail.com/', label: 'Shortcut' }],
    actions: [
      { label: 'New email' },
      { source: 'default', interaction: 'composer' },
      { label: 'News', score: 11, contextUrl: 'https://www.news.example/a' },
      { source: 'default' },
    ],
    signals: { jira: null },
  });

  expect((await post('/api/analytics/home-active')).body).toEqual({ ok: true, recorded: true });
  service.interfere('/usage/v1/activity/home', { reply: { status: 500 } });
  expect((await post('/api/analytics/home-active')).body).toEqual({ ok: true, recorded: false });
});

const denied = codedError('SECURE_STORAGE_DENIED', 'No.', { secureStorageRecoveryAction: 'restart' });
const locked = { state: 'unavailable', reason: 'secure_storage' };

test.each([
  [{ enabled: false }, false, null, { state: 'deferred' }, ''],
  [{ enabled: false, interrupted: true }, false, null, locked, ''],
  [{ enabled: true }, false, null, { state: 'loading' }, 'ensureAccess'],
  [{ enabled: true }, false, new Error('Offline.'), { state: 'unavailable' }, ''],
  [{ enabled: false }, true, denied, { ...locked, secureStorageRecoveryAction: 'restart' }, 'requestAccess'],
] as const)(
  'without a policy, set-up %j and retry %s',
  async (setup, retry, error, configuration, called) => {
    const access = {
      ensureAccess: vi.fn(async () => null),
      requestAccess: vi.fn(() => Promise.reject(error)),
    };
    const build = () =>
      buildHomeSuggestions({
        rootDir: '',
        policy: null,
        defaultActions: [],
        readBrowserImportSummary: async () => null,
      });
    const result = await loadHomeSuggestions({
      hostedServices: { ...access, accessError: () => error },
      setup,
      retry,
      build,
    });
    expect(result.configuration).toEqual(configuration);
    expect(result.cards).toHaveLength(3);
    expect(
      Object.entries(access)
        .flatMap(([name, ask]) => (ask.mock.calls.length > 0 ? name : []))
        .join(),
    ).toBe(called);
  },
);
