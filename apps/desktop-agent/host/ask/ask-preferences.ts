import type { UiPreferenceKey } from '#shared/app/ui-preferences.ts';
import { withoutAbsent } from '#shared/checks.ts';
import type { UiPreferenceStore } from '../app/preferences/ui-preference-store.ts';

const POSITIONS: readonly unknown[] = ['left', 'right'];
const LAYOUTS: readonly unknown[] = ['docked', 'floating'];

/**
 * Gives a profile the choices of the Ask panel it lacks. A panel that once floated stood in the position's place.
 * Nothing is written when nothing is missing: a second launch must not overwrite what the running one just stored.
 */
export function initializeAskPreferences(store: UiPreferenceStore, fileExisted: boolean): void {
  const stored: { readonly [Key in UiPreferenceKey]?: unknown } = store.read();
  const { askPanelPosition, askPanelLayout, askIntroductionSeen } = stored;
  const floated = askPanelPosition === 'floating';
  const [position, layout] = floated ? ['right', 'floating'] : ['left', 'docked'];
  const missing = withoutAbsent({
    askPanelPosition: POSITIONS.includes(askPanelPosition) ? undefined : position,
    askPanelLayout: LAYOUTS.includes(askPanelLayout) ? undefined : layout,
    askIntroductionSeen: askIntroductionSeen === undefined ? String(fileExisted) : undefined,
  } satisfies { [Key in UiPreferenceKey]?: string | undefined });
  if (Object.keys(missing).length === 0) return;
  if (!store.setStrings(missing)) throw new Error('Could not initialize Ask preferences.');
}
