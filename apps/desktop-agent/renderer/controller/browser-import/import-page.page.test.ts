import { expect, onTestFinished, test, vi } from 'vitest';
import type { PageParts } from '../page-parts.ts';
import { startImportPage } from './import-page.ts';

test('every page of Preferences names the person whose browser was found', async () => {
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ setHandlers() {} }) });
  const profile = { displayName: 'Ada Byron' };
  vi.stubGlobal('OrvanApi', { json: async () => ({ available: true, activeProfile: profile }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const updateChromeProfileIdentity = vi.fn();
  const page = {
    importedDisplay: { updateChromeProfileIdentity },
    lifetime: { add() {} },
    documents: { onRoute: (follow: (shown: { route: string }) => void) => follow({ route: 'appearance' }) },
  };
  startImportPage(page as unknown as PageParts);
  await vi.waitFor(() => expect(updateChromeProfileIdentity).toHaveBeenCalledWith(profile));
});
