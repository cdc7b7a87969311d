// The routes by which the UI connects the Google account, and by which Google's sign-in comes back.
import type { GooglePermission, GoogleSiteContext, GoogleStatus } from '#shared/integrations/google.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import type { Credentials } from '../../hosted/credentials/credentials.ts';
import {
  sendConnectionCallbackError,
  sendConnectionCallbackPage,
  sendConnectionCallbackResult,
} from '../../providers/contract.ts';
import { readJsonRequest } from '../../runtime/body-readers.ts';
import type { RouteHandler, RouteReply } from '../../runtime/route.ts';
import { createRouteTable } from '../../runtime/route-table.ts';
import { queryOf } from '../../runtime/route-target.ts';
import { sendJson } from '../../runtime/send-json.ts';
import type { GoogleAccount } from './account.ts';
import { GOOGLE } from './addresses.ts';

const BETA_OFF = {
  ok: false,
  reason: 'beta_features_disabled',
  message: 'Enable Beta Features in Settings to connect Google Workspace.',
};

/** Each with the permission that it asks for, and then the others that do as well. */
const SITES: readonly (readonly [host: string, id: string, label: string, ...GooglePermission[]])[] = [
  [GOOGLE.gmailHost, 'gmail', 'Gmail', 'gmail_read'],
  [GOOGLE.calendarHost, 'google_calendar', 'Calendar', 'calendar_read', 'calendar'],
  [GOOGLE.driveHost, 'google_drive', 'Drive', 'drive'],
];

export function createGoogleConnectionRoutes(
  account: GoogleAccount,
  credentials: Pick<Credentials, 'requestSecureStorageAccess'>,
): RouteHandler {
  async function start(reply: RouteReply, permissions?: unknown) {
    if (!account.config().betaEnabled) return sendJson(reply, 403, BETA_OFF);
    await credentials.requestSecureStorageAccess();
    const started = await account.startGoogleCalendarAuthorization(permissions);
    sendJson(reply, started.ok ? 200 : 400, started);
  }

  return createRouteTable({
    'GET /api/connections/google-workspace': async (_request, reply) =>
      sendJson(reply, 200, { ok: true, ...(await account.googleCalendarApiStatus()) }),
    'POST /api/connections/google-workspace/start': (request, reply) =>
      start(reply, readJsonRequest(request).permissions),
    'POST /api/connections/google-calendar/start': (_request, reply) => start(reply),
    'POST /api/connections/google-workspace/cancel': (_request, reply) =>
      sendJson(reply, 200, account.cancelGoogleWorkspaceAuthorization()),
    'DELETE /api/connections/google-workspace': async (_request, reply) =>
      sendJson(reply, 200, await account.disconnectGoogleWorkspaceConnection()),
    'POST /api/connections/google-workspace/revoke': async (_request, reply) =>
      sendJson(reply, 200, await account.revokeGoogleWorkspaceConnection()),

    async 'GET /api/connections/google-workspace/site-context?'(request, reply) {
      try {
        const context = await googleWorkspaceSiteContext(queryOf(request).get('origin'), account);
        sendJson(reply, 200, { ok: true, context });
      } catch {
        sendJson(reply, 503, { ok: false, error: 'Could not check Google access. Try again.' });
      }
    },

    async 'GET /api/connections/google-calendar/callback*'(request, reply) {
      const query = queryOf(request);
      if (!['code', 'state', 'error'].some((name) => query.has(name))) {
        return sendConnectionCallbackPage(reply, 'return');
      }
      try {
        sendConnectionCallbackResult(reply, await account.finishGoogleCalendarAuthorization(query));
      } catch (error) {
        sendConnectionCallbackError(reply, error);
      }
    },
  });
}

async function googleWorkspaceSiteContext(
  address: string | null,
  account: GoogleAccount,
): Promise<GoogleSiteContext | null> {
  const url = parseSecureUrl(address);
  const site = SITES.find(([host]) => host === url?.host);
  if (!url || !site) return null;
  const [, id, label, ...granting] = site;
  const status: GoogleStatus = await account.googleCalendarApiStatus();
  if (!status.configured) return null;
  return {
    id,
    label,
    origin: url.origin,
    permissions: granting.slice(0, 1),
    connected: status.connected && granting.some((permission) => status.permissions[permission]),
    authorizationStatus: status.authorization?.status ?? 'idle',
  };
}
