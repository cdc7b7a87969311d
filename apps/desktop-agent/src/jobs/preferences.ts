// The wishes of a search: roles, locations and a free text, or that text alone.
import { type EveryMember, membersOf, textOf, type Unread, withoutAbsent } from '#shared/checks.ts';
import type { JobSearchInputs } from '#shared/jobs/job-search.ts';
import { normalizePreferenceItems, type PreferenceLimits } from '#shared/jobs/job-search-preferences.ts';
import type { JobSearchPresentation } from '#shared/jobs/job-search-presentation.ts';
import { getResume, latestResumeSummary } from '../documents/contract.ts';
import { type ProductPolicy, policyUnavailable } from '../hosted/policy/product-policy.ts';

export type PolicyReader = Pick<ProductPolicy, 'getDesktopProductPolicy' | 'requireFeatureProductPolicy'>;

export interface NormalizedPreferences {
  readonly roles: readonly string[];
  readonly locations: readonly string[];
  readonly extra: string;
  /** The wishes come in parts, not as one text. */
  readonly isStructured: boolean;
}

/** Every text, stage and limit of the agent. */
export function requireJobSearchPresentation(policy: PolicyReader): JobSearchPresentation {
  const presentation = policy.getDesktopProductPolicy()?.jobSearchPresentation;
  if (!presentation) throw policyUnavailable('Refresh agent configuration before continuing Job Search.');
  return presentation;
}

export function requirePreferenceLimits(policy: PolicyReader): PreferenceLimits {
  const { preferenceLimits } = requireJobSearchPresentation(policy);
  if (!preferenceLimits) throw policyUnavailable('Refresh Job Search preference policy.');
  return preferenceLimits;
}

/** The inputs in a record that came from a page, a workflow or a file. A single role or location may come as text. */
export function readJobSearchInputs(value: unknown, limits: PreferenceLimits): JobSearchInputs {
  const given = membersOf(value as Unread<JobSearchInputs>);
  const text = (name: keyof JobSearchInputs) => (typeof given[name] === 'string' ? given[name] : undefined);
  const items = (name: keyof JobSearchInputs) =>
    given[name] === undefined ? undefined : normalizePreferenceItems(given[name], limits);
  return withoutAbsent({
    resumeId: text('resumeId'),
    experience: text('experience'),
    preferences: text('preferences'),
    roles: items('roles'),
    locations: items('locations'),
    preferencesExtra: text('preferencesExtra'),
    linkedinUrl: text('linkedinUrl'),
  } satisfies EveryMember<JobSearchInputs>);
}

export function normalizeJobSearchPreferences(
  { roles, locations, preferences, preferencesExtra }: JobSearchInputs,
  limits: PreferenceLimits,
): NormalizedPreferences {
  const lists = {
    roles: normalizePreferenceItems(roles, limits),
    locations: normalizePreferenceItems(locations, limits),
  };
  const isStructured = lists.roles.length > 0 || lists.locations.length > 0 || preferencesExtra !== undefined;
  const extra = preferencesExtra || (isStructured ? '' : textOf(preferences));
  return { ...lists, extra: extra.trim().slice(0, limits.textChars), isStructured };
}

/** All wishes in one text; empty without any. */
export function composeJobSearchPreferences(inputs: JobSearchInputs, limits: PreferenceLimits): string {
  const { roles, locations, extra } = normalizeJobSearchPreferences(inputs, limits);
  return [roles.join(', '), locations.join(', '), extra].filter(Boolean).join('; ');
}

/** The id of the résumé that a search uses, unless the background was typed. */
export function selectedResumeId({ resumeId }: JobSearchInputs): string | undefined {
  return resumeId && resumeId !== 'none' ? resumeId : undefined;
}

/** The résumé of saved inputs. The current one takes the place of one that the person has removed. */
export async function remainingResumeId(root: string, saved: JobSearchInputs): Promise<string> {
  const id = selectedResumeId(saved);
  const resume = id && ((await getResume(root, id)) ?? (await latestResumeSummary(root)));
  return resume ? resume.id : 'none';
}
