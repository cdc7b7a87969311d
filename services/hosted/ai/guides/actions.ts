import { isOneOf } from '#shared/checks.ts';
import type { WrittenSource } from '#shared/publishing/contract.ts';
import {
  ACTION_DEFINITIONS,
  type ActionEffect,
  type ActionId,
  type PlannableActionId,
} from '#shared/turns/action-definitions.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { membersNamed } from './form.ts';

/** What an action does to the world, as a plan says it. */
export type Effect = 'none' | 'navigate' | 'read' | 'state_change';

export interface ActionGuide {
  /** What it is for, then the members of its input. */
  readonly told: string;
  /** `depends` when only the request tells whether it changes anything. */
  readonly effect: Effect | 'depends';
}

/** What a plan says of each effect that an action of the catalog has. Without one, only the request tells. */
const PLANNED_EFFECTS: Readonly<Record<ActionEffect, ActionGuide['effect']>> = {
  none: 'none',
  navigate: 'navigate',
  reversible_write: 'navigate',
  read: 'read',
  state_change: 'state_change',
  sensitive_state_change: 'state_change',
  dynamic: 'depends',
};

/** Actions that read nothing but the conversation. */
const OF_CONVERSATION: readonly ActionId[] = ['direct_answer', 'get_current_time', 'export_conversation_pdf'];

/** What a model may plan. */
export type GuidedAction = Exclude<PlannableActionId, 'unsupported'>;

/** Actions that plans are read by. */
export const ANSWER = 'direct_answer' satisfies GuidedAction;
export const BROWSE = 'sandboxed_browser_steps' satisfies GuidedAction;
export const INVITE = 'send_calendar_invite' satisfies GuidedAction;
export const OPEN = 'open_url' satisfies GuidedAction;
export const PROGRAM = 'dynamic_api' satisfies GuidedAction;
export const READ_PAGE = 'read_page_content' satisfies GuidedAction;

/** Names of what an action works with. */
const input = membersNamed<TaskInputs & { readonly service?: string }>;
const written = membersNamed<WrittenSource>;

const JIRA_SITE = `${input('url_or_query')}: the address of the Jira site, only when the person names it.`;

const TOLD: Readonly<Record<GuidedAction, string>> = {
  direct_answer: `Answer or write in words: from general knowledge, the conversation, attached files, the open page or earlier steps. ${input('description')}: only as one of several steps, what to write, in the person’s language.`,
  get_current_time: `Tell the time. ${input('timeZone')}: an IANA name, when another place is meant.`,
  export_conversation_pdf: 'Save the latest answer as a PDF.',
  open_url: `Only open a page, without reading it or doing anything on it. ${input('url_or_query')}: its address, or words to search for. For "open the second source" give ${input('source_number')} instead.`,
  navigate_home: 'Go to the Home screen.',
  open_recent_tasks: 'Show the recent tasks.',
  open_recent_task: `Open one recent task. ${input('task_id')}.`,
  activate_open_tab: `Go to an open tab. ${input('tab_id')}: from openTabs; ${input('page_request')}: what to ask there, if anything.`,
  open_internal_route: `Open a page of the application itself. ${input('route')}: its name.`,
  switch_space: `Switch to another Space. ${input('space_id')}: from spaces.`,
  play_video: `Play a video. ${input('url_or_query')}: its exact address.`,
  play_music: `Play music. ${input('music_query')}: what to play, or the word music when the person names nothing; ${input('music_service')}: youtube_music or spotify.`,
  pause_music: 'Stop what is playing.',
  resume_music: 'Go on playing.',
  next_music_track: 'Skip to the next track.',
  previous_music_track: 'Go back to the previous track.',
  get_browsing_time: `Tell how much time went to which websites. ${input('range')}: today, yesterday, week, last_week, month or last_month.`,
  get_stripe_balance: 'Read the Stripe balance.',
  get_stripe_payment_schedule: 'Read when Stripe pays out.',
  get_stripe_transactions: 'Read the latest Stripe transactions.',
  get_calendar_meetings: `Read meetings. ${input('scope')}: next or day; ${input('dayOffset')}: days after today. It shows only when they are: where, or who comes, is told by a direct_answer that needs it.`,
  read_google_doc: `Read a Google Doc that is open, or whose address is known. ${input('url_or_query')}: its address, or its name as the person says it; nothing for the one that is open.`,
  read_page_content:
    'Read the page or document that is open, as the source of a later step. A question about it is direct_answer.',
  generate_image: `Make a picture. ${input('description')}: what it shows.`,
  get_chartmogul_revenue_metrics: 'Read this month’s revenue.',
  get_chartmogul_customers: 'Read the latest ChartMogul customers.',
  get_jira_sprint_progress: `Tell what happened in the Jira sprint yesterday. ${JIRA_SITE}`,
  get_jira_engineering_performance_report: `Report on engineering over the last 30 days from Jira. ${JIRA_SITE}`,
  jira_issue_lookup: `Tell the title, assignee and status of one Jira issue, and nothing else of it. ${input('url_or_query')}: its link when the person gives one, https://SITE/browse/KEY when they name the site, else its key or words from it.`,
  list_jira_projects: `List the Jira projects. ${JIRA_SITE}`,
  get_github_pull_request: `Read a GitHub pull request. ${input('pr')}: its link or number.`,
  run_workspace_read_command: `Run git, gh, rg, ls or pwd to read something, without shell syntax. ${input('command', 'cwd')}.`,
  publish_wordpress_document: `Publish a text on WordPress. ${input('source')}: a record of ${written('title')} and ${written('body')}, which is the text itself as Markdown, without the title; ${input('status')}: publish or draft, when the person says or has said which; ${input('connectionId')}: the name or address of the blog, when the person names one. Leave source out only for the post that was saved last in this conversation: an answer that was none needs its text there. Of one that an automation has put before the person, give title and body again as they were shown. To change the text of that one, or to keep the headings and lists of a page that was read, let a direct_answer step write it first. It changes no post that is public: a corrected text becomes another one beside it. It publishes words alone, at once: no picture from here, category or set time.`,
  edit_google_doc: `Change a Google Doc. ${input('description')}: the change, with any text that the person gave for it or was shown; ${input('url_or_query')}: its address, or its name as the person says it; nothing for the one that is open.`,
  generate_google_doc_image: `Put a new picture into a Google Doc. ${input('description')}: what it shows; ${input('url_or_query')}: its address, or its name as the person says it; nothing for the one that is open.`,
  send_calendar_invite: `Invite people to a meeting. ${input('title', 'attendees')}: email addresses, or "me" for an appointment in the person’s own calendar; ${input('startsAt')}: ISO time, ${input('timeZone')}: an IANA name, when another place’s time is meant; ${input('durationMinutes', 'description')}: what the guests read; ${input('addGoogleMeet')}. It moves or changes no meeting that was sent: a new time becomes a second meeting beside it. It makes one meeting, never a series such as every Monday.`,
  send_email: `Send one email. It has no Cc: whoever gets a copy gets an email of their own. No file goes with it: a request to mail one can’t be done, but its text can stand in the body. ${input('recipient', 'subject', 'body')}.`,
  send_email_batch: `Send separate emails, without files. ${input('messages')}: a list of ${input('recipient', 'subject')} and ${input('body')}. For every address in a Google Sheet: ${input('subject', 'body', 'url_or_query', 'emailColumn')}; all of them get the same text, in which no name is filled in; ${input('messages')} beside it are for people who aren’t in the sheet. When only some of its rows are meant, such as those who said yes, plan only a direct_answer that names their addresses and asks whether to mail them; ${input('messages')} are for the next turn.`,
  email_chartmogul_revenue_report: `Email the ChartMogul revenue report. ${input('recipient')}.`,
  transfer_mercury_money: `Transfer money from Mercury. ${input('recipient', 'amount')}.`,
  create_jira_issue: `File a Jira issue. ${input('project')}: its key; ${input('summary', 'description')}; ${input('issueType')}: such as Bug, when the person says so. ${JIRA_SITE}`,
  jira_user_invite: `Invite somebody to Jira. ${input('email')}. ${JIRA_SITE}`,
  jira_user_remove: `Take Jira access from somebody. ${input('email')}. ${JIRA_SITE}`,
  slack_user_invite: `Invite somebody to Slack. ${input('email')}.`,
  slack_user_remove: `Remove somebody from Slack. ${input('email')}.`,
  google_workspace_user_delete: `Remove somebody from Google Workspace. ${input('email')}.`,
  create_workspace_file: `Create a local text file, never one of Word, Excel or PDF: a table is a .csv. ${input('path')}: relative, unless the person names a folder; ${input('content')}; ${input('overwrite')}: true only when the person says so.`,
  save_page_screenshot: 'Save a picture of the page that is open.',
  handoff_to_ask: `Ask about the page that is open. ${input('page_request')}: the question.`,
  dynamic_api: `Read or change something through a connected API, or one whose address and key are in the message. ${input('service')} and ${input('description')}.`,
  workspace_agent: `Work with local files. ${input('description')}: the work; ${input('cwd')}: the folder, or . for your own workspace.`,
  run_codex_task: `Hand programming work to Codex. ${input('description')}; ${input('cwd')}: only when the person names the folder by its full path.`,
  sandboxed_browser_steps: `Work on a website or in a connected app: look something up, fill in, click through. ${input('url_or_query')}: the address to start from, or words to search the web for when you know none, or nothing for the page that is open; ${input('description')}: the whole work, with every detail that the person gave; ${input('sends')}: whether it ends by sending a form, a message or an order, true or false; signing in is none. One step can send one thing. ${input('visual')}: true only when what is to be read is drawn, such as a chart or a map, and stands on that one site.`,
};

/** What the planner is told of each action. The application offers some of these at a time. */
export const ACTION_GUIDES: ReadonlyMap<string, ActionGuide> = new Map(
  Object.entries(TOLD).map(([action, told]) => [action, { told, effect: plannedEffect(action) }]),
);

export function isGuided(action: string): action is GuidedAction {
  return ACTION_GUIDES.has(action);
}

function plannedEffect(action: string): ActionGuide['effect'] {
  if (isOneOf(action, OF_CONVERSATION)) return 'none';
  return PLANNED_EFFECTS[ACTION_DEFINITIONS.get(action)?.effect ?? 'dynamic'];
}
