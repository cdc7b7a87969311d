// The ready-made workflows and the built-in agents.

import { BRAND_NAME } from '#shared/brand-config.ts';
import type { AgentCatalogEntry, AgentEntrypoint } from '#shared/catalog/agent-catalog.ts';
import type { AgentInteraction } from '#shared/catalog/agent-interactions.ts';
import type { KnownAgentId } from '#shared/catalog/known-ids.ts';
import type { WorkflowCatalogEntry } from '#shared/catalog/workflow-catalog.ts';
import type { WorkflowDefinition } from '#shared/catalog/workflow-definition.ts';
import type { WorkflowInputField, WorkflowInputSchema } from '#shared/catalog/workflow-input-display.ts';
import type { SkillInputs, SkillOutputs } from '#shared/skills/skill-values.ts';
import type { SkillId } from './skills.ts';

/**
 * `NoInfer` makes the compiler read the names from `properties` alone, so a required name that has
 * no field is an error instead of a new name. A field that is not repeated after the properties is
 * optional: with `blogPost` and `brandVoice` as fields and only 'blogPost' after them, `required`
 * is ['blogPost'].
 */
function asks<Name extends string>(
  properties: { readonly [Each in Name]: WorkflowInputField },
  ...required: NoInfer<Name>[]
): WorkflowInputSchema {
  return { schemaVersion: 2, type: 'object', properties, required };
}

/** A step that takes the named inputs of its workflow as they are. */
function step(id: string, skillId: SkillId, ...names: (keyof SkillInputs)[]) {
  // With the names 'blogPost' and 'brandVoice' this gives { blogPost: '$inputs.blogPost',
  // brandVoice: '$inputs.brandVoice' }, and without names an empty object. It works only where
  // workflow and skill use the same name; a step that renames or wraps a value has to be written
  // out, as in the market report.
  return { id, skillId, inputs: Object.fromEntries(names.map((name) => [name, `$inputs.${name}`])) };
}

/**
 * What a workflow has to say about itself: only the steps are compulsory, the rest either has a
 * default in `workflow` or may be left out.
 */
interface Steps extends Partial<WorkflowDefinition> {
  readonly steps: readonly {
    readonly id: string;
    /**
     * Narrowed to the ids in skills.ts, so a workflow that names a skill which is not listed there
     * does not compile.
     */
    readonly skillId: SkillId;
    /**
     * The names are checked, the values are not, because a value may be a reference, a whole step
     * result or a nested structure such as [{ name: '$inputs.website' }].
     */
    readonly inputs: { readonly [Name in keyof SkillInputs]?: unknown };
  }[];
}

/**
 * The slug becomes part of a lasting id: 'social-posts' gives 'default.social-posts'. Agents refer
 * to a workflow by that id, and the test expects those used by Home cards to be listed, so a
 * changed slug reaches further than this call.
 */
function workflow(slug: string, name: string, command: string, details: Steps): WorkflowDefinition {
  // `details` comes last and therefore wins over the defaults. A workflow that says nothing of
  // risk counts as read_only, so one that changes something must state it, as the meeting
  // invitation does with 'state_change'. One without `inputs` gets a schema with no fields.
  return {
    schemaVersion: 2,
    id: `default.${slug}`,
    name,
    command,
    risk: 'read_only',
    inputs: asks({}),
    ...details,
  };
}

/**
 * Used twice, as an entry of `workflows` and inside the `social_content` agent, so an edit here
 * changes the revision of both catalogues. `browserContextInput` repeats the name of the
 * `blogPost` field, and the two have to be renamed together.
 */
const socialPosts = workflow('social-posts', 'Social media posts', 'Turn an article into posts', {
  description: 'Drafts for each channel, in your voice. Nothing is posted.',
  browserContextInput: 'blogPost',
  inputs: asks(
    {
      blogPost: {
        type: 'string',
        format: 'uri',
        title: 'Article',
        description: 'Which article should I use?',
      },
      brandVoice: { type: 'string', title: 'How you like to sound', collect: true },
    },
    'blogPost',
  ),
  steps: [step('posts', 'orvan.social-content.repurpose', 'blogPost', 'brandVoice')],
});

/**
 * The step is written out because the skill takes other names than the workflow asks for. It
 * requires `subjects`, a list, so the single website is wrapped as the name of one subject, and
 * the competitors go in as `criteria`.
 */
const marketReport = workflow(
  'market-report',
  'Market report',
  'Write a report on a company and its market',
  {
    description: 'Where a company stands among its competitors, with sources.',
    inputs: asks(
      {
        website: {
          type: 'string',
          format: 'uri',
          title: 'Website',
          description: 'What is the company’s website?',
        },
        competitors: { type: 'string', title: 'Competitors that you know of', collect: true },
      },
      'website',
    ),
    steps: [
      {
        id: 'report',
        skillId: 'orvan.research.market-report',
        inputs: { subjects: [{ name: '$inputs.website' }], criteria: '$inputs.competitors' },
      },
    ],
  },
);

/**
 * The workflow is stricter than its skill: `project` is required here, while the input schema of
 * 'jira.report.engineering' requires nothing.
 */
const jiraReport = workflow('jira-report', 'Jira report', 'Create a report from Jira', {
  description: 'The last 30 days of a project, or whatever you ask for. Nothing in Jira is changed.',
  inputs: asks(
    {
      project: { type: 'string', title: 'Project', description: 'Which Jira project is it about?' },
      reportInstructions: { type: 'string', title: 'What the report should show', collect: true },
    },
    'project',
  ),
  steps: [step('report', 'jira.report.engineering', 'project', 'reportInstructions')],
});

/**
 * References to the results of the first step below, shared by the steps that read them.
 * `satisfies` demands that each name is an output of that action and that its reference ends in
 * the same name, so renaming an output stops the build here. The step's id is part of the text,
 * though, and nothing compares it with the step itself: it must stay 'meeting'.
 */
const found = {
  meeting: '$steps.meeting.meeting',
  externalAttendees: '$steps.meeting.externalAttendees',
} satisfies { [Name in keyof SkillOutputs['get_external_calendar_meeting']]: `$steps.meeting.${Name}` };

/**
 * The first step finds the meeting, and everything after it depends on that. `mail` and `research`
 * read only its results and not each other's. `brief` comes last because it draws on all three:
 * one member of the first step, but the whole results of the other two, as '$steps.mail' names no
 * member.
 */
const meetingBrief = workflow('meeting-brief', 'Meeting brief', 'Prepare me for my next external meeting', {
  description: 'Who you will meet, what you last wrote to each other, and what to ask.',
  steps: [
    step('meeting', 'google.calendar.external-meeting'),
    { id: 'mail', skillId: 'orvan.meeting.conversations', inputs: found },
    { id: 'research', skillId: 'orvan.meeting.research', inputs: found },
    {
      id: 'brief',
      skillId: 'orvan.meeting.brief',
      inputs: { meeting: found.meeting, internalContext: '$steps.mail', research: '$steps.research' },
    },
  ],
});

/**
 * There are no steps, so the command has to carry the whole request. That is why it is a full
 * sentence with the number of films and what to say about each, where other commands are short.
 */
const movieNight = workflow(
  'movie-night',
  'Movie night',
  'Suggest three well-reviewed films for tonight, each with its length and one sentence on who would like it.',
  { description: 'Three films worth your evening.', launchMode: 'agent', steps: [] },
);

/**
 * Each entry adds to a definition where it belongs: a category, a priority and, for some, the app
 * and its domain. The route sends this list whole, without looking at capabilities. Its order does
 * not follow `priority`; Movie night with 5 stands before Design review with 10. The `agentId` of
 * the posts must equal the id that `agent('social_content', …)` builds further down.
 */
export const workflows: readonly WorkflowCatalogEntry[] = [
  {
    ...socialPosts,
    category: 'Everyday',
    priority: 30,
    agentId: 'orvanta.social_content' satisfies KnownAgentId,
    browserSuggestion: { scope: 'content_page', label: 'Turn this page into posts' },
  },
  { ...marketReport, category: 'Everyday', priority: 20 },
  { ...movieNight, category: 'Everyday', priority: 5 },
  {
    ...workflow('ux-review', 'Design review', 'Review the design of a page', {
      description: 'What works on a page, what gets in the way, and what to change first.',
      browserContextInput: 'url',
      inputs: asks({ url: { type: 'string', format: 'uri', title: 'Page' } }, 'url'),
      steps: [step('review', 'orvan.page.ux-review', 'url')],
    }),
    category: 'Everyday',
    priority: 10,
  },
  {
    ...meetingBrief,
    category: 'Meetings',
    priority: 20,
    appIdentity: 'calendar',
    domain: 'calendar.google.com',
  },
  {
    ...workflow('send-meeting-invite', 'Meeting invitation', 'Send a meeting invitation', {
      description: 'Say who, what and when. You see the invitation before it is sent.',
      risk: 'state_change',
      inputs: asks({ request: { type: 'string', title: 'Meeting' } }, 'request'),
      steps: [
        step(
          'invite',
          'google.calendar.invite',
          'title',
          'attendees',
          'startsAt',
          'durationMinutes',
          'timeZone',
          'description',
          'addGoogleMeet',
        ),
      ],
    }),
    category: 'Meetings',
    priority: 10,
    appIdentity: 'calendar',
    domain: 'calendar.google.com',
    inputCollection: {
      mode: 'natural_language',
      prepare: 'calendar_invite',
      field: 'request',
      label: 'Meeting',
      detail: 'Who should I invite, to what, and when?',
      placeholder: 'Review with ada@example.com, tomorrow at 10',
      confirmLabel: 'Review invitation',
    },
  },
  {
    ...workflow('sprint-yesterday', 'Yesterday’s sprint', 'What happened in our sprint yesterday?', {
      description: 'A summary of what moved, and what is stuck.',
      steps: [step('progress', 'jira.sprint.yesterday')],
    }),
    category: 'Engineering',
    priority: 20,
    appIdentity: 'jira',
    domain: 'atlassian.net',
  },
  { ...jiraReport, category: 'Engineering', priority: 10, appIdentity: 'jira', domain: 'atlassian.net' },
  {
    ...workflow('revenue-this-month', 'Revenue of this month', 'Show this month’s revenue in ChartMogul', {
      description: 'Recurring revenue so far, read from your signed-in ChartMogul.',
      steps: [step('revenue', 'chartmogul.revenue.current-month')],
    }),
    category: 'Finance',
    priority: 10,
    appIdentity: 'chartmogul',
    domain: 'app.chartmogul.com',
  },
];

/**
 * The half of an agent that is for reading: its texts and its icon. What starting it does is in
 * `Launch`.
 */
type Card = Pick<
  AgentCatalogEntry,
  'name' | 'category' | 'description' | 'launchLabel' | 'icon' | 'facts' | 'hint'
>;
/**
 * Everything of an entry may be set here, but `interaction` and `requiredCapabilities` must be.
 * Without the latter the route would have nothing to compare with the caller's capabilities.
 */
type Launch = Pick<AgentCatalogEntry, 'requiredCapabilities'> &
  Partial<AgentCatalogEntry> & { readonly interaction: AgentInteraction };

/**
 * `name` is the last part of the id, not the name on display, which comes from the card: 'cookies'
 * gives 'orvanta.cookies'. Community agents get ids that begin with 'community.', so the two kinds
 * cannot collide.
 */
function agent(name: string, launch: Launch, card: Card): AgentCatalogEntry {
  // The order of the spreads decides. `launch` comes after the defaults so that it can replace
  // them: `market_scout` passes `preinstalled: false`, which wins over the true above it. Placed
  // before them, it would lose.
  return {
    id: `orvanta.${name}`,
    version: '1.0.0',
    publisher: { id: 'orvanta', name: BRAND_NAME, type: 'first_party' },
    ...card,
    availability: 'available',
    preinstalled: true,
    secondaryActions: [],
    ...launch,
  };
}

/**
 * Builds the launch of an agent that runs a workflow. `more` replaces whole values and does not
 * add to them: job search passes ['job_search.chat.v1'], so 'workflow.launch.v1' is no longer
 * required, and a caller that names only the chat capability is still offered the agent.
 */
function running(workflow: WorkflowDefinition, more: Partial<Launch> = {}): Launch {
  // The id is taken from the definition that is sent along, so the two cannot disagree. `as const`
  // keeps 'workflow' a literal; as a plain string it would not fit the type of an entrypoint.
  const entrypoint = { type: 'workflow', workflowId: workflow.id } as const;
  return {
    interaction: 'workflow',
    requiredCapabilities: ['workflow.launch.v1'],
    entrypoint,
    workflow,
    ...more,
  };
}

/**
 * One action serves as both interaction and entrypoint, so it has to be valid as each. The
 * capability may be any text for the compiler, but the route compares it exactly: a misspelt one
 * hides the agent from callers that name the right one.
 */
function native(action: Extract<AgentEntrypoint, { type: 'native' }>['action'], capability: string): Launch {
  return { interaction: action, requiredCapabilities: [capability], entrypoint: { type: 'native', action } };
}

/**
 * Not listed in `workflows`: it reaches callers only inside the entry of its agent. Its step
 * passes no inputs on.
 */
const jobSearch = workflow('job-search', 'Job search', 'Look for jobs that fit me', {
  launchMode: 'agent',
  steps: [step('search', 'orvan.job-search')],
});

/**
 * The route keeps this order and leaves out an agent as soon as one of its required capabilities
 * is absent from the request. An entry with an empty list of capabilities would go to every
 * caller, so a new kind of agent needs a capability of its own if some callers cannot start it.
 */
export const agents: readonly AgentCatalogEntry[] = [
  agent('mcp_connection', native('mcp_connection', 'mcp.connection.v1'), {
    name: 'MCP Connection Agent',
    category: 'Connections',
    description: 'Finds the tool server of an app or a website, and connects it with you.',
    launchLabel: 'Connect an app',
    icon: 'mcp',
    facts: ['You approve every connection', 'Sign-ins stay on this computer'],
    hint: 'Name an app, or paste the address of its server.',
  }),
  agent('cookies', native('cookie_controls', 'cookies.controls.v1'), {
    name: 'Cookies',
    category: 'Privacy',
    description: 'Answers cookie banners the way you like, and blocks the trackers that it knows.',
    launchLabel: 'Set preferences',
    icon: 'cookies',
    facts: ['Off until you turn it on', 'Exceptions for each site'],
    hint: 'Choose once for all sites.',
  }),
  agent('form_assistance', native('form_assistance', 'forms.assistance.v1'), {
    name: 'Autofill & Sign-in',
    category: 'Everyday',
    description: 'Offers your saved details and documents where a form asks for them.',
    launchLabel: 'Set up',
    icon: 'website',
    facts: ['Your details stay on this computer', 'Sends no form'],
    hint: 'Save your details once.',
  }),
  agent('grammar_writing', native('writing_assistant', 'writing.assistant.v1'), {
    name: 'Grammar & AI Writing',
    category: 'Writing',
    description: 'Checks, shortens and rewrites what you type on any site.',
    launchLabel: 'Explore AI Write',
    icon: 'spark',
    facts: ['Sends text only when you choose an action', 'Leaves sensitive fields alone'],
    hint: 'Select some text in a field.',
  }),
  agent('meeting_notes', running(meetingBrief), {
    name: 'Meeting notes',
    category: 'Meetings',
    description: 'Briefs you before a meeting, and takes notes while you are in it.',
    launchLabel: 'Prepare my next meeting',
    icon: 'notes',
    facts: ['Takes notes only when you start it', 'Research gets names and companies, never addresses'],
    hint: 'Start the notes from the tab of the meeting.',
  }),
  agent(
    'job_search',
    running(jobSearch, {
      interaction: 'job_search_chat',
      requiredCapabilities: ['job_search.chat.v1'],
      secondaryActions: [{ id: 'results', label: 'Show results', kind: 'job_search_results' }],
    }),
    {
      name: 'Job search',
      category: 'Career',
      description: 'Looks for open jobs that fit you, once or on a schedule.',
      launchLabel: 'Find jobs',
      icon: 'job',
      facts: ['Works from your résumé', 'Applies to nothing'],
      hint: 'Tell it what kind of role you would like.',
    },
  ),
  agent('social_content', running(socialPosts), {
    name: 'Social content',
    category: 'Marketing',
    description: 'Turns an article into posts for each channel, in your voice.',
    launchLabel: 'Draft posts',
    icon: 'social',
    facts: ['Claims only what the article says', 'Posts nothing'],
    hint: 'Give it the address of an article.',
  }),
  agent('market_scout', running(marketReport, { preinstalled: false }), {
    name: 'Market scout',
    category: 'Research',
    description: 'Reports on a company, its market and its competitors.',
    launchLabel: 'Write a report',
    icon: 'research',
    facts: ['Names its sources', 'Can be saved as a document'],
    hint: 'Give it the website of a company.',
  }),
  agent('jira_insights', running(jiraReport, { preinstalled: false }), {
    name: 'Jira insights',
    category: 'Engineering',
    description: 'Writes the report that you ask for from the issues of a project.',
    launchLabel: 'Create a report',
    icon: 'jira',
    facts: ['Needs your Jira connection', 'Only reads'],
    hint: 'Name a project and what you want to know.',
  }),
  agent('movie_night', running(movieNight, { preinstalled: false }), {
    name: 'Movie night',
    category: 'Everyday',
    description: 'Picks three films for tonight, so that the evening isn’t spent choosing.',
    launchLabel: 'Pick a film',
    icon: 'movie',
    facts: ['Tell it afterwards what you are in the mood for'],
    hint: 'Ask for more of what you liked.',
  }),
];
