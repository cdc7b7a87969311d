/*
 * Turns a settings value of unknown shape into typed suggestions for the browser assistant, or
 * throws when a part does not fit. The main validator checks the outer lists and limits, then
 * hands each rule and suggestion down to small helpers, whose labels and prompts end in one shared
 * text check. The result is built member by member, so a member the code does not name never
 * reaches the caller. Nothing is repaired or cut to size: one overlong prompt fails the whole
 * policy.
 */
import { hasRepeats, integerWithin, isFilledText, isOneOf, membersOf, withoutAbsent } from '../../checks.ts';
import { type DomainRule, isDomainRule } from '../domain-rules.ts';

const GROUPS = ['application', 'workflows', 'page'] as const;

export interface AssistantSuggestion {
  readonly label: string;
  readonly prompt: string;
  /** A ready answer, shown without asking the AI. */
  readonly response?: { readonly kind: 'fixed'; readonly markdown: string };
}

export interface BrowserAssistantSuggestions {
  /** Pages that look like content to publish. */
  readonly contentPageRules?: readonly (DomainRule & { readonly pathPrefix: string })[];
  /**
   * From 1 to 6. Home is cut to it in browserPageSuggestions, which returns the suggestions of a
   * web page uncut.
   */
  readonly limit: number;
  readonly workflowLimit: number;
  /** How the groups of chips are joined before they are cut to the limit. */
  readonly order: readonly (typeof GROUPS)[number][];
  readonly home: readonly AssistantSuggestion[];
  /** For a page that no rule matches. */
  readonly generic: readonly AssistantSuggestion[];
  readonly unknownHost: string;
  /**
   * A template of its own that may hold {{title}}, filled first and then put into the suggestions
   * as one fact.
   */
  readonly titleContext: string;
  readonly form?: { readonly label: string; readonly prompt: string };
  readonly application: { readonly label: string; readonly prompt: string; readonly uploadLabel: string };
  /**
   * The first rule that matches a page wins, so a rule for a path must stand before one for its
   * whole site.
   */
  readonly rules: readonly PageRule[];
}

interface PageRule extends DomainRule {
  readonly pathPrefix?: string;
  readonly suggestions: readonly AssistantSuggestion[];
}

export function validateBrowserAssistantSuggestions(value: unknown): BrowserAssistantSuggestions {
  const section = membersOf(value);
  const { contentPageRules, order, rules } = section;
  if (!Array.isArray(rules) || rules.length > 50 || !isGroupOrder(order)) {
    throw new Error('Invalid browser suggestion policy.');
  }
  // Only undefined counts as left out: null is neither undefined nor an array, so it throws.
  if (
    contentPageRules !== undefined &&
    !(Array.isArray(contentPageRules) && contentPageRules.length <= 100)
  ) {
    throw new Error('Invalid content eligibility rules.');
  }

  const limitMessage = 'Invalid browser suggestion limit.';
  return withoutAbsent({
    contentPageRules: contentPageRules?.map(contentPageRule),
    limit: integerWithin(section.limit, 1, 6, limitMessage),
    workflowLimit: integerWithin(section.workflowLimit, 1, 6, limitMessage),
    order: [...order],
    home: suggestionList(section.home),
    generic: suggestionList(section.generic),
    unknownHost: suggestionText(section.unknownHost, 100),
    titleContext: suggestionText(section.titleContext, 200),
    form: section.form === undefined ? undefined : labelAndPrompt(section.form),
    application: {
      ...labelAndPrompt(section.application),
      uploadLabel: suggestionText(membersOf(section.application).uploadLabel, 200),
    },
    rules: rules.map(pageRule),
  });
}

/**
 * Accepts just the reorderings of GROUPS: with three entries, none repeated and each known, no
 * group can be missing. So page, application, workflows passes, while page, page, workflows fails
 * on the repeat and a list of two on its length.
 */
function isGroupOrder(value: unknown): value is (typeof GROUPS)[number][] {
  return (
    Array.isArray(value) &&
    value.length === GROUPS.length &&
    !hasRepeats(value) &&
    value.every((group) => isOneOf(group, GROUPS))
  );
}

function contentPageRule(rule: unknown) {
  const { pathPrefix } = membersOf(rule);
  if (!isDomainRule(rule) || !isPathPrefix(pathPrefix)) throw new Error('Invalid content eligibility rule.');
  return { domain: rule.domain, includeSubdomains: rule.includeSubdomains, pathPrefix };
}

function pageRule(rule: unknown): PageRule {
  const { pathPrefix, suggestions } = membersOf(rule);
  if (!isDomainRule(rule) || !(pathPrefix === undefined || isPathPrefix(pathPrefix))) {
    throw new Error('Invalid browser suggestion match rule.');
  }
  const { domain, includeSubdomains } = rule;
  return withoutAbsent({
    domain,
    includeSubdomains,
    pathPrefix,
    suggestions: suggestionList(suggestions),
  });
}

function isPathPrefix(value: unknown): value is string {
  return isFilledText(value, 200) && value.startsWith('/');
}

/**
 * Takes one to six suggestions. An empty list throws, so home, generic and each page rule have at
 * least one to offer.
 */
function suggestionList(value: unknown): AssistantSuggestion[] {
  if (!Array.isArray(value) || value.length < 1 || value.length > 6) {
    throw new Error('Invalid browser suggestions.');
  }
  return value.map((suggestion) => {
    const { response } = membersOf(suggestion);
    // A suggestion without a ready answer gets no response member at all, which is what fill tests
    // for later.
    if (response === undefined) return labelAndPrompt(suggestion);
    const { kind, markdown } = membersOf(response);
    if (kind !== 'fixed' || typeof markdown !== 'string') {
      throw new Error('Invalid browser suggestion response.');
    }
    return {
      ...labelAndPrompt(suggestion),
      response: { kind, markdown: suggestionText(markdown, 16_000) },
    };
  });
}

function labelAndPrompt(value: unknown) {
  const { label, prompt } = membersOf(value);
  return { label: suggestionText(label, 200), prompt: suggestionText(prompt, 2_000) };
}

function suggestionText(value: unknown, longest: number): string {
  if (!isFilledText(value, longest)) throw new Error('Invalid browser suggestion text.');
  return value;
}
