// The calendar of the sidebar and of Home: finds out whether it is connected, connects it, and loads a day.
import { type JsonRecord, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { type CalendarMeetingsResult, localDateKey } from '#shared/integrations/calendar.ts';
import { canReadCalendar, type GoogleStatus } from '#shared/integrations/google.ts';
import type { Calendar, CalendarSources } from '../../../contracts/providers/calendar.ts';
import type { ActionButton } from '../../../contracts/tasks/conversation/conversation.ts';
import { onPageEvent } from '../../../page/utilities/page-events.ts';
import { brandText } from '../../core/brand-text.ts';
import { feature } from '../../core/registry.ts';
import { createGoogleAuthorization } from '../google/google-authorization.ts';
import { answerOf } from '../google/google-requests.ts';
import { createCalendarDays, isUsableAgenda } from './calendar-days.ts';
import {
  type CalendarFailure,
  calendarControls,
  type Day,
  hasBegunSignIn,
  offerConnecting,
  say,
  showConnection,
  showDayChoice,
  showFailure,
  showLoading,
  showMeetings,
  showUnread,
} from './calendar-view.ts';

interface RunOptions {
  readonly day?: Day;
  readonly forceRefresh?: boolean;
  /** What is known is shown at once, and then loaded anew. */
  readonly refreshInBackground?: boolean;
  /** The user has asked for it. */
  readonly trackUsage?: boolean;
}

const SIGN_IN_CHECK_MS = 2500;
const CLOCK_MS = 60_000;
/**
 * How often the meetings are read again. They are also added, moved and cancelled elsewhere. Asking for them
 * is cheap, loading Calendar's page is not.
 */
const READ_AGAIN_MS = 15 * CLOCK_MS;
const ALLOW_READING = 'Allow Calendar read access to see your schedule.';
const CONNECT_AGAIN = 'Google Calendar needs to be connected again, with read access.';
const UNREADABLE_PAGE = 'calendar_structured_evidence_unavailable';
const BROWSER_STARTING = 'browser_starting';

export function createCalendar(sources: CalendarSources): Calendar {
  const { apiRequest } = sources;
  const controls = calendarControls();
  const days = createCalendarDays(sources);
  const authorization = createGoogleAuthorization(sources);
  let shownDay: Day = 0;
  /** The number of the latest run, which alone may change what is shown. */
  let runs = 0;
  let signInChecks: ReturnType<typeof setInterval> | undefined;
  let sessionAnswer: Promise<JsonRecord> | null = null;
  /** The agenda of today from which the sidebar and Home tell what is next. */
  let told: { readonly agenda: CalendarMeetingsResult; readonly at: number } | null = null;

  const isOpen = () => controls.get('sidebar-calendar-popover').hidden === false;
  const setOpen = (open: boolean) => controls.patch('sidebar-calendar-popover', { hidden: !open });

  function renderConnection(connected: boolean, message?: string): void {
    if (!connected) {
      runs++;
      days.forget();
      told = null;
    }
    showConnection(connected, message);
    sources.onConnection(connected, !days.usesGrant());
  }

  async function loadConnection({ verifySession = false } = {}): Promise<boolean> {
    const answer = await answerOf(apiRequest('/api/connections/calendar'), '').catch(() => null);
    if (!answer) {
      renderConnection(false, 'Could not check Calendar connection.');
      return false;
    }
    const api = answer.api as GoogleStatus;
    days.useAccount(api.configured ? textOf(api.email) : null);
    if (days.usesGrant()) {
      const connected = api.connected && canReadCalendar(api.permissions);
      renderConnection(
        connected,
        api.hasGrant && !api.connected
          ? CONNECT_AGAIN
          : `${ALLOW_READING} Signing in to Google alone does not grant this permission.`,
      );
      return connected;
    }
    renderConnection(answer.connected === true);
    if (answer.connected || !verifySession) return answer.connected === true;
    controls.patch('calendar-connect', { disabled: true, children: 'Checking Google session…' });
    say('calendar-connect-message', 'Checking your existing Google session…');
    return checkSession().finally(offerConnecting);
  }

  /** Asks once at a time: an answer that finds a session ends every read that has begun before it. */
  function askForSession(): Promise<JsonRecord> {
    const request = () =>
      apiRequest('/api/connections/calendar/check', { method: 'POST', body: { probeSession: true } });
    sessionAnswer ??= answerOf(request(), 'Could not verify Google sign-in.').finally(() => {
      sessionAnswer = null;
    });
    return sessionAnswer;
  }

  /** Whether the browser is signed in. */
  async function checkSession({ silent = true } = {}): Promise<boolean> {
    if (!silent) controls.patch('calendar-check-connection', { disabled: true, children: 'Checking…' });
    try {
      const { connected, message } = await askForSession();
      if (connected) {
        clearInterval(signInChecks);
        controls.patch('calendar-check-connection', { hidden: true });
        offerConnecting();
        renderConnection(true);
        return true;
      }
      const unfinished = textOf(message) || 'Google sign-in is not complete yet.';
      const absent = 'No active Google Calendar session was found. Continue to Google to sign in.';
      say('calendar-connect-message', hasBegunSignIn() ? unfinished : absent);
    } catch (error) {
      if (!silent) say('calendar-connect-message', errorMessage(error));
    } finally {
      if (!silent)
        controls.patch('calendar-check-connection', { disabled: false, children: 'Check sign-in status' });
    }
    return false;
  }

  async function startBrowserSignIn(): Promise<void> {
    controls.patch('calendar-connect', { disabled: true, children: 'Opening Google…' });
    controls.patch('calendar-check-connection', { hidden: false });
    const hint =
      'Complete Google sign-in in the secure window. {{BRAND_NAME}} will detect when you’re ready.';
    say('calendar-connect-message', brandText(hint));
    try {
      const request = apiRequest('/api/connections/calendar/start', { method: 'POST' });
      openUrl(textOf((await answerOf(request, 'Could not open Google sign-in.')).url));
      offerConnecting();
      clearInterval(signInChecks);
      signInChecks = setInterval(async () => {
        if (!sessionAnswer && (await checkSession())) await runWidget();
      }, SIGN_IN_CHECK_MS);
    } catch (error) {
      say('calendar-connect-message', errorMessage(error));
      offerConnecting('Try again');
    }
  }

  function startAuthorization(): Promise<void> {
    const control: ActionButton = {
      dataset: {},
      set disabled(disabled: boolean) {
        controls.patch('calendar-connect', { disabled });
      },
      get textContent() {
        return textOf(controls.get('calendar-connect').children);
      },
      set textContent(children) {
        controls.patch('calendar-connect', { children });
      },
    };
    const task = sources.captureWaitingRead(control);
    // Goes on after Google was connected. The grant is announced as a change of connections, and so loads the
    // day.
    function onGranted(account: string): void {
      offerConnecting();
      if (task?.state() === 'waiting') task.resume(account);
    }
    return authorization.authorize({ control, permissions: ['calendar_read'], onGranted });
  }

  async function runWidget({ day = shownDay, trackUsage = true, ...wish }: RunOptions = {}): Promise<void> {
    const run = ++runs;
    const key = days.keyOf(day);
    const known = days.cached(day);
    const otherDay = day ? 0 : 1;
    shownDay = day;
    showDayChoice(day);
    const isSettled = known && !wish.forceRefresh && !wish.refreshInBackground;
    if (known) tell(known, day, !isSettled);
    else showLoading(day);
    setBusy(!isSettled, !known);
    if (isSettled) return days.prefetch(otherDay);

    const load = (forceRefresh: boolean) => days.fetchDay(day, { forceRefresh, rich: trackUsage });
    /**
     * Visits the calendar and asks again: the session may only have needed that. The visit also waits for the
     * browser, so that what failed for want of it is worth asking again in any case.
     */
    const probeAndRefetch = async (reason?: unknown) =>
      !days.usesGrant() && ((await checkSession()) || reason === BROWSER_STARTING) ? load(true) : null;
    try {
      const first = await load(Boolean(wish.forceRefresh || known)).catch(
        async (failure: CalendarFailure) => {
          const mayHelp =
            !known &&
            run === runs &&
            failure.code !== 'PRODUCT_POLICY_UNAVAILABLE' &&
            failure.reason !== UNREADABLE_PAGE;
          const second = mayHelp ? await probeAndRefetch(failure.reason) : null;
          if (second) return second;
          throw failure;
        },
      );
      if (run !== runs) return;
      if (key !== days.keyOf(day)) return await runWidget({ day, trackUsage, refreshInBackground: true });
      const result = first.ok ? first : await probeAndRefetch();
      if (run !== runs) return;
      if (!result?.ok) {
        const lacksGrant = first.reason === 'google_calendar_login_required';
        return renderConnection(
          false,
          lacksGrant ? CONNECT_AGAIN : 'Your Google session needs to be connected again.',
        );
      }
      tell(result, day);
      days.prefetch(otherDay);
    } catch (error) {
      if (run === runs) showLoadFailure(error as CalendarFailure, known !== null, trackUsage);
    } finally {
      if (run === runs) setBusy(false);
    }
  }

  function showLoadFailure(failure: CalendarFailure, hasSchedule: boolean, trackUsage: boolean): void {
    if (hasSchedule) say('calendar-header-summary', 'Saved schedule · couldn’t refresh');
    else if (failure.reason === UNREADABLE_PAGE && !trackUsage) showUnread(shownDay);
    else showFailure(failure, shownDay);
  }

  function setBusy(isBusy: boolean, hasNothing = false): void {
    controls.patch('calendar-refresh', { disabled: isBusy, 'aria-busy': String(isBusy) });
    controls.patch('calendar-next-day', { disabled: isBusy && hasNothing });
  }

  async function restoreConnection(): Promise<void> {
    if (!(await loadConnection())) return;
    await days.loadSnapshots();
    await runWidget({ refreshInBackground: true, trackUsage: isOpen() });
  }

  async function togglePopover(): Promise<void> {
    setOpen(!isOpen());
    if (!isOpen()) return;
    const known = days.cached(shownDay);
    if (known) tell(known, shownDay);
    else showLoading(shownDay);
    if (await loadConnection({ verifySession: true })) await runWidget({ refreshInBackground: true });
  }

  /** Goes back to today when the popover closes: the sidebar tells what is next. */
  function followPopover(): void {
    const isConnected = controls.get('calendar-connect-state').hidden === true;
    if (!isOpen() && shownDay !== 0 && isConnected) void runWidget({ day: 0, trackUsage: false });
  }

  function tell(agenda: CalendarMeetingsResult, day: Day, refreshing = false): void {
    if (day === 0) told = { agenda, at: Date.now() };
    showMeetings(agenda, day, refreshing);
  }

  /**
   * Looks again as time goes on. A meeting ends, and so does the day, while nobody touches anything: what is next is so
   * only for a while.
   */
  function followClock(): void {
    if (!told || isOpen() || controls.get('calendar-refresh')['aria-busy'] === 'true') return;
    const { agenda, at } = told;
    const isOfToday = localDateKey(at) === localDateKey(Date.now());
    const isOld = days.usesGrant() && Date.now() >= at + READ_AGAIN_MS;
    if (isUsableAgenda(agenda) && isOfToday && !isOld) {
      showMeetings(agenda, 0);
      return;
    }
    told = null;
    readAgain();
  }

  /** Loads the day again. What is known stays on screen meanwhile. */
  function readAgain(): void {
    void runWidget({ refreshInBackground: true, trackUsage: isOpen() });
  }

  function openUrl(url: string): void {
    setOpen(false);
    sources.openUrl(url);
  }

  const clock = setInterval(followClock, CLOCK_MS);
  const listening = new AbortController();
  const { signal } = listening;
  onPageEvent('account-access-restored', restoreConnection, { signal });
  onPageEvent('connections-changed', restoreConnection, { signal });
  const connect = () => (days.usesGrant() ? startAuthorization() : startBrowserSignIn());
  feature('calendarWidget').configure({ onOpenUrl: openUrl, onConnect: connect });
  const stops = [
    window.orvanBrowser?.onCalendarChanged?.(() => told && readAgain()),
    controls.subscribe('sidebar-calendar-popover', followPopover),
    controls.on('sidebar-calendar', 'click', togglePopover),
    controls.on('calendar-refresh', 'click', () => runWidget({ forceRefresh: true })),
    controls.on('calendar-next-day', 'click', () =>
      runWidget({ day: shownDay ? 0 : 1, refreshInBackground: true }),
    ),
    controls.on('calendar-connect', 'click', connect),
    controls.on('calendar-check-connection', 'click', async () => {
      if (await checkSession({ silent: false })) await runWidget({ forceRefresh: true });
    }),
  ];

  return Object.freeze({
    restoreConnection,
    renderHome(execution) {
      if (!isUsableAgenda(execution) || execution.cache?.scope !== 'calendar_day') return;
      if (execution.cache.date.includes(localDateKey(Date.now(), shownDay))) tell(execution, shownDay);
    },
    connectGoogle(control, permissions) {
      const task = sources.captureTaskResume(control);
      function onGranted(account: string): void {
        if (task?.state() === 'waiting') task.resume(account);
      }
      return authorization.authorize({ control, permissions, task, onGranted });
    },
    dispose() {
      runs++;
      listening.abort();
      clearInterval(signInChecks);
      clearInterval(clock);
      authorization.dispose();
      for (const stop of stops) stop?.();
    },
  } satisfies Calendar);
}
