import type { ActionId } from '../../turns/action-definitions.ts';

export const siteUrls = {
  webSearch: 'https://www.google.com/search',
  atlassianHome: 'https://home.atlassian.com/',
  atlassianAdmin: 'https://admin.atlassian.com/',
  atlassianApiTokens: 'https://id.atlassian.com/manage-profile/security/api-tokens',
  googleWorkspaceAdminUsers: 'https://admin.google.com/ac/users',
  slackHome: 'https://app.slack.com/client',
  slackAdmin: 'https://my.slack.com/admin',
  calendarAgenda: 'https://calendar.google.com/calendar/r/agenda',
  calendarEventCreate: 'https://calendar.google.com/calendar/r/eventedit',
  calendarLogin:
    'https://accounts.google.com/ServiceLogin?continue=https%3A%2F%2Fcalendar.google.com%2Fcalendar',
  chartmogulReports: 'https://app.chartmogul.com/',
  gmailInbox: 'https://mail.google.com/mail/',
  mercuryTransfer: 'https://app.mercury.com/send-money',
  spotifyHome: 'https://open.spotify.com/',
  spotifySearch: 'https://open.spotify.com/search',
  stripeBalance: 'https://dashboard.stripe.com/balance/overview',
  stripePayments: 'https://dashboard.stripe.com/payments',
  youtubeMusicHome: 'https://music.youtube.com/',
  youtubeMusicSearch: 'https://music.youtube.com/search',
  calendarHome: 'https://calendar.google.com/calendar',
  docsHome: 'https://docs.google.com/document/',
  driveHome: 'https://drive.google.com/drive/',
  googleCloudConsole: 'https://console.cloud.google.com/',
  stripeHome: 'https://dashboard.stripe.com/',
  gmailHome: 'https://gmail.com/',
};

export const integrationDefinitions = [
  { provider: 'github', label: 'GitHub', domains: ['github.com'] },
  { provider: 'gmail', label: 'Gmail', domains: ['mail.google.com'] },
  { provider: 'google_drive', label: 'Google Drive', domains: ['drive.google.com'] },
  { provider: 'google_workspace', label: 'Google Workspace', domains: ['admin.google.com'] },
  { provider: 'atlassian', label: 'Atlassian', domains: ['admin.atlassian.com', 'atlassian.net'] },
  { provider: 'slack', label: 'Slack', domains: ['app.slack.com'] },
  { provider: 'whatsapp', label: 'WhatsApp', domains: ['web.whatsapp.com'] },
];

export const workflowLibrary = {
  categories: ['Everyday', 'Meetings', 'Engineering', 'Finance', 'Music'],
  fallbackCategory: 'Everyday',
  apps: [
    { id: 'workflow', label: 'Workflow', iconKey: 'workflow' },
    { id: 'calendar', label: 'Google Calendar', iconKey: 'calendar' },
    { id: 'jira', label: 'Jira', iconKey: 'jira' },
    { id: 'stripe', label: 'Stripe', iconKey: 'stripe' },
    { id: 'chartmogul', label: 'ChartMogul', iconKey: 'chartmogul' },
    { id: 'mercury', label: 'Mercury', iconKey: 'mercury' },
    { id: 'music', label: 'Music', iconKey: 'music' },
  ],
  fallbackAppId: 'workflow',
  actions: [
    { id: 'get_calendar_meetings', appId: 'calendar' },
    { id: 'send_calendar_invite', appId: 'calendar' },
    { id: 'create_jira_issue', appId: 'jira' },
    { id: 'get_jira_sprint_progress', appId: 'jira' },
    { id: 'get_stripe_balance', appId: 'stripe' },
    { id: 'get_stripe_transactions', appId: 'stripe' },
    { id: 'get_chartmogul_revenue_metrics', appId: 'chartmogul' },
    { id: 'transfer_mercury_money', appId: 'mercury' },
    { id: 'play_music', appId: 'music' },
  ] satisfies { id: ActionId; appId: string }[],
  skills: [
    { id: 'jira.sprint.yesterday', appId: 'jira' },
    { id: 'chartmogul.revenue.current-month', appId: 'chartmogul' },
  ],
};
