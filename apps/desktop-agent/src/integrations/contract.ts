export type * from './calendar-invites.ts';
export { captureGmailMessagePage } from './gmail/capture.ts';
export type { MailMetadata } from './gmail/gmail.in-page.ts';
export { otherAccountNote } from './google/account.ts';
export type { Google } from './google/google.ts';
export { GOOGLE_WORKSPACE_DISABLED, googleCalendarRedirectUri } from './google/oauth-config.ts';
export { googleWorkspaceAccessRequest } from './google/permissions.ts';
export type { GoogleApps } from './google-apps.ts';
export { isGmailSourceUrl } from './google-source-urls.ts';
export * from './jira/rest-client.ts';
export {
  isAtlassianMcpConnection,
  jiraCloudSiteScope,
  jiraSiteOfAction,
  jiraSiteOrigin,
  requestedJiraSite,
} from './jira-sites.ts';
export { readCurrentPlayer } from './music/players.ts';
