import { feature } from '../feature.ts';
import type { ControllerArea, PageParts } from '../page-parts.ts';
import { createSettingsOperations, type SettingsOperations } from './account-destinations.ts';
import { offerAccountActions } from './answer-actions.ts';

export interface SettingsParts {
  readonly settings: SettingsOperations;
}

export const settingsArea: ControllerArea<SettingsParts> = {
  parts: { settings: createSettingsOperations },
  overlays: (page) => ({ closeProfileMenu: () => page.settings.closeProfileMenu() }),
  start(page) {
    offerAccountActions(page);
    feature('settings').configure({
      openRoute: (route) => page.documents.enterInternalPreferencesBrowser(route),
      openAccount: () => page.settings.openHostedAccount(),
      closeProfileMenu: () => page.settings.closeProfileMenu(),
    });
    const controls = window.OrvanRenderer.surfaceState('control-center');
    page.lifetime.add(controls.on('profile-menu-button', 'click', () => page.settings.toggleProfileMenu()));
    page.documents.onRoute(({ route, section }) => {
      feature('feedbackDialog').close();
      feature('settings').showRoute(route, section);
      void page.settings.loadAccountIdentity();
      if (route === 'help') void offerHelp(page);
    });
  },
};

/**
 * Fills the help page: with the form for feedback that waits for it, or with the support site. Without either, the page
 * itself is the help.
 */
async function offerHelp({ settings }: PageParts): Promise<void> {
  const host = window.orvanBrowser;
  const waiting = await host?.consumePendingTaskFeedback?.().catch(() => null);
  const info = await host?.getAppInfo?.().catch(() => null);
  if (!waiting && !info?.accountUrl) return;
  const description = waiting?.description ?? '';
  const taskFeedback = description !== '' || !info?.accountUrl;
  // Nobody tells here whether it is about a private task.
  await settings.openHelpAndSupport({ taskFeedback, description, isPrivate: description !== '' });
}
