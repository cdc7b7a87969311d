// Shows what was imported: the person's name, bookmarks, apps and suggestions, here and in the other windows.
import type { BrowserImportSummary } from '#shared/browser-import/contract.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { SavedApp } from '#shared/home/contract.ts';
import type { BrowserImportOperations } from '../../contracts/browser-import/operations.ts';
import { requestPolicy } from '../../page/utilities/request-policy.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

export interface ImportedDisplay {
  /** False when any of it could not be shown. */
  show(imported: {
    readonly summary?: BrowserImportSummary | null | undefined;
    readonly savedApps?: readonly SavedApp[] | undefined;
    readonly appsPending?: boolean | undefined;
  }): Promise<boolean>;
  /** Reads what earlier imports brought, at the start and after an import elsewhere. */
  refreshStatus(): Promise<void>;
  readonly updateChromeProfileIdentity: BrowserImportOperations['updateChromeProfileIdentity'];
}

/** The channel between import and display, which are often in different documents. */
const CHANNEL = 'orvanta-browser-import';
const APPS_RETRY_MS = 5000;

export function createImportedDisplay(page: PageParts): ImportedDisplay {
  const { isInternal } = page.document;
  const { surfaceState } = window.OrvanRenderer;
  const channel = new BroadcastChannel(CHANNEL);
  const status = createEpoch();
  let appsTimer: number | undefined;
  let isLoadingApps = false;
  let hasRequestedPolicy = false;
  let hasEnded = false;

  function updateChromeProfileIdentity(profile: { readonly displayName?: string } | null | undefined): void {
    const name = profile?.displayName?.trim() ?? '';
    const [firstName = ''] = name.split(/\s/);
    const greeting = surfaceState('chromeProfile');
    greeting.patch('home-profile-name', { children: firstName });
    greeting.patch('home-greeting', { hidden: firstName === '' });
    for (const id of ['workspace-profile-name', 'control-center-profile-name'] as const)
      surfaceState('control-center').patch(id, { children: name || 'Your profile' });
  }

  /** Loads the library of apps, which fills by itself once the sites can be ranked. */
  async function loadImportedApps(): Promise<void> {
    clearTimeout(appsTimer);
    if (isLoadingApps) return;
    isLoadingApps = true;
    const answer = await window.OrvanApi.json('/api/saved-apps').catch(() => null);
    isLoadingApps = false;
    if (hasEnded) return;
    if (answer) feature('savedApps').renderSavedApps(answer.apps ?? []);
    if (answer?.importPending && !hasRequestedPolicy) {
      hasRequestedPolicy = true;
      await requestPolicy();
      return loadImportedApps();
    }
    if (!answer || answer.importPending) appsTimer = window.setTimeout(loadImportedApps, APPS_RETRY_MS);
  }

  async function refreshStatus(): Promise<void> {
    const isLatest = status.begin();
    const { refreshBookmarks } = feature('bookmarks');
    const found = await window.OrvanApi.json('/api/browser-import/status').catch(() => null);
    if (!isLatest()) return;
    if (found) surfaceState('control-center').patch('profile-chrome-import', { hidden: !found.available });
    if (!found?.available) return void (await refreshBookmarks().catch(() => {}));
    updateChromeProfileIdentity(found.activeProfile);
    await refreshBookmarks(found.summary?.topDomains ?? []).catch(() => {});
    const mayLackApps = found.summary?.rankingPending || found.summary?.rankingRecoveredAt;
    if (mayLackApps && isLatest()) void loadImportedApps();
  }

  page.lifetime.add(() => {
    hasEnded = true;
    clearTimeout(appsTimer);
    channel.close();
  });
  if (!isInternal) {
    channel.onmessage = () => {
      void refreshStatus();
      void loadImportedApps();
      void page.homeSuggestions.refresh({ preserveVisible: true });
    };
  }

  return Object.freeze({
    async show({ summary, savedApps, appsPending }) {
      channel.postMessage(null);
      const shown = await Promise.allSettled([
        (async () => updateChromeProfileIdentity(summary?.profile))(),
        feature('bookmarks').refreshBookmarks(summary?.topDomains ?? []),
        (async () => savedApps && feature('savedApps').renderSavedApps(savedApps))(),
        isInternal ? undefined : page.homeSuggestions.refresh({ preserveVisible: true }),
      ]);
      if (appsPending && !isInternal) void loadImportedApps();
      return shown.every(({ status }) => status === 'fulfilled');
    },
    refreshStatus,
    updateChromeProfileIdentity,
  } satisfies ImportedDisplay);
}

/** Shows what was imported, once the person can work: nothing on the first screen waits for it. */
export async function startImportedDisplay(page: PageParts): Promise<void> {
  await window.OrvanShellPresentation.ready;
  await page.importedDisplay.refreshStatus();
}
