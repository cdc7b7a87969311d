// Puts Google's apps together on the one account that they share.
import type { AreaParts, Runtime } from '../../area.ts';
import type { GoogleProviderAccess } from '../../providers/contract.ts';
import type { ActionExecutors } from '../../turns/executors/action-executor.ts';
import type { CalendarApi } from '../calendar/api-meetings.ts';
import { createCalendar } from '../calendar/calendar.ts';
import type { CalendarService } from '../calendar/service.ts';
import type { CalendarInvites } from '../calendar-invites.ts';
import { createGoogleDocs } from '../docs/documents.ts';
import { drawnPageCapture } from '../docs/page-exports.ts';
import { createSheetsApi } from '../docs/sheets-api.ts';
import { captureGmailMessagePage } from '../gmail/capture.ts';
import { inspectGmailOneClick, sendGmailOneClick } from '../gmail/one-click.ts';
import { createGmailSending, type GmailSending } from '../gmail/send.ts';
import { createSendEmail, sendReviewedMail } from '../gmail/send-email.ts';
import type { GoogleApps } from '../google-apps.ts';
import { isGmailSourceUrl } from '../google-source-urls.ts';
import { createGoogleAccount, type GoogleAccount } from './account.ts';
import { createGoogleDrive } from './drive.ts';
import { createGoogleMcp } from './mcp.ts';
import { createGoogleConnectionRoutes } from './routes.ts';

/** What other areas get as `areas.integrations.google`. */
export interface Google {
  readonly account: GoogleAccount;
  readonly calendar: CalendarApi & Pick<CalendarService, 'suggestionContext' | 'calendarChanged'>;
  readonly invites: CalendarInvites & Pick<GoogleApps, 'runGoogleCalendarInvitePlan'>;
  readonly gmail: GmailSending & {
    readonly inspectGmailOneClick: typeof inspectGmailOneClick;
    readonly sendGmailOneClick: typeof sendGmailOneClick;
  };
  readonly providerAccess: GoogleProviderAccess;
}

export function createGoogle(
  runtime: Runtime,
): Required<Pick<AreaParts, 'routes' | 'executors'>> & { service: Google; googleApps: GoogleApps } {
  const { ai, browser, credentials, host, productPolicy, rootDir, serverOrigin, services } = runtime;
  const onGrantChanged = () => calendar.service.clear();
  const account = createGoogleAccount({
    rootDir,
    serverOrigin,
    credentials,
    env: process.env,
    onGrantChanged,
    onGrantRefused: () => host.send({ type: 'orvan-runtime:connections-changed' }),
  });
  const mcp = createGoogleMcp(account, rootDir);
  const calendar: ReturnType<typeof createCalendar> = createCalendar(runtime, account, mcp);
  const sending = createGmailSending(account, productPolicy, rootDir);
  const docs = createGoogleDocs({
    ai,
    browser,
    rootDir,
    operations: () => services().browserAutomation.browserPageOperations,
  });
  const sendEmail = createSendEmail({
    account,
    sending,
    sheets: createSheetsApi(account, productPolicy),
    productPolicy,
    core: () => services().agentTurnCore,
  });
  const { calendarInvites, runGoogleCalendarInvitePlan } = calendar.forTurns;

  return {
    service: {
      account,
      calendar: {
        ...calendar.api,
        suggestionContext: calendar.service.suggestionContext,
        calendarChanged: calendar.calendarChanged,
      },
      invites: { ...calendarInvites, runGoogleCalendarInvitePlan },
      gmail: { ...sending, inspectGmailOneClick, sendGmailOneClick },
      providerAccess: {
        ...mcp,
        callGoogleWorkspaceMcpTool(connection, tool, args, options) {
          const isChange = connection.id === 'google_calendar' && !options.readOnly;
          const called = mcp.callGoogleWorkspaceMcpTool(connection, tool, args, options);
          return isChange ? called.finally(calendar.calendarChanged) : called;
        },
        ...createGoogleDrive(account),
        googleCalendarApiStatus: account.googleCalendarApiStatus,
        disconnectGoogleWorkspaceConnection: account.disconnectGoogleWorkspaceConnection,
      },
    },
    googleApps: {
      ...calendar.forTurns,
      sendReviewedMail: (plan) => sendReviewedMail(sending, plan, account.connectedEmail),
      async mailSender() {
        const { configured, email } = await account.googleCalendarApiStatus();
        return (configured && email) || null;
      },
      readGoogleDocSource: docs.readGoogleDocSource,
      pageCaptureFor: (url) =>
        isGmailSourceUrl(url) ? captureGmailMessagePage : drawnPageCapture(url, { allowClipboard: true }),
      drawnPageCapture,
      planSteps: { ...calendar.planSteps, ...docs.planSteps },
    },
    executors: {
      ...calendar.executors,
      send_email: sendEmail,
      send_email_batch: sendEmail,
      ...(browser.available && docs.executors),
    } satisfies ActionExecutors,
    routes: [
      {
        step: 3,
        name: 'googleConnections',
        create: () => createGoogleConnectionRoutes(account, credentials),
      },
      { step: 10, name: 'calendar', create: calendar.createRoutes },
    ],
  };
}
