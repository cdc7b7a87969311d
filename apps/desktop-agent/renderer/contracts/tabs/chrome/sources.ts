import type { PageListEntry } from '#shared/tabs/pages.ts';
import type { PendingTaskInteraction } from './tab-strip.ts';

/** A place that the address box may suggest. */
export interface KnownSite {
  readonly title: string;
  readonly url: string;
  readonly domain?: string;
  readonly folder?: string;
  readonly faviconUrl?: string;
}

/** A saved app, or one account of it, as tabs are matched with it. */
export interface SavedAppItem {
  readonly id: string;
  /** Only of an account's row: the app that it belongs to. */
  readonly savedAppId?: string;
  readonly currentAccountId?: string;
  readonly spaceId?: string | null;
  readonly title: string;
  readonly iconUrl?: string;
  readonly fallbackIconUrl?: string;
}

/** What strip, tab list and address box learn from other areas. Each is as good as empty until it is provided. */
export interface ChromeSources {
  getSavedApps(): readonly SavedAppItem[];
  savedAppForPage(page: PageListEntry): SavedAppItem | null | undefined;
  savedAppIconUrl(site: { readonly domain: string }): string;
  /** The General Space has the id null. */
  getSpaces(): readonly { readonly id: string | null; readonly name: string }[];
  activateSpace(spaceId: string | null): unknown;
  getSavedAppsState(): readonly KnownSite[];
  getImportedBookmarksState(): readonly KnownSite[];
  getImportedRecentSitesState(): readonly KnownSite[];
  /** What tells services apart: the same for all addresses of one. */
  getBrowserDestinationIdentity(url: string): string;
  /** What the task on screen waits for, beyond questions and approvals. */
  getCurrentTaskSetup(): PendingTaskInteraction | undefined;
  /** Whether a task, or the conversation beside the page of this view, waits for the person. */
  needsAnswer(taskId: string, viewId: string): boolean;
}

export interface AddressNavigation {
  readonly taskContext: boolean;
}

export interface ProvidedChromeSources extends ChromeSources {
  provide(sources: Partial<ChromeSources>): void;
  /** Several areas want to know that a page entered in the address box has opened. */
  onAddressNavigationCommitted(listener: (navigation: AddressNavigation) => unknown): void;
  addressNavigationCommitted(navigation: AddressNavigation): Promise<unknown>;
}
