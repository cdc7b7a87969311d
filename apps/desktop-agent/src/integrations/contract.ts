export type * from './calendar-invites.ts';
export type { Google } from './google/google.ts';
export { googleWorkspaceAccessRequest } from './google/permissions.ts';
export type { GoogleApps } from './google-apps.ts';
export { isGmailSourceUrl } from './google-source-urls.ts';
export {
  isAtlassianMcpConnection,
  jiraCloudSiteScope,
  jiraSiteOrigin,
  requestedJiraSite,
} from './jira-sites.ts';
