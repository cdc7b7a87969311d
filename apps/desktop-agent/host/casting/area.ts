import type { Host, HostArea } from '../area.ts';
import { browserPageTitle } from '../tabs/contract.ts';
import { UI_PARTITION } from '../windows/contract.ts';
import { type CastService, createBrowserCastService } from './cast-service.ts';
import { createCastDiscovery } from './receivers/cast-discovery.ts';
import { createCastRecorder } from './recorder.ts';
import { createShareSources } from './sharing/share-sources.ts';
import { createDisplaySourceChooser } from './sharing/source-chooser.ts';
import { createDisplaySourceDialog } from './sharing/source-dialog.ts';

export function create({ areas, shell, bridge, restart }: Host): HostArea {
  const { displayCapture, dialogs, menus, system, views } = shell;
  let service: CastService | undefined;

  function createService(): CastService {
    const { tabs, windows } = areas;
    const getWindow = () => windows.workspace.current;
    return createBrowserCastService({
      displayCapture,
      dialogs,
      menus,
      system,
      platform: process.platform,
      discovery: createCastDiscovery(),
      openRecording: createCastRecorder({ views, displayCapture, ipc: bridge.authorizedIpc }),
      getWindow,
      resolveTab() {
        const tab = tabs.selectedIn(getWindow());
        return tab && tabs.isLive(tab) ? { view: tab.view, title: browserPageTitle(tab) } : undefined;
      },
      publish(state) {
        const window = getWindow();
        if (window) bridge.events.pushToWindow(window, 'orvan-cast:state', state);
      },
      restart: async () => (await areas.windows.mayQuit()) && restart(),
    });
  }

  /** The service, made at first use: most people never cast. */
  function castService(): CastService {
    service ??= createService();
    return service;
  }

  function answerMethods(): void {
    const { mainIpc } = bridge;
    mainIpc.handle('orvan-cast:options', (_, options) => castService().getPanelData(options));
    mainIpc.handle('orvan-cast:start-device', (_, request) => castService().startDeviceCast(request));
    mainIpc.handle('orvan-cast:screen-settings', () => castService().offerScreenRecordingSettings());
    mainIpc.handle('orvan-cast:state', () => castService().getState());
    mainIpc.handle('orvan-cast:show-menu', async () => {
      await castService().showMenu();
      return { ok: true };
    });
    mainIpc.handle('orvan-cast:stop', () => {
      castService().stop();
      return { ok: true };
    });
  }

  function connect(): void {
    const { tabs, windows, permissions } = areas;
    answerMethods();
    const choose = createDisplaySourceChooser({
      tabs,
      permissions,
      listSources: createShareSources({ tabs, displayCapture }),
      prompt: createDisplaySourceDialog({
        views,
        tabs,
        ipc: bridge.authorizedIpc,
        watchKeys: windows.watchKeys,
      }),
      dialogs,
      openUrl: system.openUrl,
      isScreenBlocked: () => false,
    });
    tabs.listen({
      partitionUsed({ name }) {
        if (name !== UI_PARTITION) displayCapture.answerRequest(name, choose);
      },
      needsPage: ({ view }) => displayCapture.isWatched(view),
    });
  }

  return { connect, stop: () => service?.dispose() };
}
