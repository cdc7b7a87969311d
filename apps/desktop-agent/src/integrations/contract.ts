export type * from './calendar-invites.ts';
export { type GoogleApps, googleCalendarRedirectUri } from './google-apps.ts';
export { isGmailSourceUrl } from './google-source-urls.ts';
