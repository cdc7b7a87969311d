/*
 * Checks the settings for how workflows are displayed and looks up the app that a given workflow
 * is shown under. Validation makes the app ids unique and ties the fallback and each binding to
 * one of them, and the lookup builds on that. It goes from a stated app through an internal source
 * and the action to the skills of the steps, stops at the first that decides, and gives the
 * fallback app when the evidence is unknown or mixed.
 */
import { hasRepeats, isFilledText, isOneOf, listOf, matches, membersOf } from '../checks.ts';

/**
 * Both the iconKey type and the check in workflowApp come from this list, so a new key is allowed
 * in policies as soon as it stands here.
 */
export const WORKFLOW_ICON_KEYS = Object.freeze([
  'chartmogul',
  'mercury',
  'jira',
  'calendar',
  'stripe',
  'music',
  'workflow',
] as const);

export interface WorkflowApp {
  readonly id: string;
  readonly label: string;
  readonly iconKey: (typeof WORKFLOW_ICON_KEYS)[number];
}

interface AppBinding {
  /** Of an action or a skill. */
  readonly id: string;
  readonly appId: string;
}

/** How workflows look in the library. Nothing they may do depends on it. */
export interface WorkflowLibraryPolicy {
  readonly categories: readonly string[];
  readonly fallbackCategory: string;
  readonly apps: readonly WorkflowApp[];
  readonly fallbackAppId: string;
  readonly actions: readonly AppBinding[];
  readonly skills: readonly AppBinding[];
}

export function validateWorkflowLibraryPolicy(value: unknown): WorkflowLibraryPolicy {
  const section = membersOf(value);
  if (!isShortList(section.categories, 50) || hasRepeats(section.categories)) {
    throw new Error('Invalid workflow category order.');
  }
  const categories = section.categories.map(displayText);
  const fallbackCategory = displayText(section.fallbackCategory);
  // The fallback must be one of the listed categories, so an empty list of categories cannot pass.
  if (!categories.includes(fallbackCategory) || !isShortList(section.apps, 50)) {
    throw new Error('Invalid workflow display policy.');
  }

  const apps = section.apps.map(workflowApp);
  const ids = apps.map(({ id }) => id);
  const { fallbackAppId } = section;
  // Unique ids let a lookup find one app at most. An empty list of apps fails here too, since the
  // fallback has nothing to match.
  if (hasRepeats(ids) || !isOneOf(fallbackAppId, ids)) throw new Error('Invalid workflow fallback identity.');
  return {
    categories,
    fallbackCategory,
    apps,
    fallbackAppId,
    actions: appBindings(section.actions, ids),
    skills: appBindings(section.skills, ids),
  };
}

function workflowApp(value: unknown): WorkflowApp {
  const { id, label, iconKey } = membersOf(value);
  if (!isOneOf(iconKey, WORKFLOW_ICON_KEYS)) throw new Error('Unsupported workflow icon.');
  return { id: identifier(id), label: displayText(label), iconKey };
}

/**
 * Repeats are looked for within one list, so an action and a skill may share an id.
 */
function appBindings(value: unknown, appIds: readonly string[]): AppBinding[] {
  if (!isShortList(value, 300) || hasRepeats(value.map((binding) => membersOf(binding).id))) {
    throw new Error('Invalid workflow identity bindings.');
  }
  return value.map((binding) => {
    const { id, appId } = membersOf(binding);
    if (!isOneOf(appId, appIds)) throw new Error('Unknown workflow display identity.');
    return { id: identifier(id), appId };
  });
}

function isShortList(value: unknown, most: number): value is unknown[] {
  return Array.isArray(value) && value.length <= most;
}

function displayText(value: unknown): string {
  if (!isFilledText(value, 100)) throw new Error('Invalid workflow display text.');
  return value;
}

/**
 * Takes 1 to 160 characters: a letter or digit, then up to 159 more that may also be dots,
 * underscores or hyphens.
 */
function identifier(value: unknown): string {
  if (!matches(value, /^[a-z0-9][a-z0-9._-]{0,159}$/i))
    throw new Error('Invalid workflow display identifier.');
  return value;
}

interface DisplayedWorkflow {
  readonly appIdentity?: unknown;
  readonly source?: unknown;
  readonly action?: unknown;
  readonly execution?: unknown;
  readonly steps?: unknown;
}

/** The app a workflow is shown under, by the exact ids of what it runs: its name and sites prove nothing. */
export function workflowDisplayIdentity(
  workflow: DisplayedWorkflow,
  policy: WorkflowLibraryPolicy | null | undefined,
): WorkflowApp | null {
  if (!policy) return null;
  const appWithId = (id: unknown) => policy.apps.find((app) => app.id === id);
  const fallback = appWithId(policy.fallbackAppId) ?? null;
  // A stated app settles the matter even when it is unknown: unheard_of gives the fallback, and
  // the action is not looked at.
  if (workflow.appIdentity) return appWithId(workflow.appIdentity) ?? fallback;
  if (workflow.source === 'internal') return fallback;

  // An empty action counts as none, so the one under execution is tried.
  const action = workflow.action || membersOf(workflow.execution).action;
  const binding = policy.actions.find(({ id }) => id === action);
  if (binding) return appWithId(binding.appId) ?? fallback;

  const skillIds = new Set(listOf(workflow.steps).map((step) => membersOf(step).skillId));
  const bound = new Set(policy.skills.filter(({ id }) => skillIds.has(id)).map(({ appId }) => appId));
  // Skills without a binding add nothing to bound, and two skills of one app count once. Two
  // different apps leave no clear answer, so neither is preferred.
  const [only] = bound;
  return bound.size === 1 ? (appWithId(only) ?? fallback) : fallback;
}
