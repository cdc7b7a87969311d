import type { JsonRecord } from '../checks.ts';
import type { AreaContract, Ok } from '../contracts/area-contract.ts';
import type { MediaProvider } from '../tabs/pages.ts';
import type { RequiredFields } from '../turns/action-definitions.ts';
import type { TaskExecution } from '../turns/execution.ts';
import type { CalendarMeeting, CalendarMeetingsResult } from './calendar.ts';
import type { ChosenRepository, CodexSession, CodexStatus } from './codex.ts';
import type { GoogleAuthorizationStart, GoogleRefusal, GoogleSiteContext, GoogleStatus } from './google.ts';
import type { MediaAction, MediaPlaybackEntry } from './music.ts';

/** What the Connections page reads of a provider's status. */
export interface IntegrationRow {
  readonly provider: string;
  readonly label: string;
  readonly connected: boolean;
  readonly requiresSetup: boolean;
  readonly skills: readonly { readonly route: string; readonly credentialStatus: string }[];
}

/** Access to Jira as the user typed it. */
export interface JiraCredentialInput {
  readonly siteUrl: string;
  readonly email: string;
  readonly apiToken: string;
}

type CodexAnswer = Ok<CodexStatus> | { readonly ok: false; readonly message: string };

/** An invitation that waits for its approval, as it was stored. Whoever sends it checks what each member holds. */
export type InvitationPlan = {
  readonly [Name in
    | 'accountEmail'
    | 'action'
    | 'conflictPolicy'
    | 'draft'
    | 'eventId'
    | 'preparedAt'
    | 'reviewedConflicts'
    | 'version']?: unknown;
};

/** Mails that wait for their approval, as they were stored. */
export type MailPlan = {
  readonly [Name in 'accountEmail' | 'action' | 'fingerprint' | 'version']?: unknown;
} & { readonly messages?: readonly EmailMessage[] };

export type EmailMessage = { readonly [Name in RequiredFields['send_email']]: string };

export interface IntegrationsContract extends AreaContract {
  methods: {
    getMediaPlayback(): readonly MediaPlaybackEntry[];
    /**
     * Lowers the music until every token has been given back. This and `restoreMediaPlayback` answer how many media
     * elements they changed.
     */
    duckMediaPlayback(token: string): number;
    restoreMediaPlayback(token: string): number;
    chooseCodexRepository(): ChosenRepository;
    openCodexInVSCode(session: CodexSession): { readonly ok: boolean; readonly message?: string };
  };
  events: {
    calendarChanged: undefined;
    mediaPlayback: readonly MediaPlaybackEntry[];
  };
  routes: {
    'GET /api/connections/google-workspace': { result: Ok<GoogleStatus> };
    'DELETE /api/connections/google-workspace': { result: Ok<{ connected: false; revokeUrl: string }> };
    'POST /api/connections/google-workspace/start': {
      body: { permissions: readonly string[] };
      result: GoogleAuthorizationStart;
    };
    'POST /api/connections/google-workspace/cancel': { result: Ok<{ cancelled: true }> };
    'POST /api/connections/google-workspace/revoke': {
      result: Ok<{ connected: false; revoked: true }> | GoogleRefusal;
    };
    'GET /api/connections/google-workspace/site-context?': {
      query: 'origin';
      result: Ok<{ context: GoogleSiteContext | null }>;
    };
    'POST /api/connections/google-calendar/start': { result: GoogleAuthorizationStart };
    /** Where Google sends the browser back to; the answer is a page. */
    'GET /api/connections/google-calendar/callback*': { query: string; result: unknown };

    'POST /api/integrations/jira': {
      body: { siteUrl?: string; email?: string; apiToken?: string };
      result: Ok<{ credential: { email: string; siteUrl: string; savedAt: string } }>;
    };
    'GET /api/integrations/status': { result: Ok<{ integrations: readonly IntegrationRow[] }> };

    /** How the calendar is connected: `connected` is the browser's own sign-in, `api` the access to Google. */
    'GET /api/connections/calendar': { result: Ok<{ connected: boolean; api: GoogleStatus }> };
    'POST /api/connections/calendar/start': { result: Ok<{ url: string }> };
    'POST /api/connections/calendar/check': {
      body: { probeSession?: boolean };
      result: Ok<{ connected: boolean; message?: string }>;
    };
    'GET /api/calendar/snapshot?': {
      query: 'dayOffset' | 'accountSlot';
      result: Ok<{ snapshot: CalendarMeetingsResult | null }>;
    };
    'POST /api/command': {
      body: { action: string; params?: JsonRecord; forceRefresh?: boolean; background?: boolean };
      result: CalendarMeetingsResult;
    };

    'POST /api/codex/status': { body: { privateSession?: boolean }; result: CodexAnswer };
    'POST /api/codex/connect': { body: { privateSession?: boolean }; result: CodexAnswer };
    /** Whether the task's saved result names this conversation, which the host asks. */
    'POST /api/codex/session': { body: CodexSession; result: Ok<{ isSaved: boolean }> };

    'POST /api/media-control': {
      body: { action: MediaAction; service?: MediaProvider };
      result: TaskExecution;
    };
    'POST /api/play-music': { body: { query?: string; service?: MediaProvider }; result: TaskExecution };
  };
  task: {
    /** The edits of a document that wait for the person's approval. Their next message may change a part of them. */
    proposedEdits?: unknown;
    /** Whom the mails to a sheet's addresses go to. The next message may leave some of them out. */
    sheetRecipients?: unknown;
    /** The person's own meetings at the time of the invitation that waits, as its card shows them. */
    overlaps?: unknown;
    /** The plan was changed, and what it reads for the invitation may change each detail of that. */
    isReadAnew?: boolean;
  };
  execution: {
    calendarApiPlan?: InvitationPlan | null;
    gmailApiPlan?: MailPlan | null;
    requiredPermissions?: string[];
    evidence?: ServiceEvidence;
    preview?: unknown;
    meetings?: CalendarMeeting[];
    projects?: unknown[];
    transactions?: unknown[];
    metrics?: unknown;
    balanceBreakdown?: JsonRecord;

    /** The connection that is missing. */
    integration?: string | null;
    /** How the service refused: for Jira the HTTP status, 0 without a reply. */
    providerStatus?: number | string;
    api?: JsonRecord;
    query?: string;
    email?: string;
    /** The name of the music player, and how many there were. */
    service?: string;
    checkedPages?: number;

    cwd?: string;
    codexThreadId?: string;
    /** How Codex has checked its work. */
    codexVerification?: string[];
    changes?: { path: string; kind: string }[];
    usage?: unknown;
  };
}

export interface BusyTime {
  readonly startsAt: string;
  readonly endsAt: string;
  /** The calendar's own, in which its days begin. */
  readonly timeZone?: string;
}

/** An invitation as the person reviews it, with what their calendar says of its time. */
export interface InvitationReview {
  readonly title: string;
  readonly attendees: readonly string[];
  readonly startsAt: string;
  readonly timeZone: string;
  readonly durationMinutes: number;
  readonly accountEmail: string;
  readonly description?: string;
  readonly addGoogleMeet?: boolean;
  readonly conflicts?: readonly BusyTime[];
}

/** What the service answered, by which a write can be found there. */
export interface ServiceEvidence {
  /** The answer was checked against what was asked. */
  readonly verified?: boolean;
  readonly provider?: string;
  readonly action?: string | null;
  readonly structured?: unknown;
  readonly writes?: readonly object[];
  readonly eventId?: string;
  readonly eventUrl?: string | null;
  readonly attendees?: readonly unknown[];
}
