// Brings bookmarks, the most visited sites and open tabs of other browsers in, one of their profiles at a time.
import {
  browserRoots,
  findImportBrowser,
  type HostSystem,
  type ImportBrowser,
  importBrowsers,
  thisSystem,
} from '#common/browser-import/browsers.ts';
import {
  detectChromiumProfiles,
  normalizeProfileEmail,
  readChromiumBookmarks,
  readChromiumHistory,
  type SourceProfile,
} from '#common/browser-import/chromium.ts';
import { normalizeOpenTabs, readChromiumOpenTabs } from '#common/browser-import/open-tabs.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import {
  CHROME_IMPORT_LIMITS,
  type ImportableProfile,
  type ImportedBookmark,
  type ImportedHistoryRecord,
  type ImportLimits,
  type ImportRefusal,
  normalizeChromeHistoryLimit,
  type OpenTab,
} from '#shared/browser-import/contract.ts';
import { textOf } from '#shared/checks.ts';
import type { PermissionRequest } from '#shared/turns/execution.ts';
import type { ProductPolicy } from '../hosted/policy/product-policy.ts';
import type { Permissions } from '../turns/permissions/permissions.ts';
import type { BrowserImport } from './contract.ts';
import { type ImportEntry, openImportEntries } from './import-entries.ts';
import { buildImportEntry, mergeImports, needsRankingRecovery, recoverRanking } from './ranking.ts';
import type { SafariSource } from './safari-source.ts';

/**
 * The reader is picked by `path`, not by engine: a profile that has one goes to `readChromium`,
 * one without goes to `readSafari`.
 */
type DetectedProfile = Omit<SourceProfile, 'path'> & {
  /** Where the browser keeps the profile. Absent for Safari, which the host reads. */
  readonly path?: string;
  /**
   * Any value but null or undefined ends an import before a bookmark is read, and the status
   * passes it on so that the folder can be asked for.
   */
  readonly accessRequired?: 'safari_folder' | null;
};

/**
 * Both readers answer in this shape, so the import goes on in the same way whichever browser it
 * came from. It must not get a member called `ok`, because that is how a refusal is told apart
 * from data.
 */
interface BrowserData {
  readonly bookmarks: readonly ImportedBookmark[];
  readonly history: readonly ImportedHistoryRecord[];
  /**
   * Keeps a failed read apart from a history that is merely empty, since `history` is an empty
   * list in both cases.
   */
  readonly historyUnreadable: boolean;
  readonly openTabs: readonly OpenTab[];
  readonly openTabsUnreadable: boolean;
}

interface ReadOptions {
  readonly limit: number;
  readonly includeOpenTabs: boolean;
}

/**
 * What the person is asked to allow for an import. Named after the first browser, so that leave given then
 * still holds for all of them.
 */
const IMPORT_PERMISSION: PermissionRequest = Object.freeze({
  action: 'chrome_profile_import',
  risk: 'read_only',
  domain: 'local',
  scope: 'unscoped',
  label: 'Import browser bookmarks, browsing history, and optional open tabs',
});
const UNAVAILABLE = 'Importing from other browsers is unavailable in the Mac App Store edition.';

export function createBrowserImport(parts: {
  readonly rootDir: string;
  readonly permissions: Pick<Permissions, 'hasPermissionGrant' | 'grantPermission'>;
  readonly productPolicy: Pick<ProductPolicy, 'getDesktopProductPolicy'>;
  readonly safari: SafariSource;
  /** An edition that may not read other applications' files. */
  readonly isMacAppStore: boolean;
  readonly system?: HostSystem;
}): BrowserImport {
  const { permissions, safari, isMacAppStore, system = thisSystem() } = parts;
  const entries = openImportEntries(parts.rootDir);
  // Looked up at each call rather than once, so a policy that arrives or changes later counts
  // without creating the service again. Null stands both for no policy and for one without this
  // section.
  const policy = () => parts.productPolicy.getDesktopProductPolicy()?.chromeImport ?? null;

  const limits = (): ImportLimits => ({
    ...CHROME_IMPORT_LIMITS,
    pinnedApps: policy()?.onboarding?.pinnedApps ?? null,
  });

  /** The imports, once those are ranked that had to wait for a policy. */
  async function readImportEntries(): Promise<ImportEntry[]> {
    // The plain read comes first, so the file is rewritten only when a ranking exists and some
    // entry waits for it. `replaceEach` then works on a fresh read, and `undefined` leaves an
    // entry as it was found.
    const stored = await entries.read();
    const ranking = policy()?.ranking;
    if (!ranking || !stored.some(needsRankingRecovery)) return stored;
    return entries.replaceEach((entry) =>
      needsRankingRecovery(entry) ? recoverRanking(entry, ranking) : undefined,
    );
  }

  async function detectProfiles(browser: ImportBrowser): Promise<DetectedProfile[]> {
    if (browser.engine === 'safari') return [await safari.profile()];
    return detectChromiumProfiles(browserRoots(browser, system));
  }

  // Each browser catches its own failure and then counts as having no profiles. Without that, one
  // unreadable browser would reject the `Promise.all` and leave the status without the others.
  const detectBrowsers = () =>
    Promise.all(
      importBrowsers(system).map(async (browser) => ({
        browser,
        profiles: await detectProfiles(browser).catch(() => []),
      })),
    );

  async function getBrowserImportStatus() {
    const offer = { permission: IMPORT_PERMISSION, limits: limits() };
    // Returns before stored imports or other browsers' folders are looked at.
    if (isMacAppStore) {
      return { ...offer, available: false, message: UNAVAILABLE, summary: null, browsers: [] };
    }
    const [stored, detected] = await Promise.all([readImportEntries(), detectBrowsers()]);
    const summary = mergeImports(stored, policy());

    // The id is undefined while nothing was imported. No browser matches then, and the list is
    // empty.
    const profilesOf = (id?: string) => detected.find(({ browser }) => browser.id === id)?.profiles ?? [];
    // The imported profile as its browser has it now. It is undefined when the browser or the
    // profile is gone, and the summary is then shown with the names it was stored with.
    const current = profilesOf(summary?.source).find(({ id }) => id === summary?.profile.id);
    // Falls back to the first Chrome profile found, for instance before the first import. Without
    // a Chrome profile either, `activeProfile` is null.
    const greeted = current ?? profilesOf('chrome')[0];
    // Profile ids repeat between browsers ('Default' is one that several use), so an entry is
    // found by browser and id together.
    const entryOf = (browserId: string, profileId: string) =>
      stored.find(({ source, profile }) => source === browserId && profile.id === profileId);
    const project = (browserId: string, profile: DetectedProfile) =>
      publicProfile(profile, entryOf(browserId, profile.id));

    return {
      ...offer,
      available: true,
      summary: summary && current ? { ...summary, profile: upToDate(summary.profile, current) } : summary,
      activeProfile: greeted ? project(current && summary ? summary.source : 'chrome', greeted) : null,
      browsers: detected.map(({ browser: { id, name, engine }, profiles }) => ({
        id,
        name,
        accessMethod: engine === 'safari' ? ('safari_folder' as const) : null,
        profiles: profiles.map((profile) => project(id, profile)),
      })),
    };
  }

  // The checks run in order: edition, browser, permission, profile, Safari folder. Each one
  // returns a refusal, and bookmarks and history are read only after the last.
  const importBrowserProfile: BrowserImport['importBrowserProfile'] = async (request) => {
    if (isMacAppStore) return refusal('unavailable_in_mac_app_store', UNAVAILABLE);
    const browser = findImportBrowser(request.browserId, system);
    if (!browser) {
      return refusal('browser_unsupported', 'Importing from this browser is not supported on this computer.');
    }
    const { id, name } = browser;
    if (!(await permissions.hasPermissionGrant(IMPORT_PERMISSION))) {
      // Without leave and without `confirm`, the answer carries the permission so that the caller
      // can ask for it. A second call with `confirm` stores the grant and carries on with the
      // import at once. Later calls find the grant and need no `confirm`.
      if (!request.confirm) {
        const message = `${BRAND_NAME} needs permission before reading local bookmarks and browsing history.`;
        return { ...refusal('permission_required', message), permission: IMPORT_PERMISSION };
      }
      await permissions.grantPermission(IMPORT_PERMISSION);
    }

    // Never another one than the person chose, not even when it is gone.
    const wanted = request.profileId ?? 'Default';
    // Profiles are detected again instead of relying on an earlier status, because one may have
    // vanished since it was shown.
    const profile = (await detectProfiles(browser)).find((detected) => detected.id === wanted);
    if (!profile) {
      const message = `That ${name} profile is no longer available. Choose a profile and try again.`;
      return refusal('profile_not_found', message);
    }
    if (profile.accessRequired) {
      const message = 'Choose the Safari folder to allow access to its bookmarks and history.';
      return refusal('safari_folder_required', message);
    }
    const includeOpenTabs = request.includeOpenTabs === true;
    // The normalized limit does double duty: it bounds what is asked of either reader, and
    // `readSafari` holds the answer against it.
    const options = { limit: normalizeChromeHistoryLimit(request.limit), includeOpenTabs };
    const data = profile.path
      ? await readChromium(name, profile.path, options)
      : await readSafari(safari, options);
    // Only a refusal has an `ok` member here, so this also narrows the type to `BrowserData` for
    // the lines below.
    if ('ok' in data) return data;

    const { bookmarks, history } = data;
    // Without a ranking in the policy the entry is still stored, with its history set aside for
    // `readImportEntries` to rank later.
    const entry = buildImportEntry({ source: id, profile, bookmarks, history }, policy()?.ranking);
    // `add` answers with all stored entries, the new one among them, so the summary covers earlier
    // imports too and can't be null below.
    const summary = mergeImports(await entries.add(entry), policy());
    // `imported` counts what this run read, before it is joined with bookmarks kept from an
    // earlier import of the same profile. If 40 were read now and 60 others were kept, it says 40
    // while the summary has all 100.
    return {
      ok: true,
      browser: { id, name },
      imported: { bookmarks: bookmarks.length, history: history.length },
      ...(includeOpenTabs && { openTabs: data.openTabs, openTabsUnreadable: data.openTabsUnreadable }),
      summary: summary!,
      limits: limits(),
      ...(data.historyUnreadable && {
        warning: `${name} history could not be read, so Apps were chosen from bookmarks.`,
      }),
      message: `Imported ${bookmarks.length} bookmarks and ${history.length} frequently visited history entries from ${name}.`,
    };
  };

  return Object.freeze({
    getBrowserImportStatus,
    importBrowserProfile,
    // Goes through `readImportEntries`, so this call too may rank waiting imports and write them
    // back.
    readBrowserImportSummary: async () => mergeImports(await readImportEntries(), policy()),
  } satisfies BrowserImport);
}

/**
 * Reads a profile of a browser of Chrome's family. Without its bookmarks an import is none; history and tabs
 * may be missing.
 */
async function readChromium(
  browserName: string,
  folder: string,
  { limit, includeOpenTabs }: ReadOptions,
): Promise<BrowserData | ImportRefusal> {
  // Each read turns its own failure into null, so one that fails doesn't discard the other two.
  // Tabs that weren't asked for give an empty list instead, which doesn't count as unreadable.
  const [bookmarks, history, openTabs] = await Promise.all([
    readChromiumBookmarks(folder).catch(() => null),
    readChromiumHistory(folder, limit).catch(() => null),
    includeOpenTabs ? readChromiumOpenTabs(folder).catch(() => null) : [],
  ]);
  // Only null is refused. A browser without any bookmarks gives an empty list, which is truthy and
  // passes.
  if (!bookmarks) {
    const message = `${browserName} bookmarks could not be read. Quit ${browserName} and try again.`;
    return refusal('bookmarks_unreadable', message);
  }
  return {
    bookmarks,
    history: history ?? [],
    historyUnreadable: !history,
    openTabs: openTabs ?? [],
    openTabsUnreadable: !openTabs,
  };
}

/**
 * The lists come from the host, so their shape and size are checked at run time before they are
 * used.
 */
async function readSafari(safari: SafariSource, options: ReadOptions): Promise<BrowserData | ImportRefusal> {
  const answer = await safari.read(options);
  if (!answer.ok) return answer;
  const { bookmarks, history } = answer;
  // An answer that is too long is refused as a whole, not cut: with a limit of 100, a history of
  // 101 records ends the import.
  const isWithinLimits =
    Array.isArray(bookmarks) &&
    Array.isArray(history) &&
    bookmarks.length <= CHROME_IMPORT_LIMITS.bookmarks &&
    history.length <= options.limit;
  if (!isWithinLimits) {
    const message = 'Safari import returned invalid data. Choose the Safari folder and try again.';
    return refusal('native_unavailable', message);
  }
  // Missing or unreadable tabs don't end the import. They are only flagged, and the caller passes
  // the flag on only if tabs were asked for.
  const hasTabs = Array.isArray(answer.openTabs) && answer.openTabsUnreadable !== true;
  return {
    bookmarks,
    history,
    historyUnreadable: answer.historyUnreadable === true,
    openTabs: hasTabs ? normalizeOpenTabs(answer.openTabs) : [],
    openTabsUnreadable: !hasTabs,
  };
}

const refusal = (reason: string, message: string): ImportRefusal => ({ ok: false, reason, message });

/** What the source browser calls the profile now. */
function upToDate<Profile extends object>(imported: Profile, { name, displayName, email }: DetectedProfile) {
  // Replaces just the three fields that a person can change in the browser; the id and the rest
  // stay as imported. This affects the status answer, not the stored entry.
  return { ...imported, name, displayName, email: normalizeProfileEmail(email) };
}

/**
 * Joins what was detected with what is stored. A profile that was never imported gets null, 0 and
 * false for the import fields. The folder path is left out of the answer.
 */
function publicProfile(profile: DetectedProfile, imported: ImportEntry | undefined): ImportableProfile {
  return {
    id: profile.id,
    name: profile.name,
    displayName: textOf(profile.displayName),
    email: normalizeProfileEmail(profile.email),
    hasBookmarks: profile.hasBookmarks === true,
    hasHistory: profile.hasHistory === true,
    accessRequired: profile.accessRequired ?? null,
    importedAt: imported?.importedAt ?? null,
    importedBookmarks: imported?.counts.bookmarks ?? 0,
    needsReimport: imported?.needsReimport ?? false,
  };
}
