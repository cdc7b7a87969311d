import { expect, test } from 'vitest';

import type { Tab } from '../../tabs/contract.ts';
import { createCookieAgentRecords } from '../consent/memory/records.ts';
import type { PrivacyInspector } from './inspector.ts';
import { createSitePrivacy } from './site-privacy.ts';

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
