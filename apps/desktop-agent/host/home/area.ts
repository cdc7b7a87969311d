import type { Host, HostArea } from '../area.ts';

export function create({ areas, bridge }: Host): HostArea {
  return {
    listeners: {
      'orvan-runtime:service-connected': () => bridge.events.pushToAll('orvan-home:service-connected'),
    },
    connect: () =>
      areas.windows.offerCommands({
        toggleSidebar: (window) => bridge.events.pushToWindow(window, 'orvan-sidebar:toggle'),
      }),
  };
}
