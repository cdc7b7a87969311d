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
  const askStatus = window.orvanBrowser?.getPasswordManagerStatus;
  if (!askStatus) return;
  const menu = window.OrvanRenderer.surfaceState('control-center');
  // It stands there from the start: one that came later would push away what the person is about to press.
  menu.patch('profile-passwords', { hidden: false });
  const status = await askStatus().catch(() => null);
  if (!status?.enabled) return void menu.patch('profile-passwords', { hidden: true });
  lifetime.add(
    menu.on(
      'profile-passwords',
      'click',
      () => void documents.openInternalAddress('orvanta://preferences/passwords'),
    ),
  );
}
