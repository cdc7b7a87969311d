import type { CapabilityOverride } from '#shared/policy/execution/capability-overrides.ts';
import type { ConnectedProvider } from '#shared/policy/execution/connected-providers.ts';

const ATLASSIAN = 'https://mcp.atlassian.com/v1/mcp';

function google(adapter: 'google_workspace' | 'google_cloud', scope: string) {
  return { adapter, scopes: [`https://www.googleapis.com/auth/${scope}`], externalAuthorization: true };
}

/** The providers of the signed policy, at their public endpoints. A tool that is not listed as a read is judged by its server's hints. */
export const connectedProviders: readonly ConnectedProvider[] = [
  {
    id: 'github',
    label: 'GitHub',
    aliases: ['GitHub'],
    endpoint: 'https://api.githubcopilot.com/mcp/',
    websiteUrl: 'https://github.com/',
    readOnlyTools: [
      'get_me',
      'get_file_contents',
      'issue_read',
      'list_commits',
      'list_issues',
      'list_pull_requests',
      'pull_request_read',
      'search_code',
      'search_issues',
      'search_pull_requests',
      'search_repositories',
    ],
    oauth: { adapter: 'github', scopes: ['repo', 'read:org'], externalAuthorization: false },
    financial: false,
  },
  {
    id: 'atlassian',
    label: 'Atlassian',
    aliases: ['Atlassian', 'Jira', 'Confluence'],
    endpoint: ATLASSIAN,
    websiteUrl: 'https://www.atlassian.com/',
    readOnlyTools: [
      'atlassianUserInfo',
      'getAccessibleAtlassianResources',
      'getConfluencePage',
      'getJiraIssue',
      'getVisibleJiraProjects',
      'searchConfluenceUsingCql',
      'searchJiraIssuesUsingJql',
    ],
    api: { adapter: 'jira', aliases: ['Jira', 'Atlassian'] },
    financial: false,
  },
  {
    id: 'gmail',
    label: 'Gmail',
    aliases: ['Gmail', 'Google Mail'],
    endpoint: 'https://gmailmcp.googleapis.com/mcp/v1',
    websiteUrl: 'https://mail.google.com/',
    readOnlyTools: ['get_draft', 'get_thread', 'list_drafts', 'list_labels', 'search_threads'],
    oauth: google('google_workspace', 'gmail.readonly'),
    api: { adapter: 'gmail', aliases: ['Gmail', 'Google Mail'] },
    financial: false,
  },
  {
    id: 'google_drive',
    label: 'Google Drive',
    aliases: ['Google Drive', 'Drive'],
    endpoint: 'https://drivemcp.googleapis.com/mcp/v1',
    websiteUrl: 'https://drive.google.com/',
    readOnlyTools: ['get_file_metadata', 'list_recent_files', 'read_file_content', 'search_files'],
    oauth: google('google_workspace', 'drive.readonly'),
    api: { adapter: 'google_drive', aliases: ['Google Drive', 'Drive'] },
    financial: false,
  },
  {
    id: 'google_calendar',
    label: 'Google Calendar',
    aliases: ['Google Calendar'],
    endpoint: 'https://calendarmcp.googleapis.com/mcp/v1',
    websiteUrl: 'https://calendar.google.com/',
    readOnlyTools: ['get_event', 'list_calendars', 'list_events'],
    oauth: google('google_workspace', 'calendar.events.readonly'),
    api: { adapter: 'google_calendar', aliases: ['Google Calendar'] },
    financial: false,
  },
  {
    id: 'google_cloud_billing',
    label: 'Google Cloud Billing',
    aliases: ['Google Cloud Billing', 'Google Cloud', 'BigQuery', 'GCP'],
    endpoint: 'https://bigquery.googleapis.com/mcp',
    websiteUrl: 'https://console.cloud.google.com/',
    accessMode: 'read_only',
    readOnlyTools: [
      'execute_sql_readonly',
      'get_dataset_info',
      'get_table_info',
      'list_dataset_ids',
      'list_table_ids',
    ],
    queryCostGuard: { tool: 'execute_sql_readonly', dryRunArgument: 'dryRun', maxEstimatedBytes: 1024 ** 3 },
    oauth: google('google_cloud', 'bigquery'),
    financial: false,
  },
];

/**
 * What is known of single providers. Atlassian's tools want the id of a site, and a task on one site must not
 * reach another.
 */
export const providerCapabilityOverrides: readonly CapabilityOverride[] = [
  {
    endpoint: ATLASSIAN,
    capabilities: {
      resourceDiscovery: {
        resourceType: 'site',
        tool: 'getAccessibleAtlassianResources',
        readOnly: true,
        arguments: {},
        contextFields: ['url'],
        bindingFields: ['id', 'cloudId'],
      },
    },
  },
];
