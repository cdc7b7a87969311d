/*
 * Turns one step of a recipe into a checked RecipeStep. The operation name is normalized and must
 * be in the browser contract's list, the address must lie within the given domains, and texts are
 * trimmed and cut to length. An unlisted operation, a goto without an accepted address or a wait
 * that is no finite number throws, while texts and waits that are merely too long are cut back.
 */
import { isOneOf, textOf, type UnreadMembers } from '#shared/checks.ts';
import type { SignedRecipe } from '#shared/providers/recipe-risk.ts';
import { isWithinDomain, plainHostname } from '#shared/web/web-url.ts';
import { REMOTE_BROWSER_PLAN_ACTIONS } from '../../browser/contract.ts';

/** The texts a step may carry, each with its longest length. */
const TEXTS = { text: 300, label: 200, placeholder: 200, value: 2000, key: 40 } as const;

type Text = keyof typeof TEXTS;

export interface RecipeStep extends Readonly<Partial<Record<Text, string>>> {
  readonly op: (typeof REMOTE_BROWSER_PLAN_ACTIONS)[number];
  readonly purpose: string;
  /** Empty when it led out of the recipe's domains. */
  readonly url?: string;
  readonly milliseconds?: number;
}

export function recipeStep(
  step: UnreadMembers<SignedRecipe['steps'][number]>,
  domains: readonly string[],
): RecipeStep {
  const op = recipeName(step.op);
  if (!isOneOf(op, REMOTE_BROWSER_PLAN_ACTIONS)) {
    throw new Error('Provider recipe operation is not allowed.');
  }
  const url = step.url ? urlWithin(domains, step.url) : undefined;
  // Other operations keep a rejected address as an empty string, which stays distinct from
  // undefined for a step that gave none.
  if (op === 'goto' && !url) {
    throw new Error('Provider recipe navigation is outside its declared domains.');
  }
  // Empty texts are left out, so their keys are absent from the result.
  const texts = (Object.keys(TEXTS) as Text[])
    .filter((name) => step[name])
    .map((name) => [name, shortText(step[name], TEXTS[name])]);
  return {
    op,
    purpose: shortText(step.purpose, 300),
    ...(url !== undefined && { url }),
    ...Object.fromEntries(texts),
    ...(step.milliseconds ? { milliseconds: waitingTime(step.milliseconds) } : {}),
  };
}

/** An id in the one form in which it is compared. */
export function recipeName(value: unknown): string {
  // Cutting and lowercasing come before the filter: " Go To! " becomes "goto".
  return shortText(value, 120)
    .toLowerCase()
    .replace(/[^a-z0-9_.-]/g, '');
}

/** The host that a recipe is for; empty for what is no host name. */
export function recipeDomain(value: unknown): string {
  const domain = shortText(value, 255)
    .toLowerCase()
    .replace(/^www\./, '');
  return /^[a-z0-9.-]+$/.test(domain) ? domain : '';
}

function urlWithin(domains: readonly string[], value: unknown): string {
  const url = URL.parse(textOf(value));
  if (url?.protocol !== 'https:') return '';
  const host = plainHostname(url);
  // recipeDomain gives an empty string for what is no host, so empty domains are skipped here and
  // match nothing.
  return domains.some((domain) => domain && isWithinDomain(host, domain)) ? url.href : '';
}

function waitingTime(value: unknown): number {
  const milliseconds = Number(value);
  if (!Number.isFinite(milliseconds)) throw new Error('Provider recipe number is invalid.');
  // A wait of 100 becomes 250 and one of 60000 becomes 5000.
  return Math.min(Math.max(milliseconds, 250), 5000);
}

function shortText(value: unknown, longest: number): string {
  return textOf(value).trim().slice(0, longest);
}
