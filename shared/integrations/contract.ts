import type { JsonRecord } from '../checks.ts';
import type { AreaContract, Ok } from '../contracts/area-contract.ts';
import type { CalendarMeetingsResult } from './calendar.ts';
import type { GoogleAuthorizationStart, GoogleRefusal, GoogleSiteContext, GoogleStatus } from './google.ts';

/** What the Connections page reads of a provider's status. */
export interface IntegrationRow {
  readonly provider: string;
  readonly label: string;
  readonly connected: boolean;
  readonly requiresSetup: boolean;
  readonly skills: readonly { readonly route: string; readonly credentialStatus: string }[];
}

export interface IntegrationsContract extends AreaContract {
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
      result: Ok<{ context: GoogleSiteContext | null }>;
    };
    'POST /api/connections/google-calendar/start': { result: GoogleAuthorizationStart };
    /** Where Google sends the browser back to; the answer is a page. */
    'GET /api/connections/google-calendar/callback*': { result: unknown };

    'POST /api/integrations/jira': {
      body: { siteUrl?: string; email?: string; apiToken?: string };
      result: Ok<{ credential: { email: string; siteUrl: string; savedAt: string } }>;
    };
    'GET /api/integrations/status': { result: Ok<{ integrations: readonly IntegrationRow[] }> };

    /** `connected` is the browser's own sign-in. */
    'GET /api/connections/calendar': { result: Ok<{ connected: boolean; api: GoogleStatus }> };
    'POST /api/connections/calendar/start': { result: Ok<{ url: string }> };
    'POST /api/connections/calendar/check': {
      body: { probeSession?: boolean };
      result: Ok<{ connected: boolean; message?: string }>;
    };
    'GET /api/calendar/snapshot?': { result: Ok<{ snapshot: CalendarMeetingsResult | null }> };
    'POST /api/command': {
      body: { action: string; params?: JsonRecord; forceRefresh?: boolean; background?: boolean };
      result: CalendarMeetingsResult;
    };
  };
  execution: {
    calendarApiPlan?: JsonRecord | null;
    gmailApiPlan?: JsonRecord | null;
    requiredPermissions?: string[];
    /** What the service answered for a write, by which it can be found there. */
    evidence?: JsonRecord;
    preview?: unknown;
    meetings?: unknown[];
    projects?: unknown[];
    transactions?: unknown[];
    metrics?: unknown;
    balanceBreakdown?: JsonRecord;
  };
}
