import type { ComposerSuggestion } from '../../contracts/globals/utilities.ts';
import { CLOCK } from './format-utils.ts';
import { validDate } from './valid-date.ts';

export function normalizedCommandKey(command: unknown): string {
  return String(command ?? '')
    .trim()
    .replace(/\s+/g, ' ')
    .toLowerCase();
}

/** The first item of each command; items without one go. */
export function uniqueCommands<Item extends { readonly command?: string }>(items: readonly Item[]): Item[] {
  const seen = new Set(['']);
  return items.filter((item) => {
    const key = normalizedCommandKey(item.command);
    if (seen.has(key)) return false;
    seen.add(key);
    return true;
  });
}

/** The JSON object written in a text, perhaps as the item of a list. */
export function parseMaybeJson(value: unknown): Record<string, unknown> | null {
  const text = String(value ?? '')
    .trim()
    .replace(/^[-*\s]+/, '');
  if (!text.startsWith('{') || !text.endsWith('}')) return null;
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

export function formattedComposerAutocompleteLabel(value: unknown): string {
  const label = String(value ?? '').trim() || 'Untitled workflow';
  if (label !== label.toLowerCase()) return label;
  const [first = ''] = label;
  return first.toUpperCase() + label.slice(first.length);
}

/** How well a suggestion fits what was typed, already trimmed and in lower case. 0 does not fit. */
export function composerAutocompleteScore(item: ComposerSuggestion, query: string): number {
  const label = item.label.toLowerCase();
  if (label === query) return 140;
  if (label.startsWith(query)) return 120;
  if (label.includes(query)) return 100;
  const words = query.split(/\s+/).filter(Boolean);
  return words.every((word) => item.searchText.includes(word)) ? 70 + words.length : 0;
}

export function highlightComposerAutocompleteText(value: string, query: string) {
  const start = value.toLowerCase().indexOf(query);
  if (start < 0) return { before: value, match: '', after: '' };
  const end = start + query.length;
  return { before: value.slice(0, start), match: value.slice(start, end), after: value.slice(end) };
}

export function formatHistoryTime(value: string | number | Date): string {
  const time = validDate(value);
  if (!time) return '';
  return time.toLocaleString(undefined, {
    month: 'short',
    day: 'numeric',
    ...CLOCK,
  });
}
