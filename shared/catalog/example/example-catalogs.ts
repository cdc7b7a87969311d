import type { AgentCatalogEntry } from '../agent-catalog.ts';
import type { AgentInteraction } from '../agent-interactions.ts';
import type { CatalogSource } from '../catalog-contract.ts';
import type { CommunityAgentCatalogEntry } from '../community-agent-catalog.ts';
import type { KnownAgentId } from '../known-ids.ts';
import type { WorkflowCatalogEntry } from '../workflow-catalog.ts';

const publisher = { id: 'orvanta', name: 'Orvanta', type: 'first_party' } as const;

const jobSearchAgent: AgentCatalogEntry = {
  id: 'orvanta.job_search' satisfies KnownAgentId,
  version: '1.0.0',
  publisher,
  name: 'Job search',
  category: 'Career',
  description: 'Looks for open jobs that fit you, once or on a schedule.',
  launchLabel: 'Find jobs',
  icon: 'briefcase',
  facts: ['Reads your résumé on this computer', 'Applies to nothing'],
  hint: 'Tell it what kind of role you would like.',
  availability: 'available',
  preinstalled: true,
  interaction: 'job_search_chat' satisfies AgentInteraction,
  requiredCapabilities: ['job_search.chat.v1'],
  secondaryActions: [{ id: 'results', label: 'Show results', kind: 'job_search_results' }],
  entrypoint: { type: 'workflow', workflowId: 'orvanta.job_search.run' },
  workflow: {
    schemaVersion: 2,
    id: 'orvanta.job_search.run',
    name: 'Job search',
    command: 'Look for jobs that fit me',
    launchMode: 'agent',
    risk: 'read_only',
    inputs: { schemaVersion: 2, type: 'object', properties: {}, required: [] },
    steps: [{ id: 'search', skillId: 'orvan.job-search', inputs: {} }],
  },
};

const cookieAgent: AgentCatalogEntry = {
  id: 'orvanta.cookies',
  version: '1.0.0',
  publisher,
  name: 'Cookie banners',
  category: 'Privacy',
  description: 'Answers cookie banners the way you like.',
  launchLabel: 'Set up',
  icon: 'cookie',
  facts: ['Works on every site'],
  hint: 'Choose once, and never see a banner again.',
  availability: 'available',
  preinstalled: true,
  interaction: 'cookie_controls' satisfies AgentInteraction,
  requiredCapabilities: [],
  secondaryActions: [],
  entrypoint: { type: 'native', action: 'cookie_controls' },
};

const travelAgent: AgentCatalogEntry = {
  id: 'orvanta.travel',
  version: '0.1.0',
  publisher,
  name: 'Travel',
  category: 'Everyday',
  description: 'Plans a trip around your calendar.',
  launchLabel: 'Plan a trip',
  icon: 'plane',
  facts: [],
  hint: 'We are still working on this one.',
  availability: 'coming_soon',
  preinstalled: false,
  interaction: 'workflow' satisfies AgentInteraction,
  requiredCapabilities: ['workflow.launch.v1'],
  secondaryActions: [],
};

const sprintWorkflow: WorkflowCatalogEntry = {
  schemaVersion: 2,
  id: 'default.sprint-yesterday',
  name: 'Yesterday’s sprint',
  command: 'What happened in our sprint yesterday?',
  description: 'A summary of what moved, and what is stuck.',
  risk: 'read_only',
  category: 'Engineering',
  domain: 'atlassian.net',
  priority: 20,
  appIdentity: 'jira',
  steps: [{ id: 'progress', skillId: 'jira.sprint.yesterday', inputs: {} }],
};

const socialPostsWorkflow: WorkflowCatalogEntry = {
  schemaVersion: 2,
  id: 'default.social-posts',
  name: 'Social media posts',
  command: 'Turn an article into posts',
  risk: 'read_only',
  category: 'Everyday',
  priority: 10,
  browserContextInput: 'blogPost',
  inputs: {
    schemaVersion: 2,
    type: 'object',
    properties: {
      blogPost: { type: 'string', format: 'uri', title: 'Article' },
      brandVoice: { type: 'string', title: 'How you like to sound', collect: true },
    },
    required: ['blogPost'],
  },
  steps: [
    {
      id: 'posts',
      skillId: 'orvan.social-content.repurpose',
      inputs: { blogPost: '$inputs.blogPost', brandVoice: '$inputs.brandVoice' },
    },
  ],
  browserSuggestion: { scope: 'content_page', label: 'Turn this page into posts' },
};

const recipeAgent: CommunityAgentCatalogEntry = {
  id: 'community.Recipe_Box',
  revision: 1,
  publisherName: 'Ada',
  profile: {
    name: 'Recipe box',
    description: 'Turns what is in your kitchen into dinner.',
    instructions: 'Ask what there is to cook with, then suggest two dishes.',
    boundaries: 'Give no medical advice.',
    starters: ['What can I cook with eggs and spinach?'],
  },
  capabilityPolicy: 'all',
  checksum: 'c'.repeat(64),
  publishedAt: '2026-01-01T00:00:00.000Z',
};

const readingAgent: CommunityAgentCatalogEntry = {
  ...recipeAgent,
  id: 'community.reading-list',
  profile: {
    name: 'Reading list',
    description: 'Keeps track of what you mean to read.',
    instructions: 'Collect the articles the person names, and propose one for today.',
    boundaries: 'Propose nothing behind a paywall.',
    starters: ['What should I read today?', 'Add this page to my list'],
  },
  checksum: 'd'.repeat(64),
};

/** What the service's catalogs hold before they are signed. */
export const exampleCatalogs: {
  readonly agents: CatalogSource<'agents', AgentCatalogEntry>;
  readonly communityAgents: CatalogSource<'agents', CommunityAgentCatalogEntry>;
  readonly workflows: CatalogSource<'workflows', WorkflowCatalogEntry>;
} = {
  agents: { schemaVersion: 1, agents: [jobSearchAgent, cookieAgent, travelAgent] },
  communityAgents: { schemaVersion: 1, agents: [recipeAgent, readingAgent] },
  workflows: { schemaVersion: 1, workflows: [sprintWorkflow, socialPostsWorkflow] },
};
