import type { AreaContract, Ok } from '../contracts/area-contract.ts';
import type { SavedApp } from '../home/saved-apps.ts';
import type { ChromePatternSummary } from '../policy/suggestions/chrome-pattern-summary.ts';
import type { ChromeSuggestion } from '../policy/suggestions/chrome-suggestion-policy.ts';
import type { PermissionRequest } from '../turns/execution.ts';
import type { CHROME_IMPORT_LIMITS, ImportedBookmark, ImportedHistoryRecord } from './records.ts';

export * from './records.ts';

/** Browsers from which people can take their data along. */
export type ImportBrowserId = 'chrome' | 'comet' | 'dia' | 'edge' | 'safari';

export interface DomainScore {
  readonly domain: string;
  readonly title: string;
  readonly url: string;
  readonly score: number;
  readonly bookmarks: number;
  readonly history: number;
}

/** A profile of another browser, as an import remembers it. */
export interface ImportedProfile {
  /** The name of its folder. */
  readonly id: string;
  readonly name: string;
  /** The first name of the account's holder; empty when nobody is signed in. */
  readonly displayName: string;
  readonly email: string;
  /** Name and address are known, and of one account. */
  readonly nameEmailMatched: boolean;
}

export interface ImportCounts {
  readonly bookmarks: number;
  readonly history: number;
  readonly domains: number;
}

/** One imported browser profile. */
export interface ImportSource {
  /** The browser's id. */
  readonly source: string;
  readonly profile: ImportedProfile;
  readonly importedAt: string;
  readonly counts: ImportCounts;
  /** An earlier version counted its bookmarks without keeping them. */
  readonly needsReimport: boolean;
  readonly rankingPending: boolean;
}

/** All imports of a profile, merged. What tells of one source tells of the newest. */
export interface BrowserImportSummary {
  readonly schemaVersion: number;
  readonly importedAt: string;
  readonly source: string;
  readonly profile: ImportedProfile;
  /** Newest first. */
  readonly sources: readonly ImportSource[];
  readonly needsReimport: boolean;
  readonly counts: ImportCounts;
  readonly bookmarks: readonly ImportedBookmark[];
  /** The highest first. */
  readonly topDomains: readonly DomainScore[];
  /** An import waits for the policy that ranks its domains. */
  readonly rankingPending: boolean;
  readonly rankingRecoveredAt?: string;
  readonly patternSummary: ChromePatternSummary;
  readonly suggestions: readonly (ChromeSuggestion & {
    readonly domain: string;
    readonly score: number;
    readonly contextUrl?: string | null;
  })[];
}

/** A profile that can be imported now, with what was imported of it before. */
export interface ImportableProfile {
  readonly id: string;
  readonly name: string;
  readonly displayName: string;
  readonly email: string;
  readonly hasBookmarks: boolean;
  readonly hasHistory: boolean;
  /** The person has to choose the Safari folder first. */
  readonly accessRequired: 'safari_folder' | null;
  readonly importedAt: string | null;
  readonly importedBookmarks: number;
  readonly needsReimport: boolean;
}

export interface ImportableBrowser {
  readonly id: string;
  readonly name: string;
  readonly accessMethod: 'safari_folder' | null;
  /** None when the browser is not installed. */
  readonly profiles: readonly ImportableProfile[];
}

/** How much an import takes over at the most. `pinnedApps` is null while no policy says how many. */
export type ImportLimits = Omit<typeof CHROME_IMPORT_LIMITS, 'pinnedApps'> & {
  readonly pinnedApps: number | null;
};

export interface BrowserImportStatus {
  /** False in the edition that must not read other applications' files. */
  readonly available: boolean;
  /** Why it is not available. */
  readonly message?: string;
  readonly permission: PermissionRequest;
  readonly limits: ImportLimits;
  readonly summary: BrowserImportSummary | null;
  /** The profile whose holder Home greets by name. */
  readonly activeProfile?: ImportableProfile | null;
  /** Every browser that can be imported on this system, installed or not. */
  readonly browsers: readonly ImportableBrowser[];
}

export interface OpenTab {
  readonly url: string;
  readonly title: string;
}

export interface ImportRequest {
  readonly browserId: string;
  /** `Default` when it is missing. */
  readonly profileId?: string | null;
  /** The person agrees that the browser's data is read. */
  readonly confirm?: boolean;
  readonly includeOpenTabs?: boolean;
  /** The most history entries to read. */
  readonly limit?: number;
}

export interface ImportedBrowserData {
  readonly ok: true;
  readonly browser: { readonly id: string; readonly name: string };
  readonly imported: { readonly bookmarks: number; readonly history: number };
  /** Only when they were asked for. */
  readonly openTabs?: readonly OpenTab[];
  readonly openTabsUnreadable?: boolean;
  readonly summary: BrowserImportSummary;
  readonly limits: ImportLimits;
  readonly warning?: string;
  readonly message: string;
}

export interface ImportRefusal {
  readonly ok: false;
  readonly reason: string;
  /** Fit to show. */
  readonly message: string;
  /** What has to be allowed, for the reason `permission_required`. */
  readonly permission?: PermissionRequest;
}

/** What the person's choice of the Safari folder led to. */
export type SafariFolderChoice =
  | { readonly ok: true }
  | {
      readonly ok: false;
      readonly canceled?: true;
      readonly reason?: string;
      readonly message?: string;
      readonly error?: string;
    };

/** What the host answers when the runtime asks about Safari. */
export type SafariReply<Answer> = (Answer & { readonly ok: true }) | ImportRefusal;

export interface SafariStatus {
  readonly hasBookmarks: boolean;
  readonly hasHistory: boolean;
}

export interface SafariData {
  readonly bookmarks: readonly ImportedBookmark[];
  readonly history: readonly ImportedHistoryRecord[];
  readonly historyUnreadable: boolean;
  /** Only when they were asked for. */
  readonly openTabs?: readonly OpenTab[];
  readonly openTabsUnreadable?: boolean;
}

export interface BrowserImportContract extends AreaContract {
  methods: { chooseSafariImportFolder(): SafariFolderChoice };
  routes: {
    'GET /api/browser-import/status': { result: Ok<BrowserImportStatus> };
    'POST /api/browser-import/run': {
      body: ImportRequest;
      result:
        | (ImportedBrowserData & {
            /** The apps library, when it was filled from this import. */
            readonly savedApps?: readonly SavedApp[];
            /** The library will be filled, once there is a policy to rank the sites by. */
            readonly appsPending?: true;
          })
        | ImportRefusal;
    };
  };
}
