import { feature } from '../feature.ts';
import type { ControllerArea, PageParts } from '../page-parts.ts';

export const passwordsArea: ControllerArea = {
  start(page) {
    void offerPasswordManager(page);
    page.browserEvents.on('pageShown', (shown) => feature('passwordButton').setPage(shown));
  },
};

/** Puts the Password Manager into the profile menu and beside Preferences, where this build has one. */
async function offerPasswordManager({ lifetime, documents }: PageParts): Promise<void> {
  const status = await window.orvanBrowser?.getPasswordManagerStatus?.().catch(() => null);
  if (!status?.enabled) return;
  const menu = window.OrvanRenderer.surfaceState('control-center');
  menu.patch('profile-passwords', { hidden: false });
  lifetime.add(
    menu.on(
      'profile-passwords',
      'click',
      () => void documents.openInternalAddress('orvanta://preferences/passwords'),
    ),
  );
}
