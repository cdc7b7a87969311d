import { isFilledText, listOf } from '#shared/checks.ts';
import type { NextAction } from '#shared/turns/execution.ts';
import { type ProductPolicy, policyUnavailable } from '../hosted/policy/product-policy.ts';

/** The suggestions that may be shown, in the service's own words and order. */
export function normalizeFollowUpSuggestions({ suggestions }: { readonly suggestions?: unknown }): string[] {
  return listOf(suggestions).filter((suggestion) => isFilledText(suggestion, 200));
}

/** Buttons that send a suggestion. It only asks, so it changes nothing by itself. */
export function followUpActionsFromSuggestions(
  { getDesktopProductPolicy }: Pick<ProductPolicy, 'getDesktopProductPolicy'>,
  suggestions: unknown,
): NextAction[] {
  const texts = listOf(suggestions);
  if (texts.length === 0) return [];
  const presentation = getDesktopProductPolicy()?.reportPresentation?.followUp;
  if (!presentation) throw policyUnavailable('Refresh report presentation policy before continuing.');
  const { reason } = presentation;
  return texts
    .filter((text) => isFilledText(text))
    .map((text) => ({ label: text.trim(), command: text.trim(), risk: 'read_only', reason }));
}
