import type { PreferencesRoute } from '#shared/tabs/internal-documents.ts';
import type { SettingsActions, SettingsFeature } from '../../contracts/settings/contract.ts';
import { createObservableStore } from '../core/observable-store.ts';

interface SettingsState {
  /** Null in every page but the Preferences document. */
  readonly route: PreferencesRoute | null;
  readonly section: string;
  readonly actions: SettingsActions | null;
}

export const settingsState = createObservableStore<SettingsState>({
  route: null,
  section: '',
  actions: null,
});

export const settings: SettingsFeature = {
  configure: (actions) => void settingsState.patch({ actions }),
  showRoute: (route, section) => void settingsState.patch({ route, section }),
};
