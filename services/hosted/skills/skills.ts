// The skills that the policy publishes. A desktop admits one only when it has an execution contract for its id.
import type { KnownSkillId } from '#shared/catalog/known-ids.ts';
import type { NumberInput, TextInput } from '#shared/catalog/workflow-input-display.ts';
import type { None } from '#shared/contracts/contracts.ts';
import { READABLE_APPS } from '#shared/policy/example/example-policy.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { SkillInputs, SkillOutputs } from '#shared/skills/skill-values.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';

/**
 * `more` cannot replace the type or the title, as its own type leaves them out. `text('To', {
 * format: 'email' })` gives { type: 'string', title: 'To', format: 'email' }.
 */
const text = (title: string, more: Omit<TextInput, 'type' | 'title'> = {}) => ({
  type: 'string' as const,
  title,
  ...more,
});
/**
 * The schema does not say what the members look like. Where that matters the title tells it, as in
 * 'Messages, each with recipient, subject and body'.
 */
const list = (title: string) => ({ type: 'array' as const, title });
const record = (title: string) => ({ type: 'object' as const, title });

/**
 * Numbers have no helper of their own and are written out where they are used, with their minimum
 * and default.
 */
type Field = TextInput | NumberInput | { readonly type: 'array' | 'object'; readonly title: string };

/** A record of values that goes into a skill or comes out of it. */
interface Fields<Name extends string> {
  readonly type: 'object';
  readonly properties: Readonly<Record<string, unknown>>;
  /**
   * Also the one place where the type keeps `Name`, because `properties` is typed loosely. The
   * comparison in `Details` works through this member.
   */
  readonly required: readonly Name[];
}

/**
 * `Name` is inferred from the properties and so covers every field, not just the required ones.
 * That lets `Details` refuse an unknown field even if it is optional. `NoInfer` keeps the required
 * names from adding to it: each must be one of the fields.
 */
function fields<Name extends string>(
  properties: { readonly [Each in Name]: Field },
  ...required: NoInfer<Name>[]
): Fields<Name> {
  return { type: 'object', properties, required };
}

/**
 * The parts of a manifest that several skills can share by spreading. The id, name and action are
 * left out because they are arguments of `skill`, and the schemas because `Details` types them
 * more narrowly.
 */
type Facts = Partial<Omit<SkillManifest, 'id' | 'name' | 'action' | 'inputSchema' | 'outputSchema'>>;

const OURS = { provider: 'orvan_broker', executionPreference: ['api'] } satisfies Facts;
/**
 * A skill that does not spread this, or set the field itself, has no `composerVisible` in its
 * manifest at all.
 */
const STEP = { composerVisible: false } satisfies Facts;
/**
 * The preference for 'api' is a starting point. A skill that can go other ways writes its own list
 * after the spread, which replaces this one whole: the sprint skill ends up with ['api', 'mcp',
 * 'browser'].
 */
const JIRA = {
  provider: 'jira',
  domains: ['atlassian.net'],
  executionPreference: ['api'],
  api: { credentialService: 'jira' },
} satisfies Facts;
/**
 * Has no domains, since they differ by app; the two constants that build on it add theirs.
 */
const GOOGLE = {
  provider: 'google_workspace',
  executionPreference: ['api', 'browser'],
  api: { credentialService: 'google_workspace' },
} satisfies Facts;
const CALENDAR = { ...GOOGLE, domains: ['calendar.google.com'] } satisfies Facts;
/**
 * The risk is part of this constant, so whatever spreads it counts as changing something.
 * `CALENDAR` sets none, because most of its skills only read; the invitation states its own.
 */
const GMAIL = { ...GOOGLE, domains: ['mail.google.com'], risk: 'state_change' } satisfies Facts;
/**
 * Already contains `STEP`, so its skills need not spread that again.
 */
const WORDPRESS = { ...STEP, provider: 'wordpress', executionPreference: ['api'] } satisfies Facts;

/**
 * The output of the external meeting skill and the input of the two skills that follow it in the
 * meeting brief. Using one object for both keeps the names alike, which the references in
 * catalogs.ts rely on.
 */
const meeting = { meeting: record('Meeting'), externalAttendees: list('Attendees from outside') };
/**
 * Shared so that values travel under one name: preparing a draft returns `documentId` and
 * `revision`, the preview takes these fields and returns them with a `connectionRevision`, and
 * publishing takes them all.
 */
const post = {
  connectionId: text('Blog', { format: 'publishing-connection', connectionProvider: 'wordpress' }),
  documentId: text('Draft'),
  revision: text('Revision'),
  status: text('Status', { enum: ['publish', 'draft'] }),
};

interface Details<Action extends ActionId> extends Facts {
  /**
   * Every skill draws its input names from the same vocabulary. Only names are compared here, not
   * whether a field is a text or a list.
   */
  readonly inputSchema?: Fields<keyof SkillInputs>;
  /**
   * Output names must be those of this very action. For an action without an entry in
   * `SkillOutputs` the type comes down to never, so a schema with any field is refused until the
   * entry is added.
   */
  readonly outputSchema?: Fields<
    Action extends keyof SkillOutputs ? keyof SkillOutputs[Action] & string : never
  >;
}

/**
 * The return type is left to inference so that each id stays a literal type. With a plain string
 * in its place, `SkillId` would accept any text, and the workflows could name skills that do not
 * exist.
 */
function skill<const Id extends string, Action extends ActionId>(
  id: Id,
  name: string,
  action: Action,
  details: Details<Action>,
) {
  const runtimeCompatibility = { min: 'desktop-0.1.0' };
  // `details` comes last and replaces the defaults. 'gmail.send' gets the domain and
  // 'state_change' from `GMAIL`, while 'orvan.job-search' sets neither and keeps an empty list of
  // domains and read_only. The id, name and action cannot be replaced this way, as `Details` has
  // no such members.
  return {
    schemaVersion: 1,
    id,
    name,
    action,
    risk: 'read_only',
    domains: [],
    runtimeCompatibility,
    ...details,
  };
}

/**
 * A new skill that changes something outside must set `risk` itself or take it from a shared
 * constant, since the default is read_only. Spreads come first in each entry, so that what is
 * written after them counts. The array has no type annotation on purpose of the types below: one
 * with a plain string as id would lose the literal ids.
 */
export const nativeSkills = [
  skill('jira.sprint.yesterday', 'Yesterday in the sprint', 'get_jira_sprint_progress', {
    ...JIRA,
    executionPreference: ['api', 'mcp', 'browser'],
  }),
  skill('jira.report.engineering', 'Jira report', 'get_jira_engineering_performance_report', {
    ...JIRA,
    inputSchema: fields({
      project: text('Project'),
      reportInstructions: text('What the report should show'),
      scoreWeights: record('Weight of each metric, in percent'),
    }),
  }),
  skill('jira.issue.lookup', 'Find a Jira issue', 'jira_issue_lookup', {
    ...JIRA,
    executionPreference: ['mcp', 'api'],
    inputSchema: fields({ query: text('Key or words of the issue') }, 'query'),
  }),
  skill('jira.projects.list', 'List Jira projects', 'list_jira_projects', {
    ...JIRA,
    executionPreference: ['mcp', 'api'],
  }),
  skill('jira.issue.create', 'File a Jira issue', 'create_jira_issue', {
    ...JIRA,
    risk: 'state_change',
    inputSchema: fields(
      {
        project: text('Project'),
        summary: text('Summary'),
        description: text('Description'),
        issueType: text('Type'),
      },
      'project',
      'summary',
    ),
  }),
  skill('jira.user.invite', 'Invite somebody to Jira', 'jira_user_invite', {
    ...JIRA,
    risk: 'state_change',
    inputSchema: fields({ email: text('Email', { format: 'email' }) }, 'email'),
  }),
  skill('chartmogul.revenue.current-month', 'Revenue of this month', 'get_chartmogul_revenue_metrics', {
    provider: 'chartmogul',
    domains: ['app.chartmogul.com'],
    executionPreference: ['browser'],
    browserWorkflow: { url: 'https://app.chartmogul.com/' },
  }),

  skill('google.calendar.meetings', 'Meetings of a day', 'get_calendar_meetings', {
    ...CALENDAR,
    inputSchema: fields({
      scope: text('The whole day, or the next meeting', { enum: ['day', 'next'], default: 'day' }),
      dayOffset: { type: 'integer', title: 'Days after today', minimum: 0, default: 0 },
    }),
    outputSchema: fields({ meetings: list('Meetings') }),
  }),
  skill(
    'google.calendar.external-meeting',
    'Next meeting with people from outside',
    'get_external_calendar_meeting',
    {
      ...CALENDAR,
      ...STEP,
      inputSchema: fields({ internalDomains: list('Domains of your own organisation') }),
      outputSchema: fields(meeting),
    },
  ),
  skill('google.calendar.invite', 'Send a meeting invitation', 'send_calendar_invite', {
    ...CALENDAR,
    risk: 'state_change',
    inputSchema: fields(
      {
        title: text('Title'),
        attendees: text('Guests'),
        startsAt: text('Start'),
        durationMinutes: { type: 'integer', title: 'Minutes', minimum: 1, default: 30 },
        timeZone: text('Time zone'),
        description: text('Description'),
      },
      'title',
      'attendees',
      'startsAt',
    ),
  }),
  skill('gmail.send', 'Send an email', 'send_email', {
    ...GMAIL,
    inputSchema: fields(
      { recipient: text('To', { format: 'email' }), subject: text('Subject'), body: text('Text') },
      'recipient',
      'subject',
      'body',
    ),
  }),
  skill('gmail.send-batch', 'Send separate emails', 'send_email_batch', {
    ...GMAIL,
    ...STEP,
    executionPreference: ['api'],
    inputSchema: fields({ messages: list('Messages, each with recipient, subject and body') }, 'messages'),
  }),
  skill('orvan.connected-app.read', 'Read from a connected app', 'connected_app_read', {
    ...STEP,
    provider: 'connected_apps',
    executionPreference: ['mcp'],
    inputSchema: fields(
      { service: text('App', { enum: READABLE_APPS }), instructions: text('What to read') },
      'service',
      'instructions',
    ),
  }),

  skill('orvan.page.ux-review', 'Review the design of a page', 'critique_url_ux', {
    ...STEP,
    executionPreference: ['browser'],
    inputSchema: fields(
      {
        url: text('Page', { format: 'uri' }),
        reviewGoal: text('What to look at'),
        targetAudience: text('Audience'),
      },
      'url',
    ),
    outputSchema: fields({ summary: text('Summary'), issues: list('Issues'), nextSteps: list('Next steps') }),
  }),
  skill('orvan.page.extract-entities', 'Extract what a page lists', 'extract_page_entities', {
    ...OURS,
    ...STEP,
    inputSchema: fields(
      { request: text('What to extract'), page: record('Page'), entitySchema: record('Fields of each') },
      'request',
      'page',
    ),
    outputSchema: fields({ entities: list('Entities') }),
  }),
  skill('orvan.research.public-entities', 'Look up public facts', 'research_public_entities', {
    ...OURS,
    ...STEP,
    inputSchema: fields(
      {
        subjects: list('People or companies'),
        target: text('What to find out'),
        criteria: text('Criteria'),
        maxResults: { type: 'integer', title: 'Most results', minimum: 1 },
      },
      'target',
    ),
    outputSchema: fields({ results: list('Results'), sources: list('Sources') }),
  }),
  skill('orvan.research.market-report', 'Market report', 'generate_market_intelligence_report', {
    ...OURS,
    ...STEP,
    inputSchema: fields(
      { subjects: list('The company, with its website as name'), criteria: text('Competitors') },
      'subjects',
    ),
    outputSchema: fields({ reportMarkdown: text('Report'), sources: list('Sources') }),
  }),
  skill(
    'orvan.meeting.conversations',
    'Earlier mail with the attendees',
    'get_meeting_conversation_context',
    {
      ...OURS,
      ...STEP,
      inputSchema: fields(meeting, 'externalAttendees'),
      outputSchema: fields({ summary: text('Summary') }),
    },
  ),
  skill('orvan.meeting.research', 'Research the attendees', 'research_meeting_participants', {
    ...OURS,
    ...STEP,
    inputSchema: fields(meeting, 'externalAttendees'),
    outputSchema: fields({ people: list('People'), companies: list('Companies') }),
  }),
  skill('orvan.meeting.brief', 'Write the meeting brief', 'compose_meeting_brief', {
    ...OURS,
    ...STEP,
    inputSchema: fields(
      {
        meeting: meeting.meeting,
        internalContext: record('Earlier conversations'),
        research: record('Research'),
      },
      'meeting',
    ),
    outputSchema: fields({ brief: record('Brief'), markdown: text('Text of the brief') }),
  }),
  skill('orvan.social-content.repurpose', 'Social media posts from an article', 'repurpose_social_content', {
    ...OURS,
    inputSchema: fields(
      { blogPost: text('Article', { format: 'uri' }), brandVoice: text('How you like to sound') },
      'blogPost',
    ),
    outputSchema: fields({ sections: list('Posts by channel'), markdown: text('All posts as text') }),
  }),
  skill('orvan.job-search', 'Job search', 'job_search', {
    ...OURS,
    ...STEP,
    inputSchema: fields({
      resumeId: text('Résumé', { format: 'local-resume' }),
      experience: text('Background'),
      preferences: text('Kind of job'),
    }),
  }),

  skill('orvan.content.prepare', 'Prepare a local draft', 'prepare_content_document', {
    ...OURS,
    ...STEP,
    inputSchema: fields({
      request: text('What to write'),
      title: text('Title'),
      sourceText: text('Text'),
      sourceUrl: text('Page', { format: 'uri' }),
      sourcePath: text('File in the workspace'),
      documentId: post.documentId,
    }),
    outputSchema: fields({ documentId: post.documentId, revision: post.revision }),
  }),
  skill('wordpress.post.preview', 'Preview a WordPress post', 'prepare_wordpress_publish', {
    ...WORDPRESS,
    inputSchema: fields(post, 'connectionId', 'documentId'),
    outputSchema: fields({ ...post, connectionRevision: text('Revision of the blog') }),
  }),
  skill('wordpress.post.publish', 'Publish a WordPress post', 'publish_wordpress_document', {
    ...WORDPRESS,
    risk: 'state_change',
    inputSchema: fields(
      { ...post, connectionRevision: text('Revision of the blog, from the preview') },
      'connectionId',
      'documentId',
      // Without what the preview showed, nothing is ever published.
      'revision',
      'connectionRevision',
    ),
  }),
];

/**
 * The union of the ids above. Adding a skill lets a workflow step name it; removing one breaks the
 * build of each workflow that still does.
 */
export type SkillId = (typeof nativeSkills)[number]['id'];

/**
 * `Exclude` leaves the known ids that have no skill above, which is never while all are there.
 * Should `KnownSkillId` gain an id without a skill, that id remains and is what `None` receives.
 * The check goes one way: a skill whose id is not among the known ones passes unnoticed.
 */
export type EveryKnownSkillIsThere = None<Exclude<KnownSkillId, SkillId>>;
