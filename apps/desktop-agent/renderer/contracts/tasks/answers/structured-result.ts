import type { TaskResult } from '../task-turn.ts';

/** One line of a small table: its name and its value. */
export interface ResultMetric {
  readonly label: string;
  readonly value: string;
}

export interface SocialPost {
  readonly angle?: string;
  readonly text: string;
  readonly hashtags?: string;
  readonly copyText: string;
  readonly imageDataUrl?: string;
  readonly imageAltText?: string;
  readonly imageRationale?: string;
  readonly downloadFilename?: string;
}

export interface SocialSection {
  readonly id: string;
  readonly label: string;
  readonly description?: string;
  readonly posts: readonly SocialPost[];
}

export interface SocialResult {
  readonly kind: 'social';
  readonly sections: readonly SocialSection[];
  readonly sourceUrl?: string;
}

export interface SprintIssue {
  readonly key?: string;
  readonly title: string;
  readonly url?: string;
}

export interface SprintResult {
  readonly kind: 'sprint';
  readonly date: string;
  readonly completedCount: number;
  readonly completed: readonly SprintIssue[];
  readonly progressCount: number;
  readonly progress: readonly SprintIssue[];
  readonly blockers: string;
  readonly noBlockers: boolean;
}

export interface RevenueCustomer {
  readonly name: string;
  readonly plan?: string;
  readonly movement?: string;
  readonly date?: string;
}

export interface RevenueResult {
  readonly kind: 'chartmogul';
  readonly primary: readonly ResultMetric[];
  readonly monthMetrics: readonly ResultMetric[];
  readonly customerList?: string;
  readonly customers: readonly RevenueCustomer[];
  readonly asOfDate?: string;
  readonly customersOnly?: boolean;
}

export interface CalendarResultMeeting {
  readonly time: string;
  readonly title: string;
  readonly titleUrl?: string;
  readonly joinUrl?: string;
}

/** What an answer shows in place of its text, when a view of its own tells it better. */
export type StructuredResult =
  | SocialResult
  | SprintResult
  | RevenueResult
  | { readonly kind: 'calendar'; readonly meetings: readonly CalendarResultMeeting[] }
  | { readonly kind: 'stripe'; readonly metrics: readonly ResultMetric[] }
  | { readonly kind: 'teaching-guide'; readonly preserveCurrentPage?: boolean };

export interface SavedImage {
  readonly ok?: boolean;
  readonly path?: string;
  readonly filename?: string;
}

/** What an answer's links and buttons do. */
export interface AnswerContentHandlers {
  readonly openSource?: (url: string) => void;
  readonly openIssue?: (url: string) => void;
  readonly openCalendarUrl?: (url: string) => void;
  readonly saveSocialImage?: (dataUrl: string, filename: string) => Promise<SavedImage | null | undefined>;
  readonly revealDownload?: (path: string) => void;
  readonly copyPost?: (text: string) => Promise<unknown>;
}

export interface AnswerContentFeature {
  readonly handlers: AnswerContentHandlers;
  configure(handlers: AnswerContentHandlers): void;
}

/** An execution whose `output` holds figures of revenue. */
export interface ChartmogulExecution {
  readonly action?: string;
  readonly output?: { readonly extracted_values?: unknown };
}

/** The few figures of a revenue report that fit into a message. */
export interface CompactRevenue {
  readonly primary: readonly ResultMetric[];
  readonly month: readonly ResultMetric[];
  readonly customers: readonly string[];
  readonly visibleCustomerCount: number;
  readonly overflowCustomerCount: number;
}

/** The figures of a revenue report by name, empty where it has none. */
export interface VoiceRevenue
  extends Readonly<
    Record<'mrr' | 'paidSubscribers' | 'newRevenue' | 'netMovement' | 'newCustomers' | 'customerList', string>
  > {
  readonly customersOnly: boolean;
}

export interface DocumentApproval {
  readonly title: string;
  readonly summary: string;
  readonly editCount: number;
}

/** The small cards of a result, in the dock's preview and the panel of voice mode. */
export interface StructuredPreviewFeature {
  /** False when the result has no card. */
  renderAssistantResult(
    result: TaskResult,
    options: { readonly compactMetrics: (execution: unknown) => CompactRevenue | null },
  ): boolean;
  renderAssistantChartmogul(model: CompactRevenue): void;
  renderAssistantApproval(approval: DocumentApproval): void;
  renderVoiceModeChartmogul(model: CompactRevenue): void;
}
