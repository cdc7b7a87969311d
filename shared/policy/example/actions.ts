import type { ActionId, EmailBatchField, RequiredFields } from '../../turns/action-definitions.ts';

/** The texts that start an action when nothing was typed. */
export const actionCommands = {
  get_calendar_meetings: 'What is my next meeting?',
  get_stripe_balance: 'What is my Stripe balance?',
  get_stripe_payment_schedule: 'When is my next Stripe payout?',
  get_stripe_transactions: 'Show my latest Stripe transactions',
  get_chartmogul_revenue_metrics: 'Show this month’s revenue',
  get_chartmogul_customers: 'Show our latest customers',
  get_jira_sprint_progress: 'What happened in our sprint yesterday?',
  get_jira_engineering_performance_report: 'How did engineering do in the last 30 days?',
  list_jira_projects: 'List my Jira projects',
} satisfies Partial<Record<ActionId, string>>;

const WHOSE_ADDRESS = 'What is their email address?';

/** One for every field that an action can lack. Without it the task fails instead of asking. */
type Questions = {
  readonly [Id in keyof RequiredFields]: Readonly<Record<RequiredFields[Id], string>>;
} & { readonly send_email_batch: Readonly<Record<EmailBatchField, string>> };

export const actionClarifications = {
  schemaVersion: 1,
  actions: {
    open_recent_task: { task_id: 'Which task should I open?' },
    handoff_to_ask: { page_request: 'What would you like to know about this page?' },
    activate_open_tab: { tab_id: 'Which tab should I go to?' },
    open_internal_route: { route: 'Which page should I open?' },
    switch_space: { space_id: 'Which Space should I switch to?' },
    play_video: { url_or_query: 'Which video would you like to watch?' },
    play_music: { music_query: 'What would you like to listen to?' },
    edit_google_doc: { description: 'What should I change in the document?' },
    generate_google_doc_image: { description: 'What should the image show?' },
    generate_image: { description: 'What should the image show?' },
    send_calendar_invite: {
      title: 'What is the meeting about?',
      attendees: 'Who should I invite? Please give me their email addresses.',
      startsAt: 'When should the meeting start?',
    },
    send_email: {
      recipient: 'Who should I send it to?',
      subject: 'What should the subject be?',
      body: 'What should the email say?',
    },
    send_email_batch: {
      messages: 'Which emails should I send, and to whom?',
      subject: 'What should the subject be?',
      body: 'What should the emails say?',
      url_or_query: 'Which spreadsheet lists the people to write to?',
      emailColumn: 'Which column holds the email addresses?',
    },
    email_chartmogul_revenue_report: { recipient: 'Who should get the revenue report?' },
    transfer_mercury_money: {
      recipient: 'Who should the money go to?',
      amount: 'How much should I transfer?',
    },
    create_jira_issue: {
      project: 'Which Jira project is it for?',
      summary: 'What is the issue, in one line?',
    },
    jira_user_invite: { email: WHOSE_ADDRESS },
    jira_user_remove: { email: WHOSE_ADDRESS },
    slack_user_invite: { email: WHOSE_ADDRESS },
    slack_user_remove: { email: WHOSE_ADDRESS },
    google_workspace_user_delete: { email: WHOSE_ADDRESS },
    workspace_agent: {
      description: 'What should I do with your files?',
      cwd: 'Which folder should I work in?',
    },
    run_codex_task: { description: 'What should I hand over to Codex?' },
    create_workspace_file: {
      path: 'Where should I save the file?',
      content: 'What should the file contain?',
    },
    get_github_pull_request: { pr: 'Which pull request do you mean? A link or a number will do.' },
    run_workspace_read_command: {
      command: 'Which command should I run?',
      cwd: 'Which folder should I run it in?',
    },
    sandboxed_browser_steps: { url_or_query: 'Which website should I use?' },
  } satisfies Questions,
  calendarInviteCombined: {
    fieldLabels: {
      title: 'what the meeting is about',
      attendees: 'who to invite',
      startsAt: 'when it starts',
    },
    prompt: 'To send the invite I still need to know {{fields}}.',
  },
};

export const analyticsTaxonomy = {
  actions: {
    direct_answer: { capability: 'browser_and_research' },
    open_url: { capability: 'browser_and_research' },
    sandboxed_browser_steps: { capability: 'browser_and_research' },
    get_calendar_meetings: { capability: 'calendar', application: 'google_calendar' },
    send_calendar_invite: { capability: 'calendar', application: 'google_calendar' },
    send_email: { capability: 'communication', application: 'gmail' },
    send_email_batch: { capability: 'communication', application: 'gmail' },
    slack_user_invite: { capability: 'communication', application: 'slack' },
    slack_user_remove: { capability: 'communication', application: 'slack' },
    read_google_doc: { capability: 'documents', application: 'google_docs' },
    edit_google_doc: { capability: 'documents', application: 'google_docs' },
    get_stripe_balance: { capability: 'finance', application: 'stripe' },
    get_stripe_payment_schedule: { capability: 'finance', application: 'stripe' },
    get_stripe_transactions: { capability: 'finance', application: 'stripe' },
    get_chartmogul_revenue_metrics: { capability: 'finance', application: 'chartmogul' },
    transfer_mercury_money: { capability: 'finance', application: 'mercury' },
    create_jira_issue: { capability: 'project_management', application: 'jira' },
    jira_issue_lookup: { capability: 'project_management', application: 'jira' },
    list_jira_projects: { capability: 'project_management', application: 'jira' },
    play_music: { capability: 'media' },
    play_video: { capability: 'media' },
    workspace_agent: { capability: 'local_workspace' },
    create_workspace_file: { capability: 'local_workspace' },
  } satisfies Partial<Record<ActionId, { readonly capability: string; readonly application?: string }>>,
  reasons: {
    permission_required: 'approval_required',
    login_required: 'authentication_required',
    authentication_required: 'authentication_required',
    missing_input: 'missing_input',
    unsupported: 'unsupported',
    timeout: 'timeout',
    verification_failed: 'verification_failed',
  },
  domains: [
    { domain: 'mail.google.com', includeSubdomains: false, application: 'gmail' },
    { domain: 'calendar.google.com', includeSubdomains: false, application: 'google_calendar' },
    { domain: 'docs.google.com', includeSubdomains: false, application: 'google_docs' },
    { domain: 'drive.google.com', includeSubdomains: false, application: 'google_drive' },
    { domain: 'atlassian.net', includeSubdomains: true, application: 'jira' },
    { domain: 'slack.com', includeSubdomains: true, application: 'slack' },
    { domain: 'stripe.com', includeSubdomains: true, application: 'stripe' },
    { domain: 'chartmogul.com', includeSubdomains: true, application: 'chartmogul' },
    { domain: 'mercury.com', includeSubdomains: true, application: 'mercury' },
    { domain: 'spotify.com', includeSubdomains: true, application: 'spotify' },
    { domain: 'youtube.com', includeSubdomains: true, application: 'youtube' },
  ],
};
