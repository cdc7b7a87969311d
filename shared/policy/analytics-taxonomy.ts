/*
 * Reads an unknown value into the vocabulary of usage reports: actions lead to a capability and
 * perhaps an application, reasons to a category, domains to an application. The constant lists
 * serve twice, as the types and as the check at run time. Results are rebuilt from checked
 * members, and the first bad entry throws, so a caller gets a whole taxonomy or none.
 */
import { isOneOf, isRecord, listOf, matches, membersOf, withoutAbsent } from '../checks.ts';
import { type DomainRule, isDomainRule } from './domain-rules.ts';

/** The only words in which usage is reported. The service may map tasks onto them, never add one. */
const CAPABILITIES = [
  'unknown',
  'other',
  'workflow_automation',
  'project_management',
  'communication',
  'calendar',
  'documents',
  'finance',
  'media',
  'local_workspace',
  'browser_and_research',
] as const;

/**
 * Holds every capability too, so an action or domain can name a general word such as `calendar`
 * where no product fits.
 */
const APPLICATIONS = [
  ...CAPABILITIES,
  'gmail',
  'google_calendar',
  'google_docs',
  'google_drive',
  'jira',
  'slack',
  'stripe',
  'chartmogul',
  'mercury',
  'spotify',
  'youtube',
] as const;

const REASON_CATEGORIES = [
  'approval_required',
  'authentication_required',
  'credential_required',
  'missing_input',
  'unsupported',
  'timeout',
  'execution_policy',
  'verification_failed',
  'execution_failed',
] as const;

export type AnalyticsCapability = (typeof CAPABILITIES)[number];
export type AnalyticsApplication = (typeof APPLICATIONS)[number];
export type AnalyticsReason = (typeof REASON_CATEGORIES)[number];

export interface AnalyticsTaxonomy {
  readonly actions: Readonly<
    Record<string, { readonly capability: AnalyticsCapability; readonly application?: AnalyticsApplication }>
  >;
  readonly reasons: Readonly<Record<string, AnalyticsReason>>;
  readonly domains: readonly (DomainRule & { readonly application: AnalyticsApplication })[];
}

/**
 * All three parts must be there: a missing one throws, while an empty one passes.
 */
export function validateAnalyticsTaxonomy(value: unknown): AnalyticsTaxonomy {
  const { actions, reasons, domains } = membersOf(value);
  return {
    actions: vocabulary(actions, 512, analyticsAction),
    reasons: vocabulary(reasons, 1_024, (reason) => {
      if (!isOneOf(reason, REASON_CATEGORIES)) throw new Error('Invalid analytics reason category.');
      return reason;
    }),
    domains: applicationDomains(domains),
  };
}

function vocabulary<Meaning>(
  value: unknown,
  most: number,
  read: (meaning: unknown) => Meaning,
): Record<string, Meaning> {
  // The size is checked before any entry is read; exactly `most` entries still pass.
  if (!isRecord(value) || Object.keys(value).length > most) throw new Error('Invalid analytics taxonomy.');
  const entries = Object.entries(value).map(([name, meaning]) => {
    // One to 100 characters, led by a small letter: `send_email` passes, `Send` and `_send` do
    // not.
    if (!matches(name, /^[a-z][a-z0-9_]{0,99}$/)) throw new Error('Invalid analytics identifier.');
    return [name, read(meaning)] as const;
  });
  return Object.fromEntries(entries);
}

function analyticsAction(value: unknown) {
  const { capability, application } = membersOf(value);
  // Only an application that is left out may be unknown; one that is given must be in the list.
  const known = application === undefined || isOneOf(application, APPLICATIONS);
  if (!isOneOf(capability, CAPABILITIES) || !known) throw new Error('Invalid analytics action category.');
  return withoutAbsent({ capability, application });
}

function applicationDomains(value: unknown): AnalyticsTaxonomy['domains'] {
  if (!Array.isArray(value) || value.length > 50) throw new Error('Invalid analytics provider domains.');
  return listOf(value).map((rule) => {
    const { application } = membersOf(rule);
    if (!isDomainRule(rule) || !isOneOf(application, APPLICATIONS)) {
      throw new Error('Invalid analytics domain mapping.');
    }
    return { domain: rule.domain, includeSubdomains: rule.includeSubdomains, application };
  });
}
