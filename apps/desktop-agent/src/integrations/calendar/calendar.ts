// Puts the calendar together: what it gives turns, workflows and the widget.
import { listOf } from '#shared/checks.ts';
import type { CalendarMeetingsResult } from '#shared/integrations/calendar.ts';
import { normalizeAccountSlots } from '#shared/integrations/calendar.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { Runtime } from '../../area.ts';
import { currentExecution } from '../../execution/scope.ts';
import { ensureHostedAccess } from '../../hosted/access/ensure-hosted-access.ts';
import { captureCrossAppSource } from '../../planner/connections/cross-app-source.ts';
import type { ActionExecutors, ExecuteAction } from '../../turns/executors/action-executor.ts';
import type { CalendarInvites } from '../calendar-invites.ts';
import type { GoogleAccount } from '../google/account.ts';
import type { GoogleMcp } from '../google/mcp.ts';
import type { GoogleApps } from '../google-apps.ts';
import { createApiInvites } from './api-invites.ts';
import { createCalendarApi } from './api-meetings.ts';
import { createCalendarEvents } from './events.ts';
import { calendarInviteDraftFields } from './invite-fields.ts';
import { addCalendarInviteGuests, submitCalendarInvite } from './invite-form.ts';
import { createInviteInputs } from './invite-inputs.ts';
import { googleCalendarInvitationReview } from './invite-plan.ts';
import { createInvitationRevision, sendReviewedInvitation } from './invite-review.ts';
import { hasTimedMeeting, nextMeetingTomorrow, withAgenda } from './meetings.ts';
import { createCalendarPage } from './page-meetings.ts';
import { createCalendarRoutes } from './routes.ts';
import { createSendInvite } from './send-invite.ts';
import { type CalendarRead, createCalendarService, readsWithGrant } from './service.ts';
import { createStandingForms } from './standing-forms.ts';

/**
 * Joins two ways of reading, the Google grant and the calendar page, behind one `read` that serves
 * both the widget's service and the tasks. Changes made through the invitation plan or the
 * submitted form end in `calendarChanged`, so that what was read before isn't taken for current.
 */
export function createCalendar(runtime: Runtime, account: GoogleAccount, mcp: GoogleMcp) {
  const { ai, areas, browser, host, rootDir, productPolicy, hostedServices, services } = runtime;
  // Looked up at each use and not while the calendar is being built, so `services()` needn't be
  // ready yet at that time. The other uses of `services` below are deferred in the same way.
  const automation = () => services().browserAutomation;
  const events = createCalendarEvents(account, mcp, (name) =>
    areas.providers.directory.discoverProviderConnection(name),
  );
  const api = createCalendarApi(account, events);
  const apiInvites = createApiInvites(account, events, rootDir);
  // The wrapped function replaces the plain one in the copy, and everything below has to use
  // `invites`, not `apiInvites`, or a change would go unannounced. `changingCalendar` can be
  // called this early because it touches `service` only when an invitation has ended.
  const invites = {
    ...apiInvites,
    runGoogleCalendarInvitePlan: changingCalendar(apiInvites.runGoogleCalendarInvitePlan),
  };
  const page = createCalendarPage({
    ai,
    browser,
    operations: () => automation().browserPageOperations,
  });

  const ownAddress = async () => (await account.googleCalendarApiStatus()).email || null;
  const inputs = createInviteInputs(ai, ownAddress, (planned, turn) => {
    // Whatever the planner called the service, the page is read for another place than its own.
    const goal: PlannedTurn['goal'] = {
      ...planned.goal,
      effect: 'state_change',
      service: 'Google Calendar',
    };
    // The replacements come after `...turn`, so they win over the turn's own values: here
    // `rootDir` is null and the access guidance answers nothing.
    return captureCrossAppSource(
      { ...planned, goal },
      {
        ...turn,
        rootDir: null,
        accessGuidance: async () => null,
        readDocument: services().googleApps.readGoogleDocSource,
        readSource: automation().readBrowserPageSource,
        providerConnections: areas.providers.directory.bundledProviderConnectionsForSearch,
      },
    );
  });

  /** Reads the meetings. Late in the day, the next one is tomorrow's: a holiday doesn't hide it. */
  async function read(wish: CalendarRead): Promise<CalendarMeetingsResult> {
    const today = await readDay(wish);
    // Tomorrow is read only when the next meeting is wanted from today and today has no timed one.
    // A failed read is returned as it is, and a question about a later day isn't carried further.
    if (!today.ok || wish.scope !== 'next' || wish.dayOffset > 0 || hasTimedMeeting(today)) return today;
    const tomorrow = await readDay({ ...wish, dayOffset: 1 });
    const [next] = listOf(tomorrow.meetings);
    // An all-day entry of tomorrow counts only if today is empty. With a holiday today and only a
    // holiday tomorrow, today's result stays; with nothing today, tomorrow's holiday is shown. If
    // tomorrow can't be read, today's answer stands too.
    const isNext = tomorrow.ok && (hasTimedMeeting(tomorrow) || listOf(today.meetings).length === 0);
    return next && isNext ? nextMeetingTomorrow(today, next) : today;
  }

  // The account's status and the wanted account slots decide between grant and page. Once the
  // grant is chosen, a failure is returned and the page isn't tried instead.
  async function readDay(wish: CalendarRead): Promise<CalendarMeetingsResult> {
    const { scope, dayOffset, accountSlots, preferConnectedAccount, background } = wish;
    const withGrant = readsWithGrant(await account.googleCalendarApiStatus(), accountSlots);
    // A browser is asked for only on this path and only when the caller brought none, so reading
    // with the grant opens nothing.
    if (!withGrant) return page.readMeetings(wish.browserRuntime ?? (await browser.getRuntime()), wish);
    // Said without beginning a sign-in, which would end the one that the user may have open.
    const missing = await api.calendarReadAuthorizationRequirement();
    // The caller decides whether the missing permission counts as a needed login: tasks pass
    // `preferConnectedAccount: false` and get only the message and the request for permission.
    if (missing) return { ...missing, needsLogin: preferConnectedAccount };
    return api.getGoogleCalendarMeetingsWithApi({ scope, dayOffset }, { preferMcp: !background });
  }

  const service = createCalendarService({
    rootDir,
    productPolicy,
    read,
    async setConnection(connected, accountHint) {
      await areas.providers.browserConnections.setBrowserConnection('calendar', connected, { accountHint });
    },
    ensurePolicy: (access) => ensureHostedAccess(hostedServices, access),
    // The second argument marks the query as the widget's; tasks call the same function without
    // it.
    normalizeQuery: (parameters) => ai.normalizeCalendarQueryWithBackend(parameters, 'calendar_widget'),
  });

  /** Notes that we have changed the calendar ourselves, by whichever way. */
  function calendarChanged(): void {
    // The service is told before the message goes out, so a listener that reads again at once
    // meets a service that already knows of the change.
    service.calendarChanged();
    host.send({ type: 'orvan-calendar:changed' });
  }

  /**
   * Makes a change of the calendar known, whatever is said to have come of it: an invitation whose reply was
   * lost may be there.
   */
  function changingCalendar<Args extends unknown[], Result>(work: (...args: Args) => Promise<Result>) {
    // `finally` announces the change after success and failure alike, and hands the result or the
    // error on unchanged.
    return (...args: Args) => work(...args).finally(calendarChanged);
  }

  const forms = createStandingForms(() => automation().browserPageOperations, calendarChanged);

  /** Notes that a task has found Calendar signed in, so that Home doesn't ask to connect it once more. */
  async function noteSession(): Promise<void> {
    const { browserConnections: connections } = areas.providers;
    // Nothing is recorded from a private session, nor where the Google API is configured, since a
    // page found signed in says nothing about the grant.
    if (currentExecution()?.privateSession || (await account.googleCalendarApiStatus()).configured) return;
    if ((await connections.getBrowserConnection('calendar')).connected) return;
    // The connection is stored before the message is sent, so whoever looks it up on that message
    // finds it connected.
    await connections.setBrowserConnection('calendar', true, { accountHint: 'Google Calendar' });
    host.send({ type: 'orvan-runtime:connections-changed' });
  }

  /** Gives a task the meetings. Private sessions and single steps leave nothing in the cache. */
  const getCalendarMeetings: ExecuteAction = async ({ parameters, browserRuntime: given, turn }) => {
    // The fields after the spread override the normalized query, so the account slots come from
    // the task's own parameters. The runtime is the one given, else the turn's; with null,
    // `readDay` gets one itself if it reads the page.
    const found = await read({
      ...(await ai.normalizeCalendarQueryWithBackend(parameters)),
      browserRuntime: given ?? (await turn.resolveRuntime?.()) ?? null,
      accountSlots: normalizeAccountSlots(parameters.accountSlots),
      allowSemanticExtraction: true,
      preferConnectedAccount: false,
      background: false,
    });
    // Noting the session is a side matter: if it fails, the task still gets the meetings that were
    // found.
    if (found.ok) await noteSession().catch(() => {});
    return withAgenda(found);
  };

  const calendarInvites: CalendarInvites = Object.freeze({
    ...invites,
    googleWorkspaceApisDisabled: account.googleWorkspaceApisDisabled,
    calendarInviteDraftFields,
    googleCalendarInvitationReview,
    extractCalendarInviteWorkflowInputs: inputs.extractCalendarInviteWorkflowInputs,
  });

  return {
    api,
    service,
    calendarChanged,
    forTurns: {
      calendarService: {
        // The action's name is dropped, as the service takes only the other arguments; the agenda
        // is added here, as it is for tasks.
        run: async (given, _action, parameters, options) =>
          withAgenda(await service.run(given, parameters, options)),
        markUsed: service.markUsed,
      },
      calendarInvites,
      takeUpInvitation: forms.takeUp,
      prepareCalendarInviteSourcePlan: inputs.prepareCalendarInviteSourcePlan,
      runGoogleCalendarInvitePlan: invites.runGoogleCalendarInvitePlan,
      // It receives the wrapped `invites`, so a plan run through them is announced as a change
      // without further steps.
      sendReviewedInvitation: (plan) => sendReviewedInvitation(invites, plan, account.connectedEmail),
      reviseCalendarApproval: createInvitationRevision({ invites, ai, services }),
    } satisfies Partial<GoogleApps>,
    planSteps: {
      calendar_add_guests: addCalendarInviteGuests,
      calendar_submit_invite: changingCalendar(forms.submitWith(submitCalendarInvite)),
    },
    executors: {
      get_calendar_meetings: getCalendarMeetings,
      send_calendar_invite: createSendInvite({
        account,
        invites,
        inputs,
        ai,
        browser,
        automation,
        forms,
        core: () => services().agentTurnCore,
        noteSession,
      }),
    } satisfies ActionExecutors,
    // The named fields follow `...runtime` and so take precedence over fields of the same name
    // there. `areas` is read only when the routes are created.
    createRoutes: () =>
      createCalendarRoutes({
        ...runtime,
        account,
        service,
        page,
        connections: areas.providers.browserConnections,
        // The tracking is handed to the background jobs and not awaited, so signing in doesn't
        // wait for it.
        signedIn: () => void runtime.backgroundJobs.enqueue(areas.usage.analytics.trackSignUpCompleted),
      }),
  };
}
