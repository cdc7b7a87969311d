// Joins the calendar to the sidebar, to Home and to the tasks that wait for it.
import { textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { GOOGLE_PERMISSIONS } from '#shared/integrations/google.ts';
import type { Calendar } from '../../contracts/providers/calendar.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { captureEarlier, captureResume, commandAfterSignIn } from './task-resume.ts';

/** How long the calendar waits after the start. The first screen comes before it. */
const RESTORE_AFTER_MS = 500;

/**
 * What to ask again once the calendar is connected. What waits to read it can go on however that was done.
 * Anything else needs more access.
 */
const commandOfRead: typeof commandAfterSignIn = (waiting, taskCommand) =>
  waiting.reason === 'google_calendar_login_required' && waiting.action === 'get_calendar_meetings'
    ? commandAfterSignIn(waiting, taskCommand)
    : undefined;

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
    captureTaskResume: (control) =>
      captureResume(page, control, commandAfterSignIn) ?? captureEarlier(page, control),
    captureWaitingRead: (control) => captureResume(page, control, commandOfRead),
  });
  page.lifetime.add(calendar.dispose);
  return calendar;
}

export function startCalendar(page: PageParts): void {
  const controls = window.OrvanRenderer.surfaceState('calendar');
  page.answerActions.offer<'google'>({
    connect_google(button) {
      const named = textOf(button.dataset.googlePermissions).split(' ');
      return page.calendar.connectGoogle(
        button,
        GOOGLE_PERMISSIONS.filter((permission) => named.includes(permission)),
      );
    },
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
