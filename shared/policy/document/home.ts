import {
  integerWithin,
  isNumberWithin,
  isOneOf,
  type JsonRecord,
  matches,
  membersOf,
  withoutAbsent,
} from '../../checks.ts';
import { isDottedDomain } from '../domain-rules.ts';
import { optional, policyList, policyRecord, policyText } from './policy-values.ts';

const INTERACTIONS = ['browser', 'mcp', 'workflow', 'agent_create', 'music'] as const;
const SIGNALS = ['gmail', 'calendar', 'jira'] as const;

/** A quick start on Home. */
export interface HomeCardPolicy {
  readonly id: string;
  readonly interaction: (typeof INTERACTIONS)[number];
  readonly icon: string;
  readonly title: string;
  readonly detail: string;
  /** The composed workflow that a "workflow" card runs. */
  readonly workflowId?: string;
  /** What a "music" card runs, and with what unless the user says otherwise. */
  readonly command?: string;
  readonly defaultValue?: string;
}

/** Offered after a connected service was used, or its setup asked for, of late. */
export interface SuggestionTemplate {
  readonly signal: (typeof SIGNALS)[number];
  readonly state: 'available' | 'needs_setup';
  readonly type: 'action' | 'setup';
  readonly source: 'connected_signal';
  readonly label: string;
  readonly title: string;
  readonly detail: string;
  readonly command: string;
  readonly score: number;
}

export interface HomeSuggestionPolicy {
  readonly actionLimit: number;
  readonly shortcutLimit: number;
  /** Added to the score of what imported Chrome data suggests. */
  readonly chromeScoreBoost: number;
  /** How many recent log entries are searched for signals. Without it Home suggests nothing. */
  readonly activityLookbackLimit?: number;
  /** Domains whose shortcuts count as one. */
  readonly shortcutGroups?: readonly {
    readonly canonicalDomain: string;
    readonly domains: readonly string[];
  }[];
  readonly templates: readonly SuggestionTemplate[];
}

export function validateHomeCards(value: unknown): HomeCardPolicy[] {
  return policyList(value, 12).map((entry) => {
    const card = policyRecord(entry);
    const { id, interaction, workflowId } = card;
    if (
      !isOneOf(interaction, INTERACTIONS) ||
      !matches(id, /^[a-z][a-z0-9-]{0,79}$/) ||
      (interaction === 'workflow' && !matches(workflowId, /^default\.[a-z0-9-]+$/))
    ) {
      throw new Error('Invalid home card.');
    }
    return {
      id,
      interaction,
      icon: policyText(card.icon, 40),
      title: policyText(card.title, 100),
      detail: policyText(card.detail, 240),
      ...(interaction === 'workflow' && { workflowId: policyText(workflowId) }),
      ...(interaction === 'music' && {
        command: policyText(card.command, 500),
        defaultValue: policyText(card.defaultValue, 200),
      }),
    };
  });
}

export function validateSuggestionTemplates(homeSuggestions: unknown): SuggestionTemplate[] {
  return policyList(membersOf(homeSuggestions).templates, 20).map((entry) => {
    const template = policyRecord(entry);
    const { signal, state, type, score } = template;
    if (
      !isOneOf(signal, SIGNALS) ||
      !isOneOf(state, ['available', 'needs_setup'] as const) ||
      !isOneOf(type, ['action', 'setup'] as const) ||
      !isNumberWithin(score, 0, 1_000)
    ) {
      throw new Error('Invalid suggestion template.');
    }
    return {
      signal,
      state,
      type,
      source: 'connected_signal',
      label: policyText(template.label, 40),
      title: policyText(template.title, 100),
      detail: policyText(template.detail, 240),
      command: policyText(template.command),
      score,
    };
  });
}

export function validateHomeSuggestions(
  section: JsonRecord,
  templates: readonly SuggestionTemplate[],
): HomeSuggestionPolicy {
  const limit = (lowest: number, highest: number) => (value: unknown) =>
    integerWithin(value, lowest, highest, 'Invalid suggestion policy limit.');
  return withoutAbsent({
    actionLimit: limit(0, 12)(section.actionLimit),
    shortcutLimit: limit(0, 12)(section.shortcutLimit),
    chromeScoreBoost: limit(0, 1_000)(section.chromeScoreBoost),
    activityLookbackLimit: optional(section, 'activityLookbackLimit', limit(1, 500)),
    shortcutGroups: optional(section, 'shortcutGroups', (groups) => policyList(groups).map(shortcutGroup)),
    templates,
  });
}

function shortcutGroup(value: unknown) {
  const group = policyRecord(value);
  const [canonicalDomain, ...domains] = [group.canonicalDomain, ...policyList(group.domains)].map(
    (domain) => {
      if (!isDottedDomain(domain)) throw new Error('Invalid shortcut grouping domain.');
      return domain;
    },
  );
  return { canonicalDomain: canonicalDomain!, domains };
}
