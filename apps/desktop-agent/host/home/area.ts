import { type AreaPreferences, matching } from '../app/preferences/preference-keys.ts';
import type { HostArea } from '../area.ts';

export const preferences = {
  texts: {
    sidebarCollapsed: {},
    sidebarHidden: {},
    sidebarWidth: {},
    topAppsVisibleSlots: { accept: matching(/^(?:[1-9]|1\d|20)$/), announced: true },
    sidebarPosition: { accept: matching(/^(?:left|top)$/), announced: true },
    sidebarLayoutVersion: {},
  },
} satisfies AreaPreferences;

export function create(): HostArea {
  return {};
}
