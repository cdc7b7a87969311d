/*
 * Checks the settings that say how imported browsing is scored and which suggestions go with which
 * domains. A missing section gives null, while a section that is present must be right in full or
 * the check throws. Its parts are rebuilt from named members, and the lists, texts and domains in
 * them go through the small checks at the end. Those only accept or refuse; the one value that is
 * rewritten is the URL of a suggestion.
 */
import {
  integerWithin,
  isFilledText,
  isIntegerWithin,
  isNumberWithin,
  isOneOf,
  matches,
  membersOf,
  withoutAbsent,
} from '../../checks.ts';
import type { DomainRule } from '../domain-rules.ts';

export interface ChromeSuggestion {
  readonly type: 'action' | 'shortcut';
  readonly label: string;
  readonly title: string;
  readonly command: string;
  /** Always there for a shortcut. */
  readonly url?: string;
}

export interface ChromeOnboarding {
  readonly pinnedApps: number;
  /**
   * Zero is allowed and makes the summary fall back to emptySummary, whatever was matched.
   */
  readonly primaryCategoryLimit: number;
  readonly topDomainLimit: number;
  readonly summaryTemplate: string;
  readonly emptySummary: string;
  readonly listSeparator: string;
  readonly pairSeparator: string;
  readonly lastSeparator: string;
  /**
   * Their order is the order in which chromePatternSummary lists the categories.
   */
  readonly categoryRules: readonly (DomainRule & { readonly category: string })[];
}

/** How the domains of imported bookmarks and history are ranked, and what is suggested for them. */
export interface ChromeSuggestionPolicy {
  readonly onboarding?: ChromeOnboarding;
  readonly ranking: {
    /** What each bookmark adds to its domain's score. */
    readonly bookmarkWeight: number;
    /** The most that one history entry adds. */
    readonly maxVisitWeight: number;
    readonly topDomainLimit: number;
  };
  readonly suggestionLimit: number;
  readonly domainRules: readonly (DomainRule & { readonly template: ChromeSuggestion })[];
  /** Suggested along when one for a domain of the group is. */
  readonly companionGroups: readonly {
    readonly domains: readonly string[];
    readonly suggestions: readonly (ChromeSuggestion & {
      readonly domain: string;
      readonly score: number;
    })[];
  }[];
}

export function validateChromeSuggestionPolicy(value: unknown): ChromeSuggestionPolicy | null {
  if (value === undefined || value === null) return null;
  const section = membersOf(value);
  const suggestionLimit = integerWithin(section.suggestionLimit, 0, 20, 'Invalid Chrome suggestion limit.');
  const ranking = rankingPolicy(section.ranking);
  return withoutAbsent({
    onboarding: section.onboarding === undefined ? undefined : onboardingPolicy(section.onboarding),
    ranking,
    suggestionLimit,
    domainRules: list(section.domainRules, 100).map((rule) => ({
      ...domainRule(rule, 'Invalid Chrome domain matching rule.'),
      template: template(membersOf(rule).template),
    })),
    companionGroups: list(section.companionGroups, 20).map((group) => ({
      domains: list(membersOf(group).domains, 20).map(domain),
      suggestions: list(membersOf(group).suggestions, 20).map(companion),
    })),
  });
}

function rankingPolicy(value: unknown) {
  const { bookmarkWeight, maxVisitWeight, topDomainLimit } = membersOf(value);
  // The bookmark weight may be zero or a fraction, while the other two must be whole and at least
  // 1.
  if (
    !isNumberWithin(bookmarkWeight, 0, 100) ||
    !isIntegerWithin(maxVisitWeight, 1, 1_000) ||
    !isIntegerWithin(topDomainLimit, 1, 100)
  ) {
    throw new Error('Invalid Chrome ranking policy.');
  }
  return { bookmarkWeight, maxVisitWeight, topDomainLimit };
}

function onboardingPolicy(value: unknown): ChromeOnboarding {
  const section = membersOf(value);
  const limitMessage = 'Invalid Chrome onboarding limit.';
  return {
    pinnedApps: integerWithin(section.pinnedApps, 0, 5, limitMessage),
    primaryCategoryLimit: integerWithin(section.primaryCategoryLimit, 0, 20, limitMessage),
    topDomainLimit: integerWithin(section.topDomainLimit, 0, 100, limitMessage),
    summaryTemplate: text(section.summaryTemplate, 1_000),
    emptySummary: text(section.emptySummary, 1_000),
    listSeparator: text(section.listSeparator, 40),
    pairSeparator: text(section.pairSeparator, 40),
    lastSeparator: text(section.lastSeparator, 40),
    categoryRules: list(section.categoryRules, 100).map((rule) => ({
      ...domainRule(rule, 'Invalid Chrome category rule.'),
      category: text(membersOf(rule).category, 100),
    })),
  };
}

/**
 * The suggestion's members stand beside domain and score in the same object, not under a template
 * member as in a domain rule, so the whole value is passed on to template.
 */
function companion(value: unknown) {
  const { score, domain: name } = membersOf(value);
  if (!isNumberWithin(score, 0, 1_000)) throw new Error('Invalid Chrome companion priority.');
  return { ...template(value), domain: domain(name), score };
}

function template(value: unknown): ChromeSuggestion {
  const { type, label, title, command, url } = membersOf(value);
  if (!isOneOf(type, ['action', 'shortcut'] as const)) throw new Error('Invalid Chrome suggestion type.');
  // An action may go without a URL, but one that it does give must pass the same check as a
  // shortcut's.
  if (type === 'shortcut' && !url) throw new Error('Chrome shortcut needs a URL.');
  return withoutAbsent({
    type,
    label: text(label, 40),
    title: text(title, 100),
    command: text(command, 4_000),
    url: url === undefined ? undefined : shortcutUrl(url),
  });
}

/**
 * Returns the address as the URL parser writes it, so a host in capitals comes back in lower case
 * and a bare host gains a final slash. Text that is no address throws the parser's own TypeError
 * before the check below.
 */
function shortcutUrl(value: unknown): string {
  const url = new URL(String(value));
  if (url.protocol !== 'https:' || url.username || url.password)
    throw new Error('Invalid Chrome shortcut URL.');
  return url.href;
}

function domainRule(value: unknown, message: string): DomainRule {
  const { includeSubdomains, domain: name } = membersOf(value);
  if (typeof includeSubdomains !== 'boolean') throw new Error(message);
  return { domain: domain(name), includeSubdomains };
}

/**
 * Accepts lower-case names with a dot before a last part of two or more letters: mail.google.com
 * passes, while GitHub.com fails on its capitals and localhost for want of a dot.
 * chromePatternSummary lowers the imported domains to fit the rules kept here.
 */
function domain(value: unknown): string {
  if (!matches(value, /^[a-z0-9]+(?:[.-][a-z0-9]+)*\.[a-z]{2,}$/)) {
    throw new Error('Invalid Chrome suggestion domain.');
  }
  return value;
}

/**
 * Sets an upper bound only, so an empty list passes. It hands back the same array, which the
 * callers map into new ones.
 */
function list(value: unknown, most: number): unknown[] {
  if (!Array.isArray(value) || value.length > most) throw new Error('Invalid Chrome suggestion list.');
  return value;
}

function text(value: unknown, longest: number): string {
  if (!isFilledText(value, longest)) throw new Error('Invalid Chrome suggestion text.');
  return value;
}
