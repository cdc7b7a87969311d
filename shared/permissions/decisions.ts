export type SavedDecision = 'granted' | 'denied';
/** What is decided about a capability of a site; `default` is no decision. */
export type Decision = SavedDecision | 'default';
/** An answer to a site's question; `once` allows for this visit of the page. */
export type PromptDecision = Decision | 'once';

export function isSavedDecision(value: unknown): value is SavedDecision {
  return value === 'granted' || value === 'denied';
}

export function isDecision(value: unknown): value is Decision {
  return value === 'default' || isSavedDecision(value);
}

export function permissionDecision(value: unknown): Decision {
  return isSavedDecision(value) ? value : 'default';
}
