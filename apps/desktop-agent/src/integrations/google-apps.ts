import type { JsonRecord } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { CapturePage, ReadBrowserPageSource } from '../browser/contract.ts';
import type { BrowserRuntime } from '../runtime/browser-runtimes.ts';
import type { StepApproval } from '../turns/approvals/approval-challenge.ts';
import { type CalendarInvites, noCalendarInvites } from './calendar-invites.ts';

/** What a turn needs of the user's calendar and mail. */
export interface GoogleApps {
  readonly calendarService: {
    run(
      runtime: BrowserRuntime | null,
      action: 'get_calendar_meetings',
      parameters: JsonRecord,
      options: { readonly forceRefresh: boolean; readonly allowSemanticExtraction: boolean },
    ): Promise<TaskExecution>;
    markUsed(): void;
  };
  readonly calendarInvites: CalendarInvites;
  /** Reads the open document as its source holds it. */
  readonly readGoogleDocSource: ReadBrowserPageSource;
  /** Reads the open conversation of a Gmail tab. Without it such a tab is read like any page. */
  readonly captureGmailMessagePage?: CapturePage;
  runGoogleCalendarInvitePlan(plan: JsonRecord, options: GoogleSignIn): Promise<TaskExecution>;
  runGmailSendPlan(plan: JsonRecord, options: GoogleSignIn): Promise<TaskExecution>;
  /** Prepares a waiting invitation anew with the user's changes, under a token of its own. */
  reviseCalendarApproval(revision: {
    readonly approvalToken: string;
    readonly inputs: unknown;
    readonly redirectUri: string;
    /** Whether the turn that prepared it is still the last one of its conversation. */
    readonly isCurrent: (approval: StepApproval) => boolean;
  }): Promise<
    | { readonly ok: true; readonly command: string; readonly execution: TaskExecution }
    | { readonly ok: false; readonly reason: string; readonly message: string }
  >;
}

interface GoogleSignIn {
  readonly preferMcp?: boolean;
  readonly redirectUri: string;
}

export function googleCalendarRedirectUri({ origin }: { readonly origin: string }): string {
  return `${origin}/api/connections/google-calendar/callback`;
}

async function unavailable(): Promise<never> {
  throw new Error('The calendar and mail are not available.');
}

/** For as long as neither can be connected. */
export const noGoogleApps: GoogleApps = Object.freeze({
  calendarService: Object.freeze({
    run: async (_runtime, action) => ({
      ok: false,
      action,
      reason: 'action_unavailable',
      message: 'Your calendar is not available here yet.',
    }),
    markUsed() {},
  } satisfies GoogleApps['calendarService']),
  calendarInvites: noCalendarInvites,
  readGoogleDocSource: async () => ({
    ok: false,
    action: 'read_google_doc',
    reason: 'google_doc_required',
    message: 'Open the source Google Doc before reading it.',
  }),
  runGoogleCalendarInvitePlan: unavailable,
  runGmailSendPlan: unavailable,
  reviseCalendarApproval: unavailable,
} satisfies GoogleApps);
