export type SavedDecision = 'granted' | 'denied';
/** `default` is no decision. */
export type Decision = SavedDecision | 'default';
/** `once` allows for this visit of the page. */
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
