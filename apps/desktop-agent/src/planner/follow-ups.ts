import { isFilledText, listOf } from '#shared/checks.ts';
import { type ProductPolicy, policyUnavailable } from '../hosted/policy/product-policy.ts';

/** A suggestion as a button that sends it. */
export interface FollowUpAction {
  readonly label: string;
  readonly command: string;
  readonly reason: string;
}

/** The suggestions that may be shown, in the service's own words and order. */
export function normalizeFollowUpSuggestions({ suggestions }: { readonly suggestions?: unknown }): string[] {
  return listOf(suggestions).filter((suggestion) => isFilledText(suggestion, 200));
}

export function followUpActionsFromSuggestions(
  { getDesktopProductPolicy }: Pick<ProductPolicy, 'getDesktopProductPolicy'>,
  suggestions: unknown,
): FollowUpAction[] {
  const texts = listOf(suggestions);
  if (texts.length === 0) return [];
  const presentation = getDesktopProductPolicy()?.reportPresentation?.followUp;
  if (!presentation) throw policyUnavailable('Refresh report presentation policy before continuing.');
  return texts
    .filter((text) => isFilledText(text))
    .map((text) => ({ label: text.trim(), command: text.trim(), reason: presentation.reason }));
}
