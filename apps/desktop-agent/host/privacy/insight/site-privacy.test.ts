import { expect, onTestFinished, test, vi } from 'vitest';

import type { Tab } from '../../tabs/contract.ts';
import { createCookieAgentRecords } from '../consent/memory/records.ts';
import type { PrivacyInspector } from './inspector.ts';
import { createSitePrivacy } from './site-privacy.ts';
import { countStorage } from './storage.in-page.ts';

test('a site whose data is cleared asks again, and is answered again', async () => {
  const records = createCookieAgentRecords();
  const tab = { currentUrl: 'https://shop.example/', view: { state: {} } } as Tab;
  const inspector = {
    inspect: async () => ({ ok: true, cookies: { count: 2 }, storage: {} }),
    clearSiteData: async () => ({ ok: true }),
  } as unknown as PrivacyInspector;
  const site = createSitePrivacy({
    websiteTab: () => tab,
    inspector,
    controls: () => undefined,
    memoryOf: () => records,
  });
  records.remember('shop.example', { answer: 'reject', signature: '' });
  // Of a visit on which the answered banner stayed away.
  records.rememberNoPrompt('shop.example');
  expect(await site.read(tab.currentUrl)).toMatchObject({ consent: { answer: 'reject' } });

  expect(await site.clear(tab.currentUrl)).toMatchObject({ ok: true, privacy: { consent: null } });
  expect(records.skipDiscovery('shop.example')).toBe(false);
});

test('a page about which nobody has asked is not searched for what would leave a trace of it on the disk', async () => {
  onTestFinished(() => void vi.unstubAllGlobals());
  const search = vi.fn(async () => ['one']);
  vi.stubGlobal('localStorage', { length: 2 });
  vi.stubGlobal('indexedDB', { databases: search });
  vi.stubGlobal('caches', { keys: search });
  expect(await countStorage(true)).toMatchObject({ localStorage: 2, indexedDb: null, cacheStorage: null });
  expect(search).not.toHaveBeenCalled();
  expect(await countStorage(false)).toMatchObject({ localStorage: 2, indexedDb: 1, cacheStorage: 1 });
});
