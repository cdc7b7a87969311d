import type { Host, HostArea } from '../area.ts';

export function create({ areas, bridge }: Host): HostArea {
  return {
    connect: () =>
      areas.windows.offerCommands({
        toggleSidebar: (window) => bridge.events.pushToWindow(window, 'orvan-sidebar:toggle'),
      }),
  };
}
