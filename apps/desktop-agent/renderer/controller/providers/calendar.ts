// Joins the calendar to the sidebar, to Home and to the tasks that wait for it.
import { errorMessage } from '#shared/coded-error.ts';
import type { Calendar, CalendarTaskResume } from '../../contracts/providers/calendar.ts';
import type { ActionButton } from '../../contracts/tasks/conversation/conversation.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { askNext, isTurnWorking } from '../tasks/contract.ts';

/** The first screen comes before the calendar. */
const RESTORE_AFTER_MS = 500;

export function createPageCalendar(page: PageParts): Calendar {
  const calendar = feature('calendar').init({
    apiRequest: window.OrvanApi.request,
    savedAppUrls: () =>
      feature('savedApps')
        .getSavedAppsState()
        .flatMap((app) => [app, ...app.accounts].map(({ url }) => url)),
    openUrl: (url) => page.browser.openShortcutUrl(url, { taskContext: false }).catch(reportError),
    openExternalAuthorizationUrl: (url) => page.browser.openExternalAuthorizationUrl(url),
    onConnection(connected, inBrowser) {
      if (connected) page.shellChrome.revealProgressiveFeature('calendar');
      if (inBrowser) page.connectionReadiness.setGoogleSessionReady(connected);
      page.connectionReadiness.refreshBrowserConnectionReadiness();
    },
    onTaskConnectionComplete: (control) => offerRetry(page, control),
    captureTaskResume: (control) =>
      control.dataset.surface === 'browser_ask' ? captureAskResume(page) : captureTaskResume(page),
  });
  page.lifetime.add(calendar.dispose);
  return calendar;
}

export function startCalendar(page: PageParts): void {
  const controls = window.OrvanRenderer.surfaceState('calendar');
  page.answerActions.offer({
    connect_google_calendar: (button) => page.calendar.startGoogleCalendarApiConnection(button),
    connect_google_calendar_read: (button) =>
      page.calendar.startGoogleCalendarApiConnection(button, ['calendar_read']),
  });

  async function openCalendar(): Promise<void> {
    const { load, resolve } = window.OrvanSiteUrlConfig;
    try {
      await window.OrvanApi.json('/api/config/request', { method: 'POST' });
      const url = resolve(await load({}), 'calendarHome');
      page.overlays.closeToolbarPopovers();
      await page.browser.openShortcutUrl(url, { taskContext: false });
    } catch (error) {
      feature('toast').show(errorMessage(error));
    }
  }
  for (const id of ['calendar-open', 'home-next-action'] as const)
    page.lifetime.add(controls.on(id, 'click', openCalendar));
  controls.patch('sidebar-calendar', { hidden: false });
  page.schedulePageTimeout(() => page.calendar.restoreConnection().catch(reportError), RESTORE_AFTER_MS);
}

/** A card that has left the conversation adds nothing to the one that is there now. */
function offerRetry({ conversation, stores }: PageParts, { dataset }: ActionButton): void {
  const { currentTaskId, currentTaskCommand: command } = stores.task.snapshot();
  if (!currentTaskId || !conversation.conversationMessages().some(({ id }) => id === dataset.ownerMessageId))
    return;
  const actions = command ? [{ label: 'Retry request', command }] : [];
  conversation.appendMessage(
    'assistant',
    'Google Calendar is connected. Retry your request to continue.',
    actions,
  );
}

function captureTaskResume(page: PageParts): CalendarTaskResume | null {
  const { task } = page.stores;
  const { currentTaskId, currentExecution: waiting, currentTaskCommand } = task.snapshot();
  const command = waiting?.executableCommand || currentTaskCommand;
  if (!currentTaskId || !command || waiting?.reason !== 'google_calendar_login_required') return null;
  const options = page.browser.loginContinuationOptions();
  return {
    // Google's tab takes the screen meanwhile, and the task comes back as it was saved.
    isCurrent() {
      const now = task.snapshot();
      const isWaiting = now.currentExecution?.reason === waiting.reason;
      return now.currentTaskId === currentTaskId && isWaiting && !isTurnWorking(page, currentTaskId);
    },
    resume: () => void askNext(page, command, options).catch(reportError),
  };
}

function captureAskResume({ pageChat }: PageParts): CalendarTaskResume | null {
  const asked = pageChat.askTask();
  if (!asked) return null;
  const options = { continuation: 'login_complete', suppressInitialUserMessage: true } as const;
  return {
    isCurrent: () => pageChat.askTask()?.lastTurnId === asked.lastTurnId,
    resume: () => void pageChat.runAssistantTask(asked.command, options).catch(reportError),
  };
}
