import { isFilledText, isRecord, type JsonRecord, membersOf } from '../checks.ts';
import { deepFreeze } from '../deep-freeze.ts';
import type { ActionId } from '../turns/action-definitions.ts';

const EXECUTION_PREFERENCE = ['mcp', 'api', 'browser'] as const;

/** How Jira's tasks are carried out. The hosted service may name them, but never route or permit them otherwise. */
export const INSTALLED_JIRA_EXECUTION_FORMAT = deepFreeze({
  version: 1,
  skills: {
    lookup: {
      id: 'jira.issue.lookup',
      provider: 'jira',
      domains: ['atlassian.net', 'home.atlassian.com', 'id.atlassian.com'],
      action: 'jira_issue_lookup',
      risk: 'read_only',
      executionPreference: EXECUTION_PREFERENCE,
      api: { credentialService: 'jira', requiredForDefaultRoute: true },
    },
    projects: {
      id: 'jira.projects.list',
      provider: 'jira',
      action: 'list_jira_projects',
      risk: 'read_only',
      executionPreference: EXECUTION_PREFERENCE,
      api: { credentialService: 'jira', requiredForDefaultRoute: false },
    },
  },
} as const satisfies { version: 1; skills: Record<string, { action: ActionId; [fact: string]: unknown }> });

type InstalledSkills = typeof INSTALLED_JIRA_EXECUTION_FORMAT.skills;

export interface JiraDisplayFormat {
  readonly version: 1;
  readonly skills: {
    readonly [Skill in keyof InstalledSkills]: InstalledSkills[Skill] & { readonly name: string };
  };
}

/** The installed format with the names the hosted service gives its skills, or null when it changed more. */
export function projectJiraDisplayFormat(hosted: unknown): JiraDisplayFormat | null {
  const { version, skills } = membersOf(hosted);
  if (version !== 1 || !isRecord(skills) || Object.keys(skills).length !== 2) return null;
  const lookup = named(INSTALLED_JIRA_EXECUTION_FORMAT.skills.lookup, skills.lookup);
  const projects = named(INSTALLED_JIRA_EXECUTION_FORMAT.skills.projects, skills.projects);
  return lookup && projects && deepFreeze({ version, skills: { lookup, projects } });
}

function named<Skill extends object>(installed: Skill, hosted: unknown): (Skill & { name: string }) | null {
  const { name, ...rest } = membersOf(hosted);
  if (!isFilledText(name) || name.length > 120 || !isSameJson(rest, installed)) return null;
  return { ...installed, name: name.trim() };
}

function isSameJson(one: unknown, other: unknown): boolean {
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return one === other;
  const keys = Object.keys(one);
  return (
    Array.isArray(one) === Array.isArray(other) &&
    keys.length === Object.keys(other).length &&
    keys.every(
      (key) => Object.hasOwn(other, key) && isSameJson((one as JsonRecord)[key], (other as JsonRecord)[key]),
    )
  );
}
