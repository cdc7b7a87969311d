import { expect, test, vi } from 'vitest';
import type { PreferenceValues, UiPreferenceStore } from '../app/preferences/ui-preference-store.ts';
import { initializeAskPreferences } from './ask-preferences.ts';

test.each<[string, PreferenceValues, boolean, object | undefined]>([
  [
    'a new profile',
    {},
    false,
    { askPanelPosition: 'left', askPanelLayout: 'docked', askIntroductionSeen: 'false' },
  ],
  [
    'a panel that floated',
    { askPanelPosition: 'floating', askIntroductionSeen: 'false' },
    true,
    { askPanelPosition: 'right', askPanelLayout: 'floating' },
  ],
  [
    'a profile that lacks nothing is not written',
    { askPanelPosition: 'right', askPanelLayout: 'docked', askIntroductionSeen: 'true' },
    true,
    undefined,
  ],
])('%s', (_, values, existed, written) => {
  const setStrings = vi.fn(() => true);
  const store: Partial<UiPreferenceStore> = { read: () => values, setStrings };
  initializeAskPreferences(store as UiPreferenceStore, existed);
  expect(setStrings.mock.calls).toEqual(written ? [[written]] : []);
});
