import type { AreaContract } from '../contracts/area-contract.ts';
import type { ChromePatternSummary } from '../policy/suggestions/chrome-pattern-summary.ts';
import type { ChromeSuggestion } from '../policy/suggestions/chrome-suggestion-policy.ts';
import type { ImportedBookmark } from './records.ts';

export * from './records.ts';

export interface DomainScore {
  readonly domain: string;
  readonly title: string;
  readonly url: string;
  readonly score: number;
  readonly bookmarks: number;
  readonly history: number;
}

/** All imports of a profile, merged. */
export interface BrowserImportSummary {
  readonly importedAt: string;
  readonly counts: { readonly bookmarks: number; readonly history: number; readonly domains: number };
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

export interface BrowserImportContract extends AreaContract {}
