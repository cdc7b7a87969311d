// The first run in the main window: its services, and what becomes of the window around it.
import type { OnboardingImport } from '../../contracts/browser-import/onboarding-import.ts';
import type { OnboardingController, Starter } from '../../contracts/onboarding/first-run.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

const STARTERS: readonly Starter[] = [
  {
    label: 'Understand',
    title: 'Summarize this page',
    command: 'Summarize the page I’m viewing and call out the most important next step.',
    default: true,
  },
  {
    label: 'Take action',
    title: 'Draft a follow-up',
    command: 'Draft a follow-up from this page and wait for my approval before anything is sent.',
  },
];

export function createOnboarding(page: PageParts): OnboardingController {
  const imports = feature('chromeImportOnboarding').init({
    apiRequest: window.OrvanApi.request,
    chromeImport: page.browserImport,
  });
  configureWelcome(page, imports);
  return window.OrvanOnboarding.createOnboardingController({
    welcomeRoot: document.getElementById('onboarding-welcome'),
    welcomeContinueButton: document.getElementById('onboarding-welcome-continue'),
    starters: STARTERS,
    requiresImport: true,
    finishAfterImport: true,
    storage: window.OrvanPreferenceStorage.persistentPreferenceStorage('onboardingState'),
    loadImport: imports.loadOnboardingChromeImport,
    startImport: imports.importChromeProfileForOnboarding,
    onOpen: () => showAsCard(true),
    onClose(state) {
      showAsCard(false);
      if (state !== 'completed' && page.assistant.isDefaultHomeSurface())
        void page.navigation.enterInternalHomeBrowser();
    },
    async onWelcomeComplete() {
      void page.homeSuggestions.refresh({ preserveVisible: true });
      // Somebody who clicked a link in another program is already on its page.
      return !page.assistant.isDefaultHomeSurface() || page.navigation.enterInternalHomeBrowser();
    },
    async startTask(command) {
      page.overlays.closeProfileMenu();
      if (await page.turns.resetSession()) await page.turns.startNewTask(command);
    },
  });
}

/** Makes the window as small as the welcome, while that is all it shows. */
function showAsCard(isCard: boolean): void {
  window.orvanBrowser?.setOnboardingWindow?.(isCard).catch(() => {});
}

function configureWelcome(page: PageParts, imports: OnboardingImport): void {
  const account = feature('accountIdentity');
  const { json } = window.OrvanApi;
  feature('onboardingWelcome').configure({
    loadImport: imports.loadOnboardingChromeImport,
    startImport: imports.importChromeProfileForOnboarding,
    retryPasswords: imports.retryOnboardingPasswords,
    loadAccount: account.load,
    async requestVerification(email) {
      const sent = await account.requestVerification(email);
      void page.homeSuggestions.refresh({ preserveVisible: true });
      return sent;
    },
    claimReferral: async (code) =>
      (await json('/api/referrals/redeem', { method: 'POST', body: { code } })).referral,
    loadDiscoverySource: async () => (await json('/api/onboarding/discovery-source')).source,
    saveDiscoverySource: (source) =>
      json('/api/onboarding/discovery-source', { method: 'POST', body: { source } }),
  });
}

/** Welcomes a new person. The welcome is there with the first frame, and has the keyboard as soon as it can be used. */
export async function startFirstRun(page: PageParts): Promise<void> {
  const { onboarding, lifetime } = page;
  const isNew = onboarding.initialize();
  if (!isNew) return showAsCard(false);

  // It may be over in another window.
  const stop = window.orvanBrowser?.onUiPreferenceChanged?.(({ key, value }) => {
    if (key === 'onboardingState' && value) onboarding.close();
  });
  if (stop) lifetime.add(stop);
  const { workspace } = page.stores;
  lifetime.add(
    workspace.subscribe(() => {
      // The Preferences were opened by key.
      if (workspace.snapshot().selectedTabDocumentKind === 'internal') onboarding.close();
    }),
  );
  await window.OrvanShellPresentation.ready;
  document.getElementById('onboarding-welcome')?.dispatchEvent(new Event('onboarding-welcome:modechange'));
}
