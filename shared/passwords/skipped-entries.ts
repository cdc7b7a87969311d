import { pluralize } from '../text/pluralize.ts';

const MOST_NAMED = 5;

/**
 * Tells what an import has skipped. It names the sites, so that the person can look after them before the file is gone.
 * Empty for none.
 */
export function skippedEntries(count: number, sites: readonly string[] = []): string {
  if (count === 0) return '';
  const rest = sites.length - MOST_NAMED;
  const names = [...sites.slice(0, MOST_NAMED), ...(rest > 0 ? [`${rest} more`] : [])];
  const list = names.length > 0 ? `: ${new Intl.ListFormat('en').format(names)}` : '';
  return `Skipped ${pluralize(count, 'unsupported entry', 'unsupported entries')}${list}.`;
}
