// The routes of the calendar widget: its connection, its stored agenda, and the command that reads a day.
import { membersOf, textOf } from '#shared/checks.ts';
import type { CalendarMeetingsResult } from '#shared/integrations/calendar.ts';
import { canReadCalendar } from '#shared/integrations/google.ts';
import { requestMissingPolicy } from '../../hosted/access/ensure-hosted-access.ts';
import type { BrowserConnections } from '../../providers/contract.ts';
import { readJsonRequest } from '../../runtime/body-readers.ts';
import { getRuntimeWithTimeout, sendRuntimeStarting } from '../../runtime/browser-runtimes.ts';
import type { RouteHandler } from '../../runtime/route.ts';
import { createRouteTable } from '../../runtime/route-table.ts';
import { queryOf } from '../../runtime/route-target.ts';
import { sendJson } from '../../runtime/send-json.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { logAction } from '../../storage/action-log.ts';
import type { GoogleAccount } from '../google/account.ts';
import { GOOGLE } from '../google/addresses.ts';
import { READ_MEETINGS } from './meetings.ts';
import type { CalendarPage } from './page-meetings.ts';
import { type CalendarService, readsWithGrant } from './service.ts';

export interface CalendarRouteTools
  extends Pick<RuntimeServices, 'browser' | 'rootDir' | 'productPolicy' | 'hostedServices'> {
  readonly account: GoogleAccount;
  readonly service: CalendarService;
  readonly page: CalendarPage;
  readonly connections: BrowserConnections;
  /** Notes in the background that the user has signed in. */
  readonly signedIn: () => void;
}

export function createCalendarRoutes(tools: CalendarRouteTools): RouteHandler {
  const { account, service, page, connections, signedIn } = tools;
  const { browser, rootDir, productPolicy, hostedServices } = tools;
  const bothConnections = () =>
    Promise.all([connections.getBrowserConnection('calendar'), account.googleCalendarApiStatus()]);

  return createRouteTable({
    async 'GET /api/connections/calendar'(_request, reply) {
      const [inBrowser, api] = await bothConnections();
      sendJson(reply, 200, { ok: true, ...inBrowser, api });
    },

    /** Begins a sign-in. The window that asked opens its address, in a tab of the user's. */
    async 'POST /api/connections/calendar/start'(_request, reply) {
      // Meetings are not read without it. It is there when the sign-in is done, which need not wait.
      void requestMissingPolicy(hostedServices, productPolicy);
      await service.clear();
      await connections.setBrowserConnection('calendar', false, { loginStartedAt: new Date().toISOString() });
      const login = productPolicy.getDesktopProductPolicy()?.siteUrls?.calendarLogin;
      sendJson(reply, 200, { ok: true, url: login ?? GOOGLE.calendarLogin });
    },

    async 'POST /api/connections/calendar/check'(request, reply) {
      const probeSession = readJsonRequest(request).probeSession === true;
      const connected = await page.checkGoogleCalendarConnection(await browser.getRuntime(), probeSession);
      const accountHint = connected ? 'Google Calendar' : '';
      const recorded = await connections.setBrowserConnection('calendar', connected, { accountHint });
      if (connected) {
        await service.clear();
        signedIn();
      }
      sendJson(reply, 200, { ok: true, ...recorded });
    },

    async 'GET /api/calendar/snapshot?'(request, reply) {
      const query = queryOf(request);
      const slots = query.getAll('accountSlot');
      const [inBrowser, api] = await bothConnections();
      const withGrant = readsWithGrant(api, slots);
      const isConnected = withGrant ? api.connected && canReadCalendar(api.permissions) : inBrowser.connected;
      const stored = isConnected ? await service.readSnapshot(Number(query.get('dayOffset')), slots) : null;
      const isOwn = !withGrant || stored?.accounts?.includes(textOf(api.email));
      sendJson(reply, 200, { ok: true, snapshot: isOwn ? stored : null });
    },

    async 'POST /api/command'(request, reply) {
      const body = readJsonRequest(request);
      const action = textOf(body.action).trim();
      if (!action) return sendJson(reply, 400, { ok: false, error: 'Action is required.' });
      const startedAt = new Date().toISOString();
      const background = Boolean(body.background);
      const params = membersOf(body.params);
      let result: CalendarMeetingsResult = {
        ok: false,
        action: 'unsupported',
        error: `Unsupported internal action: ${action}`,
      };
      if (action === READ_MEETINGS) {
        const needsBrowser = !readsWithGrant(await account.googleCalendarApiStatus(), params.accountSlots);
        const browserRuntime = needsBrowser ? await getRuntimeWithTimeout(browser.getRuntime) : null;
        if (needsBrowser && !browserRuntime) return sendRuntimeStarting(reply);
        const wishes = {
          forceRefresh: Boolean(body.forceRefresh),
          background,
          allowSemanticExtraction: true,
        };
        result = await service.run(browserRuntime, params, { ...wishes, preferConnectedAccount: true });
        if (!background) service.markUsed();
      }
      if (!background) await logAction(rootDir, action, result, startedAt);
      sendJson(reply, 200, result);
    },
  });
}
