import { expect, onTestFinished, test, vi } from 'vitest';
import { createMcpConnectionFlow } from '../../bundle/integrations/authorization-coordinator.ts';
import type { PageParts } from '../page-parts.ts';
import { configureAuthorization } from './authorization.ts';

test('the code that a sign-in asks for stands in the name of its tab, which covers the card that shows it', async () => {
  const flow = createMcpConnectionFlow();
  const userCode = 'ABCD-1234';
  const authorizationUrl = 'https://github.com/login/device';
  const reply = { state: 'awaiting_login', attemptId: 'a1', authorizationUrl, userCode };
  vi.stubGlobal('OrvanRenderer', { getFeature: () => flow });
  vi.stubGlobal('OrvanApi', { json: async () => reply });
  onTestFinished(() => {
    flow.dispose();
    vi.unstubAllGlobals();
  });
  const openNewBrowserTab = vi.fn(async (_tab: { readonly title?: string }) => true);
  configureAuthorization({
    document: { isInternal: false },
    stores: { browser: { snapshot: () => ({}) } },
    browser: { openNewBrowserTab, taskOwnsBrowserDocument: () => true },
    outputs: { capture: () => ({ isAlive: () => false }) },
    lifetime: { add() {} },
  } as unknown as PageParts);
  await flow.connect({ origin: 'https://github.com', serverId: 's1', label: 'GitHub' }, 'start');
  expect(openNewBrowserTab.mock.calls[0]?.[0].title).toContain(userCode);
});
