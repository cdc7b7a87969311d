import type { UiPreferenceKey } from '#shared/app/ui-preferences.ts';
import type { MediaProvider } from '#shared/tabs/pages.ts';
import type { ApiRequest } from '../globals/api.ts';
import type { Execution } from '../tasks/operations.ts';

export interface MusicSources {
  readonly apiRequest: ApiRequest;
  getUiPreference(key: UiPreferenceKey): string | null;
  setUiPreference(key: UiPreferenceKey, value: unknown): void;
  revealProgressiveFeature(name: string): void;
  /** Brings the service's tab to the front, or opens one. */
  showPlayer(service: MediaProvider): Promise<unknown>;
  /** Whether licensed audio can play in our browser. Asked when Spotify is first wanted. */
  supportsProtectedPlayback(): Promise<boolean>;
  /** In the system's browser. */
  openExternalUrl(url: string): Promise<{ readonly ok: boolean } | undefined>;
  /** Tells the user what went wrong. */
  announce(text: string): void;
}

/** The music controls of sidebar and toolbar, which follow what the players in the tabs do. */
export interface MusicWidget {
  /** Takes over the service and the state when a task has played music. */
  syncFromExecution(execution: Execution): void;
  togglePopover(place?: 'sidebar' | 'toolbar'): void;
  closePopover(): void;
  toggleMedia(): Promise<void>;
  /** Fails when the player could not be opened. */
  playFromQuery(query: string, service?: MediaProvider): Promise<unknown>;
  dispose(): void;
}
