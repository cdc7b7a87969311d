import type { LibraryFilter } from '../../../contracts/skills/personal-agents.ts';

const PENDING_FILTER = 'orvan.pendingAgentLibraryFilter';

/** Which agents the library shows, in the order of its buttons. */
export const AGENT_LIBRARY_FILTERS: readonly (readonly [LibraryFilter, label: string])[] = [
  ['all', 'All'],
  ['orvanta', 'Orvanta'],
  ['personal', 'Personal'],
  ['community', 'Community'],
];

/** What another page has left for the library that is opened next. It holds once. */
export function pendingLibraryFilter(): LibraryFilter {
  try {
    const pending = localStorage.getItem(PENDING_FILTER);
    localStorage.removeItem(PENDING_FILTER);
    return AGENT_LIBRARY_FILTERS.find(([filter]) => filter === pending)?.[0] ?? 'all';
  } catch {
    return 'all';
  }
}

export function keepLibraryFilter(filter: LibraryFilter): void {
  try {
    localStorage.setItem(PENDING_FILTER, filter);
  } catch {
    // Then the library shows all.
  }
}
