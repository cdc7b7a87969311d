// Asks Google for leave to use the calendar, from the widget's own button or from one under an answer.
import { isOneOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { canReadCalendar, type GoogleStatus } from '#shared/integrations/google.ts';
import type { CalendarSources, CalendarTaskResume } from '../../../contracts/providers/calendar.ts';
import type { ActionButton } from '../../../contracts/tasks/conversation/conversation.ts';
import { broadcastConnectionsChanged } from '../../integrations/contract.ts';
import { askPerson } from '../../settings/contract.ts';
import { GOOGLE_DISCLOSURE } from '../google/disclosure.ts';
import { answerOf } from '../google/google-requests.ts';

export interface AuthorizationWish {
  readonly control: ActionButton;
  /** Without them, leave to create events is asked for. */
  readonly permissions?: readonly string[];
  /** The task that waits. It is waited for as long as it does. */
  readonly task?: CalendarTaskResume | null;
  readonly onGranted: () => void;
}

const POLL_MS = 1500;
const LONGEST_WAIT_MS = 180_000;
const NOT_OPENED = 'Could not open Google Calendar authorization.';

export function createCalendarAuthorization({ apiRequest, openExternalAuthorizationUrl }: CalendarSources) {
  /** Ends the one wait for Google. */
  let stopWaiting = () => {};

  async function readStatus(): Promise<GoogleStatus | undefined> {
    const answer = await answerOf(apiRequest('/api/connections/calendar'), '').catch(() => null);
    return answer?.api as GoogleStatus | undefined;
  }

  async function authorize(wish: AuthorizationWish): Promise<void> {
    const { control, permissions, task } = wish;
    const label = control.textContent;
    const isOvertaken = () => task?.isCurrent() === false;
    show(control, 'Opening authorization…', true);
    try {
      const status = task && (await readStatus());
      if (isOvertaken()) return show(control, label);
      if (status && isGranted(status, wish)) return granted(wish);
      if (!(await agreesToDataUse()) || isOvertaken()) return show(control, label);

      const start = permissions
        ? apiRequest('/api/connections/google-workspace/start', { method: 'POST', body: { permissions } })
        : apiRequest('/api/connections/google-calendar/start', { method: 'POST' });
      const { authorizationUrl } = await answerOf(start, NOT_OPENED);
      if (isOvertaken()) return show(control, label);
      if (!(await openExternalAuthorizationUrl(textOf(authorizationUrl)))) throw new Error(NOT_OPENED);
      waitForGoogle(wish);
    } catch (error) {
      show(control, 'Choose account & authorize');
      const detail = errorMessage(error) || NOT_OPENED;
      await askPerson({ title: 'Google Calendar connection failed', detail, confirmLabel: 'Close' });
    }
  }

  function waitForGoogle(wish: AuthorizationWish): void {
    const { control, task } = wish;
    stopWaiting();
    show(control, 'Waiting for Google…', true);
    const deadline = task ? Number.POSITIVE_INFINITY : Date.now() + LONGEST_WAIT_MS;
    const timer = setInterval(check, POLL_MS);
    let isWaiting = true;
    function stop(label = 'Connect Google Calendar'): void {
      if (isWaiting) show(control, label);
      isWaiting = false;
      clearInterval(timer);
    }
    stopWaiting = stop;

    async function check(): Promise<void> {
      const status = await readStatus();
      if (!isWaiting) return;
      if (status && isGranted(status, wish)) {
        stop();
        broadcastConnectionsChanged();
        granted(wish);
      } else if (
        isOneOf(status?.authorization?.status, [
          'cancelled',
          'failed',
          'expired',
          'needs_reconnect',
          'connected',
        ])
      ) {
        stop('Connect Calendar');
        control.title = 'Calendar access was not granted. Try connecting again.';
      } else if (Date.now() > deadline) stop();
    }
  }

  return Object.freeze({ authorize, dispose: () => stopWaiting() });
}

function isGranted({ connected, permissions }: GoogleStatus, wish: AuthorizationWish): boolean {
  return connected && (wish.permissions ? canReadCalendar(permissions) : permissions.calendar === true);
}

function granted({ control, onGranted }: AuthorizationWish): void {
  show(control, 'Calendar connected', true);
  onGranted();
}

async function agreesToDataUse(): Promise<boolean> {
  const { use, limit, link } = GOOGLE_DISCLOSURE;
  const answer = await askPerson({
    title: 'Google data and AI processing',
    detail: `${use}\n\n${limit}`,
    detailLink: link,
    confirmLabel: 'Continue to Google',
    cancelLabel: 'Cancel',
  });
  return answer?.confirmed === true;
}

function show(control: ActionButton, label: string | null, disabled = false): void {
  control.disabled = disabled;
  control.textContent = label;
}
