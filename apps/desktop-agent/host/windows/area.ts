import type { Host, HostArea } from '../area.ts';
import type { AppWindows } from './contract.ts';
import { createShellWindows } from './shell-windows.ts';
import { createWorkspaceWindows } from './workspace-windows.ts';

export function create(host: Host): HostArea<AppWindows> {
  const { areas, shell, settings, bridge, processes } = host;
  const workspace = createWorkspaceWindows((view) => areas.tabs.pageIdOf(view));
  const windows = createShellWindows({
    windows: shell.windows,
    workArea: () => shell.screens.primary.workArea,
    workspace,
    title: settings.orvanProductName,
    theme: host.theme,
    pageScripts: () => [bridge.pageScript()],
    fill: processes.frontend.loadFrontend,
    opened: (window) => areas.tabs.attachWindow(window),
    pagesClosed: (pageIds) => areas.tabs.pagesClosed(pageIds),
    showError: host.showError,
    quitting: host.quitting,
    inBackground: settings.inBackground,
  });
  return { service: { ...windows, workspace } };
}
