import type { Host, HostArea } from '../area.ts';

export function create({ areas, bridge }: Host): HostArea {
  return {
    listeners: {
      'orvan-runtime:service-connected': () => bridge.events.pushToAll('orvan-home:service-connected'),
      'orvan-home:todos-changed': () => bridge.events.pushToAll('orvan-home:todos'),
    },
    connect: () =>
      areas.windows.offerCommands({
        toggleSidebar: (window) => bridge.events.pushToWindow(window, 'orvan-sidebar:toggle'),
      }),
  };
}
