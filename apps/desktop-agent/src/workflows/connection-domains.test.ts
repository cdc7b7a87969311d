import { expect, test } from 'vitest';

import { accountConnectionDomains } from './connection-domains.ts';

test('a list that cannot be read takes no site from the other', async () => {
  const sources = {
    loadSavedApps: async () => ['apps.example'],
    readBrowserImportSummary: async () => ({ topDomains: ['news.example'] }),
    connectionDomainsFromContexts: (...contexts: unknown[][]) => contexts.flat().map(String),
  };
  const fail = () => Promise.reject(new Error('unreadable'));
  expect(await accountConnectionDomains(sources)).toEqual(['apps.example', 'news.example']);
  expect(await accountConnectionDomains({ ...sources, loadSavedApps: fail })).toEqual(['news.example']);
  expect(await accountConnectionDomains({ ...sources, readBrowserImportSummary: fail })).toEqual([
    'apps.example',
  ]);
});
