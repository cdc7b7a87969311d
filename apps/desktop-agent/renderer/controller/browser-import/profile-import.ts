// Carries out an import: the runtime reads the browser, its tabs are opened here, and the host asks for passwords.

import type { OpenTab } from '#shared/browser-import/contract.ts';
import { isIntegerWithin } from '#shared/checks.ts';
import type { PasswordImportAnswer } from '#shared/passwords/contract.ts';
import { skippedEntries } from '#shared/passwords/skipped-entries.ts';
import { type PageListEntry, spaceOfPage } from '#shared/tabs/pages.ts';
import { pluralize } from '#shared/text/pluralize.ts';
import { hasUserInfo } from '#shared/web/web-url.ts';
import type {
  BrowserImportOperations,
  ImportOptions,
  ImportOutcome,
  PasswordOutcome,
} from '../../contracts/browser-import/operations.ts';
import type { PageParts } from '../page-parts.ts';

/** Where the source's tabs go. */
interface Destination {
  readonly spaceId: string | null;
  readonly pages: readonly PageListEntry[];
}

const PASSWORDS_FAILED: PasswordOutcome = {
  passwordImportIncomplete: true,
  passwordMessage: 'Password import could not be completed. Try again.',
};

export function createProfileImport(page: PageParts): BrowserImportOperations {
  async function runProfileImport(profileId: string, options: ImportOptions = {}): Promise<ImportOutcome> {
    const { browserId = 'chrome', includeOpenTabs = false, includePasswords = false } = options;
    const destination = includeOpenTabs ? await findDestination(page) : null;

    const response = await window.OrvanApi.request('/api/browser-import/run', {
      method: 'POST',
      body: { confirm: true, browserId, profileId, includeOpenTabs },
    });
    const answer = await response.json();
    if (!response.ok || !answer.ok) throw importFailure(answer);

    // It is done. Whatever fails from here on is told with the result.
    const { openTabs = [], openTabsUnreadable = false, ...result } = answer;
    const isShown = await page.importedDisplay.show(result);
    const tabs = destination && (await openTabsIn(page, destination, openTabs, openTabsUnreadable));
    const passwords = includePasswords ? await runPasswordImport(profileId, options) : {};
    return {
      ...result,
      ...tabs,
      imported: { ...result.imported, ...(tabs && { openTabs: tabs.openedCount }) },
      ...passwords,
      ...(!isShown && {
        presentationWarning:
          'Browser data was imported, but its display could not refresh. Reopen Bookmarks or Home to view it.',
      }),
    };
  }

  async function runPasswordImport(profileId: string, options: ImportOptions = {}): Promise<PasswordOutcome> {
    const { browserId = 'chrome', passwordImportMode: mode, context = 'preferences' } = options;
    const host = window.orvanBrowser;
    try {
      const reply =
        mode === 'direct'
          ? await host?.importChromePasswords?.(profileId, context, browserId)
          : mode === 'csv'
            ? await host?.importBrowserPasswordCsv?.()
            : undefined;
      // It may have switched protected storage on, which the hosted suggestions wait for.
      if (reply?.ok && !page.document.isInternal)
        page.homeSuggestions.refresh({ preserveVisible: true }).catch(() => {});
      return passwordOutcome(reply, mode === 'csv');
    } catch {
      return PASSWORDS_FAILED;
    }
  }

  return Object.freeze({
    runProfileImport,
    runPasswordImport,
    updateChromeProfileIdentity: (profile) => page.importedDisplay.updateChromeProfileIdentity(profile),
  } satisfies BrowserImportOperations);
}

function importFailure(answer: {
  readonly message?: string;
  readonly error?: string;
  readonly reason?: string;
}) {
  const message = answer.message || answer.error || 'Import could not be completed.';
  return Object.assign(new Error(message), { reason: answer.reason ?? '' });
}

/**
 * Finds out where the imported tabs go. The Preferences page stands in a tab of its own, which may be in
 * another Space than the one on screen.
 */
async function findDestination({ document, stores }: PageParts): Promise<Destination> {
  if (!document.isInternal) {
    return {
      spaceId: stores.workspace.snapshot().activeSpaceId,
      pages: stores.browser.snapshot().openBrowserPageState,
    };
  }
  const context = await window.orvanBrowser
    ?.internalAction?.({ type: 'browser-import-context' })
    .catch(() => null);
  if (!context?.ok || !Array.isArray(context.pages)) {
    throw new Error('The import destination is unavailable. Reopen Preferences and try again.');
  }
  return { spaceId: context.spaceId ?? null, pages: context.pages };
}

/** Opens each address once, behind what is on screen. A page loads when the person first looks at it. */
async function openTabsIn(
  page: PageParts,
  { spaceId, pages }: Destination,
  tabs: readonly OpenTab[],
  isUnreadable: boolean,
) {
  const ofSpace = pages.filter(
    (open) => !open.incognito && !open.taskOwnerId && spaceOfPage(open) === spaceId,
  );
  const alreadyOpen = new Set(ofSpace.map(({ url }) => URL.parse(url)?.href));
  const handled = new Set<string>();
  let [opened, kept, failed] = [0, 0, 0];
  for (const { url: address, title } of tabs) {
    const url = URL.parse(address);
    if (!url) failed += 1;
    if (!url || !/^https?:$/.test(url.protocol) || hasUserInfo(url) || handled.has(url.href)) continue;
    handled.add(url.href);
    if (alreadyOpen.has(url.href)) {
      kept += 1;
      continue;
    }
    const isOpened = await page.browser
      .openNewBrowserTab({
        url: url.href,
        title,
        taskContext: false,
        disposition: 'background-tab',
        spaceId,
        deferLoad: true,
      })
      .catch(() => false);
    if (isOpened) opened += 1;
    else failed += 1;
  }
  return {
    openedCount: opened,
    openTabsIncomplete: isUnreadable || failed > 0,
    openTabsMessage: openTabsMessage({ isUnreadable, opened, kept, failed }),
  };
}

function openTabsMessage(tabs: {
  isUnreadable: boolean;
  opened: number;
  kept: number;
  failed: number;
}): string {
  const { isUnreadable, opened, kept, failed } = tabs;
  const keptToo = kept > 0 ? ` Kept ${pluralize(kept, 'already open tab')}.` : '';
  if (isUnreadable) {
    return `Open tabs could not be read. Quit the source browser and try again; encrypted or unsupported session formats cannot be imported.${keptToo}`;
  }
  const count = pluralize(opened, 'tab');
  if (failed > 0) return `Opened ${count}; ${failed} could not be opened. Retry from Preferences.${keptToo}`;
  if (opened > 0) return `Opened ${count} from the latest saved session.${keptToo}`;
  if (kept > 0) return `No new web tabs to open.${keptToo}`;
  return 'No importable web tabs were found in the saved session.';
}

function passwordOutcome(reply: PasswordImportAnswer | undefined, isCsv: boolean): PasswordOutcome {
  if (!reply?.ok) {
    const isCanceled = reply?.canceled === true;
    return {
      passwordImportCanceled: isCanceled,
      passwordImportIncomplete: isCsv || !isCanceled,
      passwordImportCode: reply?.code,
      passwordMessage: isCanceled
        ? 'Password import canceled; no passwords imported.'
        : reply?.error || 'Password import is unavailable.',
    };
  }
  const count = (value: unknown) => (isIntegerWithin(value, 0, Number.MAX_SAFE_INTEGER) ? value : null);
  const [imported, skipped, conflicts] = [
    count(reply.imported),
    count(reply.skipped) ?? 0,
    count(reply.conflicts) ?? 0,
  ];
  const sentences = [
    imported === null ? 'Password import finished.' : `Imported ${pluralize(imported, 'password')}.`,
    conflicts > 0 && `Kept ${pluralize(conflicts, 'existing account')}.`,
    skippedEntries(skipped, reply.skippedSites),
    isCsv && 'Delete the exported CSV because it contains unencrypted passwords.',
  ];
  return {
    passwordImportedCount: imported,
    passwordSkippedCount: skipped,
    passwordConflictCount: conflicts,
    passwordImportCanceled: false,
    passwordImportIncomplete: false,
    passwordMessage: sentences.filter(Boolean).join(' '),
  };
}
