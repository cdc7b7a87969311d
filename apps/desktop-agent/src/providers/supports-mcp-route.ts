import type { SkillManifest } from '#shared/skills/skill-manifest.ts';

/** The skills that a provider's own tools carry out just as well. */
export function supportsMcpRoute({ provider, action }: Pick<SkillManifest, 'provider' | 'action'>): boolean {
  return provider === 'jira' && (action === 'jira_issue_lookup' || action === 'list_jira_projects');
}
