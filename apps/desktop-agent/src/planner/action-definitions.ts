import { BRAND_NAME } from '#shared/brand-config.ts';
import { deepFreeze } from '#shared/deep-freeze.ts';
import { SITE_URL_HOSTS } from '#shared/policy/site-url-contract.ts';

/** One thing that the agent can do. */
export interface ActionDefinition {
  readonly title: string;
  /** Whether the hosted planner may choose it. What it may not is reached through skills and workflows. */
  readonly planner: boolean;
  readonly executor: ActionExecutor;
  /** What it does outside the application; `dynamic` is only known once it runs. */
  readonly effect?: ActionEffect;
  /** Its result is shown as an answer of the conversation. */
  readonly presentation?: 'conversation';
  /** Where it may be offered; everywhere when absent. */
  readonly surfaces?: readonly ActionSurface[];
  /** What its task must say before it runs. */
  readonly requiredFields?: readonly string[];
  /** Offered only to those who are connected to one of these hosts, or to one under it. */
  readonly connectionDomains?: readonly string[];
  readonly resultCardinalities?: readonly ('one' | 'many')[];
  /** Reads the open page itself, so that no connected provider may take it over. */
  readonly sourceCapture?: true;
  /** Acts on whatever is playing, where it plays. */
  readonly controlsCurrentPlayer?: true;
  /** Chooses its provider itself. */
  readonly ownsProviderRouting?: true;
  /** A browser plan made by the hosted service may be carried out for it. */
  readonly acceptsBackendPlan?: true;
  /** A marker for the core of the agent turn. */
  readonly catalog?: true;
}

export type ActionExecutor =
  | 'direct'
  | 'local'
  | 'browser'
  | 'api'
  | 'workflow'
  | 'integration'
  | 'jira'
  | 'slack'
  | 'google_workspace'
  | 'atlassian'
  | 'local_workspace'
  | 'none';

export type ActionEffect =
  'read' | 'navigate' | 'reversible_write' | 'state_change' | 'sensitive_state_change' | 'dynamic' | 'none';

export type ActionSurface = 'chat' | 'website_ask' | 'auto_browse';

const ASK: readonly ActionSurface[] = ['chat', 'website_ask'];
const AUTO_BROWSE: readonly ActionSurface[] = ['auto_browse'];

const STRIPE = SITE_URL_HOSTS.stripeHome;
const CHARTMOGUL = SITE_URL_HOSTS.chartmogulReports;
const MERCURY = SITE_URL_HOSTS.mercuryTransfer;
const JIRA = 'atlassian.net';

const definitions: Readonly<Record<string, ActionDefinition>> = {
  direct_answer: plannable('Direct answer', 'direct', 'read'),
  get_current_time: plannable('Current time', 'local', 'read', { presentation: 'conversation' }),
  get_browsing_time: plannable('Browsing time', 'local', 'read', {
    surfaces: ['chat'],
    presentation: 'conversation',
  }),
  export_conversation_pdf: plannable('Save response as PDF', 'local', 'read', {
    presentation: 'conversation',
  }),
  open_url: plannable('Open page', 'browser', 'navigate'),
  navigate_home: plannable('Go to Home', 'local', 'navigate', { surfaces: AUTO_BROWSE }),
  open_recent_tasks: plannable('Open recent tasks', 'local', 'navigate', { surfaces: AUTO_BROWSE }),
  open_recent_task: plannable('Open recent task', 'local', 'navigate', {
    requiredFields: ['task_id'],
    surfaces: AUTO_BROWSE,
  }),
  handoff_to_ask: plannable('Ask active page', 'local', 'dynamic', {
    requiredFields: ['page_request'],
    surfaces: AUTO_BROWSE,
  }),
  activate_open_tab: plannable('Activate open tab', 'local', 'navigate', {
    requiredFields: ['tab_id'],
    surfaces: AUTO_BROWSE,
  }),
  open_internal_route: plannable(`Open ${BRAND_NAME} page`, 'local', 'navigate', {
    requiredFields: ['route'],
    surfaces: AUTO_BROWSE,
  }),
  switch_space: plannable('Switch Space', 'local', 'navigate', {
    requiredFields: ['space_id'],
    surfaces: AUTO_BROWSE,
  }),
  dynamic_api: plannable('Run connected API program', 'api'),
  get_stripe_balance: plannable('Stripe balance', 'browser', 'read', {
    connectionDomains: [STRIPE],
    catalog: true,
  }),
  get_stripe_payment_schedule: plannable('Stripe payment schedule', 'browser', 'read', {
    connectionDomains: [STRIPE],
  }),
  get_stripe_transactions: plannable('Stripe transactions', 'browser', 'read', {
    connectionDomains: [STRIPE],
  }),
  play_video: plannable('Play video', 'browser', 'reversible_write', { requiredFields: ['url_or_query'] }),
  play_music: plannable('Play music', 'browser', 'reversible_write', { requiredFields: ['music_query'] }),
  pause_music: plannable('Stop music', 'browser', 'reversible_write', { controlsCurrentPlayer: true }),
  resume_music: plannable('Resume music', 'browser', 'reversible_write', { controlsCurrentPlayer: true }),
  next_music_track: plannable('Next track', 'browser', 'reversible_write', { controlsCurrentPlayer: true }),
  previous_music_track: plannable('Previous track', 'browser', 'reversible_write', {
    controlsCurrentPlayer: true,
  }),
  get_calendar_meetings: plannable('Next meeting', 'browser', 'read'),
  get_external_calendar_meeting: internal('Next external meeting', 'workflow'),
  get_meeting_conversation_context: internal('Previous attendee conversations', 'workflow'),
  research_meeting_participants: internal('Research meeting participants', 'workflow'),
  compose_meeting_brief: internal('Prepare meeting brief', 'workflow'),
  job_search: internal('Job Search', 'workflow', 'read'),
  repurpose_social_content: internal('Repurpose content for social media', 'workflow', 'read'),
  prepare_content_document: internal('Prepare local content', 'workflow', 'read'),
  prepare_wordpress_publish: internal('Preview WordPress post', 'workflow', 'read'),
  publish_wordpress_document: plannable('Publish WordPress post', 'local', 'state_change', { surfaces: ASK }),
  critique_url_ux: internal('Review webpage UX', 'browser', 'read'),
  extract_page_entities: internal('Extract page entities', 'workflow', 'read'),
  research_public_entities: internal('Look up public entity facts', 'workflow', 'read'),
  generate_market_intelligence_report: internal('Generate market intelligence report', 'workflow', 'read'),
  read_google_doc: plannable('Read Google Doc', 'browser', 'read'),
  read_page_content: plannable('Read source page', 'browser', 'read', { sourceCapture: true }),
  edit_google_doc: plannable('Edit Google Doc', 'browser', 'state_change', {
    requiredFields: ['description'],
  }),
  generate_google_doc_image: plannable('Generate image for Google Doc', 'browser', 'state_change', {
    requiredFields: ['description'],
  }),
  generate_image: plannable('Generate image', 'local', 'read', {
    requiredFields: ['description'],
    surfaces: ASK,
    presentation: 'conversation',
  }),
  send_calendar_invite: plannable('Send meeting invite', 'browser', 'sensitive_state_change', {
    requiredFields: ['title', 'attendees', 'startsAt'],
    ownsProviderRouting: true,
  }),
  send_email: plannable('Send email', 'browser', 'sensitive_state_change', {
    requiredFields: ['recipient', 'subject', 'body'],
  }),
  send_email_batch: plannable('Send separate emails', 'api', 'sensitive_state_change'),
  email_chartmogul_revenue_report: plannable(
    'Email ChartMogul revenue report',
    'browser',
    'sensitive_state_change',
    { requiredFields: ['recipient'], connectionDomains: [CHARTMOGUL] },
  ),
  get_chartmogul_revenue_metrics: plannable('Month-to-date revenue metrics', 'browser', 'read', {
    connectionDomains: [CHARTMOGUL],
  }),
  get_chartmogul_customers: plannable('Latest ChartMogul customers', 'browser', 'read', {
    connectionDomains: [CHARTMOGUL],
  }),
  get_jira_sprint_progress: plannable("Yesterday's sprint status", 'jira', 'read', {
    connectionDomains: [JIRA],
  }),
  connected_app_read: internal('Read from a connected app', 'integration', 'read'),
  get_jira_engineering_performance_report: plannable(
    'Last 30 days engineering performance report',
    'jira',
    'read',
    { connectionDomains: [JIRA] },
  ),
  transfer_mercury_money: plannable('Transfer money from Mercury', 'browser', 'sensitive_state_change', {
    requiredFields: ['recipient', 'amount'],
    connectionDomains: [MERCURY],
    catalog: true,
  }),
  create_jira_issue: plannable('File Jira issue', 'jira', 'state_change', {
    requiredFields: ['project', 'summary'],
  }),
  jira_issue_lookup: plannable('Find one Jira issue', 'jira', 'read', { resultCardinalities: ['one'] }),
  list_jira_projects: plannable('List Jira projects', 'jira', 'read', { resultCardinalities: ['many'] }),
  jira_user_invite: plannable('Invite Jira user', 'jira', 'sensitive_state_change', {
    requiredFields: ['email'],
  }),
  jira_user_remove: plannable('Remove Jira access', 'jira', 'sensitive_state_change', {
    requiredFields: ['email'],
  }),
  slack_user_invite: plannable('Invite Slack user', 'slack', 'sensitive_state_change', {
    requiredFields: ['email'],
  }),
  google_workspace_user_create: internal('Create Google Workspace user', 'google_workspace'),
  google_workspace_user_delete: plannable(
    'Remove Google Workspace user',
    'google_workspace',
    'sensitive_state_change',
    { requiredFields: ['email'] },
  ),
  atlassian_user_invite: internal('Invite Atlassian user', 'atlassian'),
  atlassian_user_delete: internal('Remove Atlassian user', 'atlassian'),
  workspace_agent: plannable('Work in local files', 'local_workspace', 'dynamic', {
    requiredFields: ['description', 'cwd'],
  }),
  run_codex_task: plannable('Work with Codex', 'local', 'dynamic', { requiredFields: ['description'] }),
  create_workspace_file: plannable('Create local file', 'local_workspace', 'state_change', {
    requiredFields: ['path', 'content'],
  }),
  save_page_screenshot: plannable('Save page screenshot', 'local_workspace', 'state_change'),
  get_github_pull_request: plannable('Get GitHub pull request', 'local_workspace', 'read', {
    requiredFields: ['pr'],
  }),
  run_workspace_read_command: plannable('Run read-only workspace command', 'local_workspace', 'read', {
    requiredFields: ['command', 'cwd'],
  }),
  slack_user_remove: plannable('Remove Slack user', 'slack', 'sensitive_state_change', {
    requiredFields: ['email'],
  }),
  sandboxed_browser_steps: plannable('Browser workflow', 'browser', 'dynamic', {
    requiredFields: ['url_or_query'],
    acceptsBackendPlan: true,
  }),
  unsupported: plannable('Unsupported task', 'none', 'none'),
};

/** By id. Lists made from it keep its order. */
export const ACTION_DEFINITIONS: ReadonlyMap<string, ActionDefinition> = new Map(
  Object.entries(deepFreeze(definitions)),
);

export const ACTION_CATALOG_SCHEMA_VERSION = 1;

export const PLANNABLE_ACTION_IDS: readonly string[] = Object.freeze(
  [...ACTION_DEFINITIONS].filter(([, { planner }]) => planner).map(([id]) => id),
);

type Details = Omit<ActionDefinition, 'title' | 'planner' | 'executor' | 'effect'>;

function plannable(
  title: string,
  executor: ActionExecutor,
  effect?: ActionEffect,
  details?: Details,
): ActionDefinition {
  return { title, planner: true, executor, ...(effect && { effect }), ...details };
}

function internal(title: string, executor: ActionExecutor, effect?: ActionEffect): ActionDefinition {
  return { title, planner: false, executor, ...(effect && { effect }) };
}
