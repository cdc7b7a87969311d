import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { HostArea } from '../area.ts';

export const preferences = { switches: { formAutofillEnabled: true } } satisfies AreaPreferences;

export function create(): HostArea {
  return {};
}
