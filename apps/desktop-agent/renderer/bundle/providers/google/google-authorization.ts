// Asks Google for access, from the calendar widget's own button or from one under an answer.
import { isOneOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { canReadCalendar, type GooglePermission, type GoogleStatus } from '#shared/integrations/google.ts';
import type { CalendarSources, TaskResume } from '../../../contracts/providers/calendar.ts';
import type { ActionButton } from '../../../contracts/tasks/conversation/conversation.ts';
import { feature } from '../../core/registry.ts';
import { broadcastConnectionsChanged } from '../../integrations/contract.ts';
import { askPerson } from '../../settings/contract.ts';
import { GOOGLE_DISCLOSURE } from './disclosure.ts';
import { answerOf } from './google-requests.ts';

export interface AuthorizationWish {
  readonly control: ActionButton;
  readonly permissions: readonly GooglePermission[];
  /** The task that waits. Google's tab takes its place on screen meanwhile. */
  readonly task?: TaskResume | null;
  readonly onGranted: (account: string) => void;
}

const POLL_MS = 1500;
const LONGEST_WAIT_MS = 180_000;
/** How long a task waits: Google's own limit for a sign-in, and time to come back to the task. */
const LONGEST_TASK_WAIT_MS = 15 * 60_000;
const NOT_OPENED = 'Could not open Google’s sign-in.';
const LEFT_OUT =
  'Google is connected, but the access that this needs was left out. Try again, and tick every box that Google shows.';

export function createGoogleAuthorization({ apiRequest, openExternalAuthorizationUrl }: CalendarSources) {
  /** Ends the one wait for Google. */
  let stopWaiting = () => {};

  async function readStatus(): Promise<GoogleStatus | undefined> {
    const answer = await answerOf(apiRequest('/api/connections/google-workspace'), '').catch(() => null);
    return (answer as GoogleStatus | null) ?? undefined;
  }

  async function authorize(wish: AuthorizationWish): Promise<void> {
    const { control, permissions, task } = wish;
    const label = control.textContent;
    const isOvertaken = () => task && task.state() !== 'waiting';
    show(control, 'Opening authorization…', true);
    try {
      const status = await readStatus();
      if (isOvertaken()) return show(control, label);
      if (task && status && isGranted(status, wish)) return granted(wish, status);
      if (!(await agreesToDataUse()) || isOvertaken()) return show(control, label);

      const start = apiRequest('/api/connections/google-workspace/start', {
        method: 'POST',
        body: { permissions },
      });
      const { authorizationUrl } = await answerOf(start, NOT_OPENED);
      if (isOvertaken()) return show(control, label);
      if (!(await openExternalAuthorizationUrl(textOf(authorizationUrl)))) throw new Error(NOT_OPENED);
      waitForGoogle(wish, label, status?.email);
    } catch (error) {
      show(control, label);
      const detail = errorMessage(error) || NOT_OPENED;
      await askPerson({ title: 'Google connection failed', detail, confirmLabel: 'Close' });
    }
  }

  function waitForGoogle(
    wish: AuthorizationWish,
    label: string | null,
    earlierAccount?: string | null,
  ): void {
    const { control, task } = wish;
    stopWaiting();
    show(control, 'Waiting for Google…', true);
    const deadline = Date.now() + (task ? LONGEST_TASK_WAIT_MS : LONGEST_WAIT_MS);
    const timer = setInterval(check, POLL_MS);
    let isWaiting = true;
    let hasTab = task?.isSigningIn() === true;
    function stop(): void {
      if (isWaiting) show(control, label);
      isWaiting = false;
      clearInterval(timer);
    }
    stopWaiting = stop;

    async function check(): Promise<void> {
      const status = await readStatus();
      if (!isWaiting) return;
      if (Date.now() > deadline || (status && isOvertakenAtGoogle(status, wish))) stop();
      else if (status && (isGranted(status, wish) || status.authorization?.status === 'connected')) {
        if (task?.state() === 'elsewhere') return;
        stop();
        broadcastConnectionsChanged();
        const { email } = status;
        if (earlierAccount && email && email !== earlierAccount) {
          feature('toast').show(
            `Google is now connected as ${email}. Your calendar, mail, Drive and Sheets come from there too.`,
          );
        }
        if (isGranted(status, wish)) granted(wish, status);
        // Google's answer comes while the person may be writing, so no question takes the keyboard.
        else feature('toast').show(LEFT_OUT);
      } else if (
        isOneOf(status?.authorization?.status, ['cancelled', 'failed', 'expired', 'needs_reconnect'])
      ) {
        stop();
        control.title = 'Access was not granted. Try connecting again.';
      } else if (hasTab && !task?.isSigningIn()) {
        // The user has closed it, or Google's answer is on its way.
        hasTab = false;
        show(control, label);
      }
    }
  }

  return Object.freeze({ authorize, dispose: () => stopWaiting() });
}

function isGranted({ connected, permissions }: GoogleStatus, wish: AuthorizationWish): boolean {
  return (
    connected &&
    wish.permissions.every(
      (one) => permissions[one] || (one === 'calendar_read' && canReadCalendar(permissions)),
    )
  );
}

/**
 * Whether a newer sign-in has ended this one. Google's end one another, and what comes of one begun elsewhere says
 * nothing of this wish.
 */
function isOvertakenAtGoogle(status: GoogleStatus, wish: AuthorizationWish): boolean {
  const { permissions: asked } = status.authorization ?? {};
  return (
    !isGranted(status, wish) && asked !== undefined && !wish.permissions.every((one) => asked.includes(one))
  );
}

function granted({ control, onGranted }: AuthorizationWish, { email }: GoogleStatus): void {
  show(control, 'Connected', true);
  onGranted(email ?? '');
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
