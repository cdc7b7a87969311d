import type { ContextualGuidance } from '../../contracts/onboarding/guidance.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { readGuidanceContext } from './guidance-context.ts';
import { createRememberedPreferences } from './remembered-preferences.ts';

const ASK_SEEN = 'askIntroductionSeen';

export function createContextualGuidance(page: PageParts): ContextualGuidance {
  const { browser, workspace, task } = page.stores;
  const preferences = createRememberedPreferences(page);
  const guidance = feature('contextualGuidance').init({
    storage: preferences.persistentPreferenceStorage('contextualGuidanceState'),
    getContext: () => readGuidanceContext(page, preferences),
    subscribe(listener) {
      const stops = [browser, workspace, task].map((store) => store.subscribe(listener));
      return () => {
        for (const stop of stops) stop();
      };
    },
    openSpaces() {
      page.shellChrome.revealProgressiveFeature('spaces');
      feature('sidebar').spacesPopover.open();
    },
    openAgent: (agentId) =>
      void page.browser.openNewBrowserTab({ url: `orvanta://agents/${agentId}`, taskContext: false }),
  });
  page.lifetime.add(guidance.dispose);
  return guidance;
}

export function createVoiceEducation(page: PageParts) {
  return feature('voiceDiscovery').createVoiceEducationController({
    async openAssistant() {
      const answer = await window.orvanBrowser?.openVoiceAssistant?.().catch(() => null);
      if (answer?.ok) return;
      const anchor = page.stores.view.startInput?.closest('form') ?? null;
      page.voiceMode.openVoiceMode({ newSession: true, anchor });
    },
  });
}

/** Holds the introductions back until their moment comes. */
export function startTips(page: PageParts): void {
  const ask = feature('browserAskControl');
  const { getUiPreference, setUiPreference } = window.OrvanPreferenceStorage;
  const showIntroduction = () => ask.setPresentation({ introduction: getUiPreference(ASK_SEEN) !== 'true' });

  ask.setGuidanceAllowed(false);
  ask.setIntroductionHandler(() => {
    ask.setPresentation({ introduction: false });
    setUiPreference(ASK_SEEN, 'true');
  });
  showIntroduction();
  const stop = window.orvanBrowser?.onUiPreferenceChanged?.(({ key }) => {
    if (key === ASK_SEEN) showIntroduction();
  });
  if (stop) page.lifetime.add(stop);

  feature('voiceDiscovery').setGuidanceAllowed(false);
  page.voiceEducation.initialize();
  const tabs = feature('tabEducation').createTabEducationController({
    openTab: () => page.browser.openNewBrowserTab({ taskContext: false }),
  });
  page.chromeSources.onAddressNavigationCommitted(tabs.markAddressUsed);
}
