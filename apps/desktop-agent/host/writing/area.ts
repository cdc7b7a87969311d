import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { HostArea } from '../area.ts';

export const preferences = { switches: { formAssistanceEnabled: true } } satisfies AreaPreferences;

export function create(): HostArea {
  return {};
}
