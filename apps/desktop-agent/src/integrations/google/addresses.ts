// Every outside address of Google's that the runtime uses.
import { textOf } from '#shared/checks.ts';
import { SITE_URL_HOSTS } from '#shared/policy/site-url-contract.ts';

export const GOOGLE = Object.freeze({
  issuer: 'accounts.google.com',
  authorization: 'https://accounts.google.com/o/oauth2/v2/auth',
  token: 'https://oauth2.googleapis.com/token',
  revocation: 'https://oauth2.googleapis.com/revoke',
  permissionsPage: 'https://myaccount.google.com/permissions',
  calendarLogin:
    'https://accounts.google.com/ServiceLogin?continue=https%3A%2F%2Fcalendar.google.com%2Fcalendar%2Fr',
  scopes: 'https://www.googleapis.com/auth/',

  calendarEvents: 'https://www.googleapis.com/calendar/v3/calendars/primary/events',
  drive: 'https://www.googleapis.com/drive/v3',
  sheets: 'https://sheets.googleapis.com/v4/spreadsheets',
  gmailMessages: 'https://gmail.googleapis.com/gmail/v1/users/me/messages',

  /** The only tool servers that are ever given the grant, by the id of their connection. */
  mcp: Object.freeze({
    gmail: 'https://gmailmcp.googleapis.com/mcp/v1',
    google_drive: 'https://drivemcp.googleapis.com/mcp/v1',
    google_calendar: 'https://calendarmcp.googleapis.com/mcp/v1',
  }),

  calendarHost: SITE_URL_HOSTS.calendarHome,
  gmailHost: SITE_URL_HOSTS.gmailInbox,
  driveHost: SITE_URL_HOSTS.driveHome,
  docsHost: SITE_URL_HOSTS.docsHome,
  meetHost: 'meet.google.com',
  imageDomains: Object.freeze(['googleusercontent.com', 'ggpht.com']),
});

/** A page of Calendar, in the account that the current address is in. */
export function googleCalendarAccountUrl(currentUrl: unknown, route = 'r'): string {
  return calendarUrlOfSlot(accountSlot(currentUrl, GOOGLE.calendarHost, 'calendar'), route);
}

export function calendarUrlOfSlot(slot: string | undefined, route: string): string {
  const account = slot ? `u/${slot}/` : '';
  return `https://${GOOGLE.calendarHost}/calendar/${account}${route.replace(/^\/+|\/+$/g, '') || 'r'}`;
}

/** A view of Gmail, in the account that the current address is in. */
export function gmailAccountUrl(currentUrl: unknown, fragment = ''): string {
  const slot = accountSlot(currentUrl, GOOGLE.gmailHost, 'mail');
  const view = fragment.replace(/^#/, '') || 'inbox';
  return `https://${GOOGLE.gmailHost}/mail/${slot ? `u/${slot}/` : ''}#${view}`;
}

function accountSlot(address: unknown, host: string, app: string): string | undefined {
  const url = URL.parse(textOf(address));
  if (url?.protocol !== 'https:' || url.hostname !== host) return undefined;
  return new RegExp(`^/${app}/u/(\\d+)(?:/|$)`, 'i').exec(url.pathname)?.[1];
}
