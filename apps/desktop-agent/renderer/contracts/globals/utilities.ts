import type { ApiRequest } from './api.ts';

export interface FormatUtilsGlobal {
  formatMs(ms: number): string;
  /** The local date as "YYYY-MM-DD", today without an argument. */
  localDateKey(date?: Date): string;
  formatTodoDueDate(dueDate: string): string;
  relativeTime(timestamp: string | number | Date): string;
  formatClockTime(value: string | number | Date): string;
}

export interface IdUtilsGlobal {
  createTaskHistoryId(): string;
}

export type SiteUrlKey =
  | 'atlassianHome'
  | 'atlassianAdmin'
  | 'atlassianApiTokens'
  | 'calendarHome'
  | 'docsHome'
  | 'driveHome'
  | 'gmailHome'
  | 'gmailInbox'
  | 'googleCloudConsole'
  | 'googleWorkspaceAdmin'
  | 'slackHome'
  | 'spotifyHome'
  | 'stripeHome'
  | 'stripeBalance'
  | 'youtubeMusicHome';

/** Addresses that may expire between two reads. */
export type SiteUrlTable = { readonly [Key in SiteUrlKey]?: string };

export interface SiteUrlConfigGlobal {
  apply<Target extends SiteUrlTable>(target: Target, payload: unknown): Target;
  load<Target extends SiteUrlTable>(target: Target, request?: ApiRequest): Promise<Target>;
  /** Fails with the code "PRODUCT_POLICY_UNAVAILABLE" while a key has no address. */
  resolve(target: SiteUrlTable, keyOrUrl: string): string;
}

export interface UrlUtilsGlobal {
  browserDisplayDomain(url: unknown): string;
  normalizedHttpUrl(value: unknown): string;
  normalizedHttpsPageUrl(value: unknown): string;
  directBrowserUrl(value: unknown): string;
  normalizeBrowserUrl(value: unknown): string;
}

export interface TimeUtilsGlobal {
  timeToMinutes(hourText: string, minuteText?: string, meridiem?: string): number;
  formatMeetingDuration(raw: unknown): string;
  formatDuration(durationMs: number): string;
}

export interface Meeting {
  readonly joinUrl?: string | null;
  readonly startMinutes?: number | null;
  readonly endMinutes?: number | null;
}

export interface CalendarUtilsGlobal {
  isAllowedMeetingHost(hostname: unknown): boolean;
  isSupportedMeetingUrl(value: unknown): boolean;
  meetingJoinUrl(meeting: Meeting): string;
  meetingStartMinutes(meeting: Meeting): number | null;
  meetingEndMinutes(meeting: Meeting): number | null;
  isMeetingJoinWindow(meeting: Meeting, isToday: boolean, now?: Date): boolean;
  upcomingCalendarMeetings<Item extends Meeting>(
    meetings: readonly Item[],
    isToday: boolean,
    now: Date,
    promotionWindowMinutes: number,
  ): Item[];
}

export interface ComposerSuggestion {
  readonly label: string;
  readonly searchText: string;
}

export interface TextUtilsGlobal {
  sleep(ms: number): Promise<void>;
  prefersReducedMotion(): boolean;
  normalizedCommandKey(command: unknown): string;
  uniqueCommands<Item extends { readonly command?: string }>(items: readonly Item[]): Item[];
  parseMaybeJson(value: unknown): Record<string, unknown> | null;
  formattedComposerAutocompleteLabel(value: unknown): string;
  composerAutocompleteScore(item: ComposerSuggestion, query: string): number;
  highlightComposerAutocompleteText(
    value: string,
    query: string,
  ): { readonly before: string; readonly match: string; readonly after: string };
  formatHistoryTime(value: string | number | Date): string;
}
