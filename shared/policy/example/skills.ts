/*
 * Declares the skills of the example policy as plain data. Each entry ties an id and a provider to
 * one catalog action, a risk level and the routes it can run by. The `satisfies` clause at the end
 * checks every entry against the manifest type and narrows `action` to a known ActionId, so a
 * misspelt action fails in type checking and not at run time.
 */
import type { SkillManifest } from '../../skills/skill-manifest.ts';
import type { ActionId } from '../../turns/action-definitions.ts';

/**
 * One object that all four entries share: raising `min` here moves every skill at once, and a
 * change made through one entry would show in the others.
 */
const runtimeCompatibility = { min: 'desktop-0.1.0' };

/** Skills that workflows and agents of the catalogs are made of. */
export const nativeSkills = [
  {
    schemaVersion: 1,
    id: 'jira.sprint.yesterday',
    name: 'Yesterday in the sprint',
    provider: 'jira',
    domains: ['atlassian.net'],
    action: 'get_jira_sprint_progress',
    risk: 'read_only',
    executionPreference: ['api', 'mcp', 'browser'],
    api: { credentialService: 'jira' },
    runtimeCompatibility,
  },
  {
    schemaVersion: 1,
    id: 'chartmogul.revenue.current-month',
    name: 'Revenue of this month',
    provider: 'chartmogul',
    domains: ['app.chartmogul.com'],
    action: 'get_chartmogul_revenue_metrics',
    risk: 'read_only',
    executionPreference: ['browser'],
    browserWorkflow: { url: 'https://app.chartmogul.com/' },
    runtimeCompatibility,
  },
  {
    schemaVersion: 1,
    id: 'orvan.social-content.repurpose',
    name: 'Social media posts from an article',
    provider: 'orvan_broker',
    domains: [],
    action: 'repurpose_social_content',
    risk: 'read_only',
    executionPreference: ['api'],
    inputSchema: {
      type: 'object',
      properties: {
        blogPost: { type: 'string', format: 'uri', title: 'Article' },
        brandVoice: { type: 'string', title: 'How you like to sound' },
      },
      required: ['blogPost'],
    },
    runtimeCompatibility,
  },
  {
    schemaVersion: 1,
    id: 'orvan.job-search',
    name: 'Job search',
    provider: 'orvan_broker',
    domains: [],
    action: 'job_search',
    risk: 'read_only',
    composerVisible: false,
    executionPreference: ['api'],
    runtimeCompatibility,
  },
] satisfies readonly (SkillManifest & { readonly action: ActionId })[];
