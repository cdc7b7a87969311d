import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { HostArea } from '../area.ts';

export const preferences = { texts: { lastWorkspaceTaskId: {} } } satisfies AreaPreferences;

export function create(): HostArea {
  return {};
}
