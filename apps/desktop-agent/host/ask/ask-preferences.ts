import { isPlainRecord } from '#shared/bridge/bounded-value.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { UiPreferenceStore } from '../app/preferences/ui-preference-store.ts';

const POSITIONS: readonly unknown[] = ['left', 'right'];
const LAYOUTS: readonly unknown[] = ['docked', 'floating'];

/**
 * Gives a profile the choices of the Ask panel it lacks. A panel that once floated stood in the position's place.
 * Nothing is written when nothing is missing: a second launch must not overwrite what the running one just stored.
 */
export function initializeAskPreferences(store: UiPreferenceStore, fileExisted: boolean): void {
  const { askPanelPosition, askPanelLayout, askIntroductionSeen } = store.read();
  const floated = askPanelPosition === 'floating';
  const missing = {
    ...(!POSITIONS.includes(askPanelPosition) && { askPanelPosition: floated ? 'right' : 'left' }),
    ...(!LAYOUTS.includes(askPanelLayout) && { askPanelLayout: floated ? 'floating' : 'docked' }),
    ...(askIntroductionSeen === undefined && { askIntroductionSeen: String(fileExisted) }),
  };
  if (Object.keys(missing).length === 0) return;
  if (!store.setStrings(missing)) throw new Error('Could not initialize Ask preferences.');
}

/** Where a floating panel sits in its window; the empty text forgets it. */
export function validFloatingPlacement(text: string): boolean {
  if (text === '') return true;
  const placement = text.length <= 512 ? parseJson(text) : undefined;
  if (!isPlainRecord(placement) || placement.version !== 1) return false;
  const { side, x, y, width, height } = placement;
  return (
    (side === 'left' || side === 'right') &&
    isWithin(x, 0, 1) &&
    isWithin(y, 0, 1) &&
    isWithin(width, 1, 16_384) &&
    isWithin(height, 1, 16_384)
  );
}

function isWithin(value: unknown, least: number, most: number): boolean {
  return typeof value === 'number' && value >= least && value <= most;
}
