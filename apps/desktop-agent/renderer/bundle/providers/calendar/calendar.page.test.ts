import { expect, onTestFinished, test, vi } from 'vitest';

import type { CalendarCard } from '../../../contracts/providers/calendar.ts';
import { registerFeature } from '../../core/registry.ts';
import { createCalendar } from './calendar.ts';
import { calendarControls } from './calendar-view.ts';

/**
 * Looked up at each render, so a test can put in its own function after the widget is registered.
 */
let showNext = (_card: CalendarCard) => {};
let connect = () => {};
registerFeature('calendarWidget', {
  renderHome: (card: CalendarCard) => showNext(card),
  renderPopover() {},
  configure: ({ onConnect }: { onConnect: () => void }) => (connect = onConnect),
} as never);
// Confirms at once, so that connecting goes on without a user.
registerFeature('orvanDialog', {
  open: ({ onConfirm }: { onConfirm: (result: object) => void }) => onConfirm({ confirmed: true }),
  close() {},
} as never);

test('what is next moves on when a meeting ends, with the day, and when the calendar changes', async () => {
  vi.useFakeTimers({ now: new Date(2030, 0, 1, 9) });
  const onCalendarChanged = vi.fn<(heard: () => void) => void>();
  vi.stubGlobal('orvanBrowser', { onCalendarChanged });
  let [next, length] = ['', ''];
  function renderHome(card: CalendarCard): void {
    next = card.next.title;
    length = card.next.duration;
  }
  showNext = renderHome;

  // The hour may be a fraction: 9.25 runs from minute 555 to 585, that is 9:15 to 9:45. The raw
  // text has no span of time, so the length has to come from the two numbers.
  const meeting = (title: string, hour: number) => ({
    title,
    time: `${hour}:00`,
    raw: title,
    startMinutes: hour * 60,
    endMinutes: hour * 60 + 30,
  });
  const api = {
    configured: true,
    connected: true,
    email: 'ada@example.com',
    permissions: { calendar_read: true },
  };
  let promotionWindowMinutes = 0;
  let today = [meeting('Stand-up', 9), meeting('Review', 15)];
  // Reads `today` and the window when it is asked, so a change to either shows up in the next
  // answer. From the second of the month on it has only the fair.
  const agenda = () => ({
    action: 'get_calendar_meetings',
    meetings: new Date().getDate() === 1 ? today : [meeting('Fair', 11)],
    selection: { policy: { promotionWindowMinutes }, expiresAt: Date.now() + 1e9 },
  });
  const apiRequest = async (path: string) => {
    const answer = path === '/api/command' ? agenda() : { connected: true, api };
    return { ok: true, json: async () => ({ ok: true, ...answer }) };
  };
  const calendar = createCalendar({ apiRequest, savedAppUrls: () => [], onConnection() {} } as never);
  onTestFinished(() => {
    calendar.dispose();
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });

  await calendar.restoreConnection();
  expect([next, length]).toEqual(['Stand-up', '30 min']);
  // It is now 9:32. The first meeting ended at 9:30 and the window is 0, so only the one at 15:00
  // is ahead.
  await vi.advanceTimersByTimeAsync(32 * 60_000);
  expect([next, calendarControls().get('home-calendar-count').children]).toEqual(['Review', '1']);
  today = [meeting('Lunch', 12), ...today];
  // Calls the listener that the calendar registered last. Advancing by 0 then lets the promises it
  // started settle.
  onCalendarChanged.mock.lastCall?.[0]();
  await vi.advanceTimersByTimeAsync(0);
  expect(next).toBe('Lunch');
  // No change is announced this time, so the new meeting can only appear if the calendar asks
  // again by itself within these 16 minutes.
  today = [meeting('Call', 11), ...today];
  await vi.advanceTimersByTimeAsync(16 * 60_000);
  expect(next).toBe('Call');

  // By now it is 9:48.
  promotionWindowMinutes = 10;
  // It ended at 9:45, three minutes ago and within the window of 10, so it stays first until
  // another is under way. The interview in the second case began at 9:45 and takes its place.
  const justOver = meeting('Chat', 9.25);
  for (const [meetings, expected] of [
    [[justOver, ...today], 'Chat'],
    [[justOver, meeting('Interview', 9.75), ...today], 'Interview'],
  ] as const) {
    today = [...meetings];
    onCalendarChanged.mock.lastCall?.[0]();
    await vi.advanceTimersByTimeAsync(0);
    expect(next).toBe(expected);
  }
  // Fifteen hours after 9:48 it is 0:48 of the next day.
  await vi.advanceTimersByTimeAsync(15 * 60 * 60_000);
  expect(next).toBe('Fair');
});

test('a request that waits to read the calendar goes on when that is connected in the sidebar', async () => {
  vi.useFakeTimers();
  const resume = vi.fn();
  let isConnected = false;
  const apiRequest = async () => {
    const api = { configured: true, connected: isConnected, permissions: { calendar_read: isConnected } };
    const answer = { ok: true, api, ...api, email: 'ada@example.com', authorizationUrl: 'https://a.test' };
    return { ok: true, json: async () => answer };
  };
  const calendar = createCalendar({
    apiRequest,
    savedAppUrls: () => [],
    onConnection() {},
    captureWaitingRead: () => ({ state: () => 'waiting', resume }),
    // Opening the authorization page is what connects the account here: from then on, the API
    // answers that it may read the calendar.
    openExternalAuthorizationUrl: async () => (isConnected = true),
  } as never);
  onTestFinished(() => {
    calendar.dispose();
    vi.useRealTimers();
  });
  await calendar.restoreConnection();
  connect();
  // Leaves time for the calendar to notice the connection. The waiting request must be resumed
  // once only, with the account that was connected.
  await vi.advanceTimersByTimeAsync(5_000);
  expect(resume).toHaveBeenCalledExactlyOnceWith('ada@example.com');
});

test('Home shows the day after a sign-in in the browser, and after a start what is true by then', async () => {
  vi.useFakeTimers();
  let title = '';
  showNext = ({ next }) => {
    title = next.title;
  };
  // `startsLeft` is how many reads are still told that the browser is starting, and
  // `sessionsFound` rises with each finished check.
  let [isSignedIn, startsLeft, sessionsFound] = [false, 0, 0];
  // Waits on the faked clock, so it resolves only when a test advances the time.
  const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  const meetings = [{ title: 'Fair', time: 'All day', raw: 'Fair', startMinutes: null, endMinutes: null }];
  const agenda = { action: 'get_calendar_meetings', meetings, selection: { expiresAt: Date.now() + 1e9 } };

  /** Only the hosted AI can read this calendar, which is not there for what nobody has asked for. */
  async function readDay(background: boolean): Promise<object> {
    if (startsLeft-- > 0) return { ok: false, reason: 'browser_starting', error: 'Still starting' };
    // A read takes four seconds. If a check finishes in the meantime, the count differs and the
    // read fails, as its connection has changed.
    const found = sessionsFound;
    await after(4000);
    if (found !== sessionsFound) return { ok: false, error: 'Calendar connection changed' };
    if (background) return { ok: false, reason: 'calendar_structured_evidence_unavailable' };
    return { ...agenda, selection: { ...agenda.selection, policy: { promotionWindowMinutes: 0 } } };
  }
  async function answer(path: string, background: boolean): Promise<object> {
    if (path === '/api/command') return readDay(background);
    if (path.endsWith('/check')) {
      await after(6000);
      sessionsFound++;
      isSignedIn = true;
    }
    return { connected: isSignedIn, api: { configured: false } };
  }
  const apiRequest = async (path: string, { body }: { body?: { background?: boolean } } = {}) => {
    const told = await answer(path, body?.background === true);
    return { ok: true, json: async () => ({ ok: true, ...told }) };
  };
  const open = () =>
    createCalendar({ apiRequest, savedAppUrls: () => [], onConnection() {}, openUrl() {} } as never);
  let calendar = open();
  onTestFinished(() => {
    calendar.dispose();
    vi.useRealTimers();
  });

  await calendar.restoreConnection();
  expect(title).toBe('Connect Google Calendar');
  connect();
  // The check takes 6 seconds and a read 4 more, so after 9 the day can't be there yet and Home
  // must say that it is loading.
  await vi.advanceTimersByTimeAsync(9000);
  expect(title).toBe('Loading today’s schedule');
  await vi.advanceTimersByTimeAsync(20_000);
  expect(title).toBe('Fair');

  calendar.dispose();
  startsLeft = 1;
  calendar = open();
  // Not awaited, because the answers behind it may wait on the faked clock, which moves only in
  // the next line.
  void calendar.restoreConnection();
  await vi.advanceTimersByTimeAsync(20_000);
  // After the start, a read in the background is refused, and Home must say so instead of going on
  // loading.
  expect(title).toBe('Meetings not loaded yet');
});
