/*
 * Checks which copy of a preference wins, the host's or the page's, and how each brings the other
 * up to date. Two maps play the two stores, so a test can set one side behind the other's back and
 * then read both. They are made anew for each test.
 */
import { beforeEach, expect, test } from 'vitest';
import { createPreferenceStorage } from './preference-storage.ts';

let local: Map<string, string>;
let kept: Map<string, string>;
let preferences: ReturnType<typeof createPreferenceStorage>;

beforeEach(() => {
  local = new Map();
  kept = new Map();
  const host = {
    getUiPreference: (key: string) => kept.get(key) ?? null,
    // Map.set returns the map, so this reports true, as a host that has kept the value.
    setUiPreference: (key: string, value: string) => Boolean(kept.set(key, value)),
  };
  preferences = createPreferenceStorage(storageOf(local), host);
});

function storageOf(map: Map<string, string>): Storage {
  return {
    getItem: (key: string) => map.get(key) ?? null,
    setItem: (key: string, value: string) => void map.set(key, value),
    removeItem: (key: string) => void map.delete(key),
  } as Storage;
}

// Undefined leaves a store without the key. An empty text from the host is a value of its own and
// wins over "light".
test.each([
  ['dark', 'light', 'dark'],
  [undefined, 'light', 'light'],
  ['', 'light', ''],
  [undefined, undefined, null],
])('the host holds %j and the page %j: it is %j', (hostValue, mirrored, value) => {
  if (hostValue !== undefined) kept.set('themeMode', hostValue);
  if (mirrored !== undefined) local.set('orvan.themeMode', mirrored);
  expect(preferences.getUiPreference('themeMode')).toBe(value);
});

// Without a host, the page's copy alone must answer.
test('a value is written as text, for the page and for the host', () => {
  preferences.setUiPreference('sidebarWidth', 240);
  expect([local.get('orvan.sidebarWidth'), kept.get('sidebarWidth')]).toEqual(['240', '240']);
  const alone = createPreferenceStorage(storageOf(local));
  alone.setUiPreference('sidebarWidth', 300);
  expect(alone.getUiPreference('sidebarWidth')).toBe('300');
});

test('the page’s whole copy repairs sites that the host had cut short', () => {
  const whole = '{"https://example.com":true}';
  kept.set('browserAssistantOpen', whole.slice(0, 12));
  local.set('orvan.browserAssistantOpen', '["not", "a map"]');
  expect(preferences.getUiPreference('browserAssistantOpen')).toBe(whole.slice(0, 12));
  local.set('orvan.browserAssistantOpen', whole);
  expect(preferences.getUiPreference('browserAssistantOpen')).toBe(whole);
  expect(kept.get('browserAssistantOpen')).toBe(whole);
});

test('state that a page kept for itself moves to the host, until it is reset there', () => {
  const { getItem, setItem } = preferences.persistentPreferenceStorage('onboardingState');
  expect(getItem('old-key')).toBeNull();
  local.set('old-key', 'step 2');
  expect(getItem('old-key')).toBe('step 2');
  expect(kept.get('onboardingState')).toBe('step 2');

  // From here on the host's value wins, and reading it also overwrites the page's old "step 2".
  kept.set('onboardingState', 'step 3');
  expect(getItem('old-key')).toBe('step 3');
  expect(local.get('old-key')).toBe('step 3');
  setItem('old-key', 'step 4');
  expect(kept.get('onboardingState')).toBe('step 4');

  // Empty text means a reset, unlike a missing value: the old key has to go, or its "step 4" could
  // move to the host again.
  kept.set('onboardingState', '');
  expect(getItem('old-key')).toBe('');
  expect(local.has('old-key')).toBe(false);
});
