import { BRAND_NAME } from '../brand-config.ts';
import { deepFreeze } from '../deep-freeze.ts';
import { SITE_URL_HOSTS } from '../policy/site-url-contract.ts';

/** One thing that the agent can do. */
export type ActionDefinition = ActionFacts & ActionConsequences;

interface ActionFacts {
  readonly title: string;
  /** Whether the hosted planner may choose it. What it may not is reached through skills and workflows. */
  readonly planner: boolean;
  readonly executor: ActionExecutor;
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
  /** Guests and colleagues read its `description`: it holds what was written for them, never the request. */
  readonly readByOthers?: true;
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

/** What it does outside the application. Unless that is harmless, it says how the user approves it. */
type ActionConsequences =
  | { readonly effect: HarmlessEffect; readonly approval?: undefined }
  | { readonly effect?: GraveEffect; readonly approval: ActionApproval };

type HarmlessEffect = 'read' | 'navigate' | 'reversible_write' | 'none';

/** `dynamic` is only known once it runs. */
type GraveEffect = 'state_change' | 'sensitive_state_change' | 'dynamic';

export type ActionEffect = HarmlessEffect | GraveEffect;

/**
 * Whether an approval may be kept for the next time: `always` asks each time, for what can't be taken back;
 * `each_change` does so when this time it changes something; `rememberable` leaves it to the user.
 */
export type ActionApproval = 'always' | 'each_change' | 'rememberable';

export type ActionSurface = 'chat' | 'website_ask' | 'auto_browse';

const ASK = ['chat', 'website_ask'] as const;
const AUTO_BROWSE = ['auto_browse'] as const;

const STRIPE = SITE_URL_HOSTS.stripeHome;
const CHARTMOGUL = SITE_URL_HOSTS.chartmogulReports;
const MERCURY = SITE_URL_HOSTS.mercuryTransfer;
const JIRA = 'atlassian.net';

const definitions = {
  direct_answer: plannable('Direct answer', 'direct', { effect: 'read' }),
  get_current_time: plannable('Current time', 'local', { effect: 'read', presentation: 'conversation' }),
  get_browsing_time: plannable('Browsing time', 'local', {
    effect: 'read',
    surfaces: ['chat'],
    presentation: 'conversation',
  }),
  export_conversation_pdf: plannable('Save response as PDF', 'local', {
    effect: 'read',
    presentation: 'conversation',
  }),
  open_url: plannable('Open page', 'browser', { effect: 'navigate' }),
  navigate_home: plannable('Go to Home', 'local', { effect: 'navigate', surfaces: AUTO_BROWSE }),
  open_recent_tasks: plannable('Open recent tasks', 'local', { effect: 'navigate', surfaces: AUTO_BROWSE }),
  open_recent_task: plannable('Open recent task', 'local', {
    effect: 'navigate',
    requiredFields: ['task_id'],
    surfaces: AUTO_BROWSE,
  }),
  handoff_to_ask: plannable('Ask active page', 'local', {
    effect: 'dynamic',
    approval: 'rememberable',
    requiredFields: ['page_request'],
    surfaces: AUTO_BROWSE,
  }),
  activate_open_tab: plannable('Activate open tab', 'local', {
    effect: 'navigate',
    requiredFields: ['tab_id'],
    surfaces: AUTO_BROWSE,
  }),
  open_internal_route: plannable(`Open ${BRAND_NAME} page`, 'local', {
    effect: 'navigate',
    requiredFields: ['route'],
    surfaces: AUTO_BROWSE,
  }),
  switch_space: plannable('Switch Space', 'local', {
    effect: 'navigate',
    requiredFields: ['space_id'],
    surfaces: AUTO_BROWSE,
  }),
  dynamic_api: plannable('Run connected API program', 'api', { approval: 'always' }),
  get_stripe_balance: plannable('Stripe balance', 'browser', {
    effect: 'read',
    connectionDomains: [STRIPE],
    catalog: true,
  }),
  get_stripe_payment_schedule: plannable('Stripe payment schedule', 'browser', {
    effect: 'read',
    connectionDomains: [STRIPE],
  }),
  get_stripe_transactions: plannable('Stripe transactions', 'browser', {
    effect: 'read',
    connectionDomains: [STRIPE],
  }),
  play_video: plannable('Play video', 'browser', {
    effect: 'reversible_write',
    requiredFields: ['url_or_query'],
  }),
  play_music: plannable('Play music', 'browser', {
    effect: 'reversible_write',
    requiredFields: ['music_query'],
  }),
  pause_music: plannable('Stop music', 'browser', {
    effect: 'reversible_write',
    controlsCurrentPlayer: true,
  }),
  resume_music: plannable('Resume music', 'browser', {
    effect: 'reversible_write',
    controlsCurrentPlayer: true,
  }),
  next_music_track: plannable('Next track', 'browser', {
    effect: 'reversible_write',
    controlsCurrentPlayer: true,
  }),
  previous_music_track: plannable('Previous track', 'browser', {
    effect: 'reversible_write',
    controlsCurrentPlayer: true,
  }),
  get_calendar_meetings: plannable('Next meeting', 'browser', { effect: 'read' }),
  get_external_calendar_meeting: internal('Next external meeting', 'workflow', { approval: 'rememberable' }),
  get_meeting_conversation_context: internal('Previous attendee conversations', 'workflow', {
    approval: 'rememberable',
  }),
  research_meeting_participants: internal('Research meeting participants', 'workflow', {
    approval: 'rememberable',
  }),
  compose_meeting_brief: internal('Prepare meeting brief', 'workflow', { approval: 'rememberable' }),
  job_search: internal('Job Search', 'workflow', { effect: 'read' }),
  repurpose_social_content: internal('Repurpose content for social media', 'workflow', { effect: 'read' }),
  prepare_content_document: internal('Prepare local content', 'workflow', { effect: 'read' }),
  prepare_wordpress_publish: internal('Preview WordPress post', 'workflow', { effect: 'read' }),
  publish_wordpress_document: plannable('Publish WordPress post', 'local', {
    effect: 'state_change',
    approval: 'always',
    surfaces: ASK,
  }),
  critique_url_ux: internal('Review webpage UX', 'browser', { effect: 'read' }),
  extract_page_entities: internal('Extract page entities', 'workflow', { effect: 'read' }),
  research_public_entities: internal('Look up public entity facts', 'workflow', { effect: 'read' }),
  generate_market_intelligence_report: internal('Generate market intelligence report', 'workflow', {
    effect: 'read',
  }),
  read_google_doc: plannable('Read Google Doc', 'browser', { effect: 'read' }),
  read_page_content: plannable('Read source page', 'browser', { effect: 'read', sourceCapture: true }),
  edit_google_doc: plannable('Edit Google Doc', 'browser', {
    effect: 'state_change',
    approval: 'rememberable',
    requiredFields: ['description'],
  }),
  generate_google_doc_image: plannable('Generate image for Google Doc', 'browser', {
    effect: 'state_change',
    approval: 'always',
    requiredFields: ['description'],
  }),
  generate_image: plannable('Generate image', 'local', {
    effect: 'read',
    requiredFields: ['description'],
    surfaces: ASK,
    presentation: 'conversation',
  }),
  send_calendar_invite: plannable('Send meeting invite', 'browser', {
    effect: 'sensitive_state_change',
    approval: 'always',
    requiredFields: ['title', 'attendees', 'startsAt'],
    readByOthers: true,
    ownsProviderRouting: true,
  }),
  send_email: plannable('Send email', 'browser', {
    effect: 'sensitive_state_change',
    approval: 'always',
    requiredFields: ['recipient', 'subject', 'body'],
  }),
  send_email_batch: plannable('Send separate emails', 'api', {
    effect: 'sensitive_state_change',
    approval: 'always',
  }),
  email_chartmogul_revenue_report: plannable('Email ChartMogul revenue report', 'browser', {
    effect: 'sensitive_state_change',
    approval: 'always',
    requiredFields: ['recipient'],
    connectionDomains: [CHARTMOGUL],
  }),
  get_chartmogul_revenue_metrics: plannable('Month-to-date revenue metrics', 'browser', {
    effect: 'read',
    connectionDomains: [CHARTMOGUL],
  }),
  get_chartmogul_customers: plannable('Latest ChartMogul customers', 'browser', {
    effect: 'read',
    connectionDomains: [CHARTMOGUL],
  }),
  get_jira_sprint_progress: plannable("Yesterday's sprint status", 'jira', {
    effect: 'read',
    connectionDomains: [JIRA],
  }),
  connected_app_read: internal('Read from a connected app', 'integration', { effect: 'read' }),
  get_jira_engineering_performance_report: plannable('Last 30 days engineering performance report', 'jira', {
    effect: 'read',
    connectionDomains: [JIRA],
  }),
  transfer_mercury_money: plannable('Transfer money from Mercury', 'browser', {
    effect: 'sensitive_state_change',
    approval: 'always',
    requiredFields: ['recipient', 'amount'],
    connectionDomains: [MERCURY],
    catalog: true,
  }),
  create_jira_issue: plannable('File Jira issue', 'jira', {
    effect: 'state_change',
    approval: 'always',
    requiredFields: ['project', 'summary'],
    readByOthers: true,
  }),
  jira_issue_lookup: plannable('Find one Jira issue', 'jira', {
    effect: 'read',
    resultCardinalities: ['one'],
  }),
  list_jira_projects: plannable('List Jira projects', 'jira', {
    effect: 'read',
    resultCardinalities: ['many'],
  }),
  jira_user_invite: plannable('Invite Jira user', 'jira', {
    effect: 'sensitive_state_change',
    approval: 'always',
    requiredFields: ['email'],
  }),
  jira_user_remove: plannable('Remove Jira access', 'jira', {
    effect: 'sensitive_state_change',
    approval: 'always',
    requiredFields: ['email'],
  }),
  slack_user_invite: plannable('Invite Slack user', 'slack', {
    effect: 'sensitive_state_change',
    approval: 'always',
    requiredFields: ['email'],
  }),
  google_workspace_user_create: internal('Create Google Workspace user', 'google_workspace', {
    approval: 'always',
  }),
  google_workspace_user_delete: plannable('Remove Google Workspace user', 'google_workspace', {
    effect: 'sensitive_state_change',
    approval: 'always',
    requiredFields: ['email'],
  }),
  atlassian_user_invite: internal('Invite Atlassian user', 'atlassian', { approval: 'always' }),
  atlassian_user_delete: internal('Remove Atlassian user', 'atlassian', { approval: 'always' }),
  workspace_agent: plannable('Work in local files', 'local_workspace', {
    effect: 'dynamic',
    approval: 'always',
    requiredFields: ['description', 'cwd'],
  }),
  run_codex_task: plannable('Work with Codex', 'local', {
    effect: 'dynamic',
    approval: 'always',
    requiredFields: ['description'],
  }),
  create_workspace_file: plannable('Create local file', 'local_workspace', {
    effect: 'state_change',
    approval: 'always',
    requiredFields: ['path', 'content'],
  }),
  save_page_screenshot: plannable('Save page screenshot', 'local_workspace', {
    effect: 'state_change',
    approval: 'always',
  }),
  get_github_pull_request: plannable('Get GitHub pull request', 'local_workspace', {
    effect: 'read',
    requiredFields: ['pr'],
  }),
  run_workspace_read_command: plannable('Run read-only workspace command', 'local_workspace', {
    effect: 'read',
    requiredFields: ['command', 'cwd'],
  }),
  slack_user_remove: plannable('Remove Slack user', 'slack', {
    effect: 'sensitive_state_change',
    approval: 'always',
    requiredFields: ['email'],
  }),
  sandboxed_browser_steps: plannable('Browser workflow', 'browser', {
    effect: 'dynamic',
    approval: 'each_change',
    requiredFields: ['url_or_query'],
    acceptsBackendPlan: true,
  }),
  unsupported: plannable('Unsupported task', 'none', { effect: 'none' }),
};

export type ActionId = keyof typeof definitions;

/** What the hosted planner may choose. */
export type PlannableActionId = {
  [Id in ActionId]: (typeof definitions)[Id]['planner'] extends true ? Id : never;
}[ActionId];

/** What the task of each action must say before it runs, by the ids of those that need anything. */
export type RequiredFields = {
  readonly [Id in ActionId as [FieldOf<Id>] extends [never] ? never : Id]: FieldOf<Id>;
};
type FieldOf<Id extends ActionId> = NonNullable<(typeof definitions)[Id]['requiredFields']>[number];

/** What a task of separate emails can lack: the messages, or what they are made from. */
export type EmailBatchField = 'messages' | 'subject' | 'body' | 'url_or_query' | 'emailColumn';

/** What only a spoken command can mean. */
export type SpokenOnlyId = {
  [Id in ActionId]: NonNullable<(typeof definitions)[Id]['surfaces']>[number] extends 'auto_browse'
    ? Id
    : never;
}[ActionId];

/** Steps that ask for approval under a name of their own, because no plan names them. */
const stepApprovals = {
  workspace_apply_patch: 'always',
  workspace_run_command: 'always',
  workspace_write_file: 'always',
  dynamic_api_code: 'always',
  connected_provider_action: 'rememberable',
  chrome_profile_import: 'rememberable',
} as const satisfies Readonly<Record<string, ActionApproval>>;

/** Whatever the user can be asked to approve. */
export type ApprovableId = ActionId | keyof typeof stepApprovals;

/** By id. Lists made from it keep its order. */
export const ACTION_DEFINITIONS: ReadonlyMap<string, ActionDefinition> = new Map(
  Object.entries(deepFreeze(definitions)),
);

export function isActionId(id: string): id is ActionId {
  return ACTION_DEFINITIONS.has(id);
}

const STEP_APPROVALS: ReadonlyMap<string, ActionApproval> = new Map(Object.entries(stepApprovals));

/** Undefined for what is harmless, or what nobody here knows. */
export function approvalOf(id: string): ActionApproval | undefined {
  return STEP_APPROVALS.get(id) ?? ACTION_DEFINITIONS.get(id)?.approval;
}

export function isReadByOthers(action: unknown): boolean {
  return typeof action === 'string' && ACTION_DEFINITIONS.get(action)?.readByOthers === true;
}

export const ACTION_CATALOG_SCHEMA_VERSION = 1;

export const PLANNABLE_ACTION_IDS: readonly PlannableActionId[] = Object.freeze(
  [...ACTION_DEFINITIONS].filter(([, { planner }]) => planner).map(([id]) => id as PlannableActionId),
);

type Details<Field, Surface> = Omit<
  ActionFacts,
  'title' | 'planner' | 'executor' | 'requiredFields' | 'surfaces'
> &
  ActionConsequences & { readonly requiredFields?: readonly Field[]; readonly surfaces?: readonly Surface[] };

function plannable<Field extends string = never, Surface extends ActionSurface = ActionSurface>(
  title: string,
  executor: ActionExecutor,
  details: Details<Field, Surface>,
) {
  return { title, planner: true, executor, ...details } as const;
}

function internal<Field extends string = never>(
  title: string,
  executor: ActionExecutor,
  details: Details<Field, ActionSurface>,
) {
  return { title, planner: false, executor, ...details } as const;
}
