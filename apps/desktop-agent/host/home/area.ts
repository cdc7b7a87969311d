import { type AreaPreferences, matching } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';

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

export function create({ areas, bridge }: Host): HostArea {
  return {
    connect: () =>
      areas.windows.offerCommands({
        toggleSidebar: (window) => bridge.events.pushToWindow(window, 'orvan-sidebar:toggle'),
      }),
  };
}
