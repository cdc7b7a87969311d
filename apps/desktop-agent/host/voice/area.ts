import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { HostArea } from '../area.ts';
import type { Voice } from './contract.ts';

export const preferences = {
  switches: { dictationEnabled: true, wakeWordEnabled: false },
} satisfies AreaPreferences;

export function create(): HostArea<Voice> {
  return { service: { overlayWindow: undefined } };
}
