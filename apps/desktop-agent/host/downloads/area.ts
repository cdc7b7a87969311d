import { basename, join } from 'node:path';

import { logFailure } from '#common/storage/storage-trouble.ts';
import type { DownloadRecord } from '#shared/downloads/contract.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { Host, HostArea } from '../area.ts';
import { createBrowserDownloads } from './browser-downloads.ts';
import type { DirectDownload, Downloads } from './contract.ts';
import { createDownloadHistoryStore, type DownloadHistoryStore, newDownloadId } from './download-history.ts';
import { downloadsFolder } from './download-paths.ts';
import { retireDownloadTabOnCompletion } from './download-tabs.ts';
import { answerDownloadMethods, answerSavingMethods } from './host-methods.ts';

export function create({ areas, bridge, shell, profile, installation, quitting }: Host): HostArea<Downloads> {
  const { events, mainIpc } = bridge;
  let store: DownloadHistoryStore | undefined;
  const history = () => store;
  const publish = (record: DownloadRecord) => events.pushToAll('orvan-browser:download', record);

  const { configureBrowserDownloads, downloadTo, control, confirmQuit } = createBrowserDownloads({
    tabOf: (view) => areas.tabs.forView(view),
    partition: (name = profile.activeBrowserPartition()) => shell.partitions.get(name),
    folder: downloadsFolder,
    history,
    publish,
    started: (download, tab) =>
      retireDownloadTabOnCompletion(download, tab, {
        tabs: areas.tabs,
        workspace: areas.windows.workspace,
        events,
      }),
    dialogs: shell.dialogs,
    window: () => areas.windows.workspace.current,
    asksWhereToSave: installation.store === 'mac',
  });

  async function recordDirectDownload({ filename, savePath, totalBytes = 0 }: DirectDownload): Promise<void> {
    if (!store || !savePath || !filename) return;
    const record: DownloadRecord = {
      id: newDownloadId(),
      filename: basename(filename),
      state: 'completed',
      receivedBytes: totalBytes,
      totalBytes,
      paused: false,
      reason: '',
      recovery: '',
      savePath,
      sourceUrl: '',
      updatedAt: new Date().toISOString(),
    };
    await store.upsert(record).catch(logFailure);
    publish(record);
  }

  async function mayClose(window: ShellWindow): Promise<boolean> {
    const { workspaceWindows } = areas.windows.workspace;
    const endsAll = process.platform !== 'darwin' && workspaceWindows.every((other) => other === window);
    return !endsAll || quitting() || shell.partitions.engineAsksToClose || confirmQuit();
  }

  return {
    service: Object.freeze({ downloadTo, confirmQuit, mayClose, recordDirectDownload }),
    connect() {
      // Those with tabs ask when it is their turn to close.
      shell.windows.on('opened', (window) =>
        window.guardClose(async () =>
          areas.windows.workspace.registry.has(window) || (await mayClose(window)) ? 'close' : 'stay',
        ),
      );
      areas.tabs.listen({ partitionUsed: configureBrowserDownloads });
      answerDownloadMethods(mainIpc, {
        control,
        history,
        system: shell.system,
        tell: (window, notice) => events.pushToWindow(window, 'orvan-window:notice', notice),
      });
      answerSavingMethods(mainIpc, { recordDirectDownload }, shell.dialogs);
    },
    profileMembers: [
      {
        enter({ data }) {
          store = createDownloadHistoryStore(join(data, 'download-history.json'));
        },
      },
    ],
    // Waits for what is still to be written.
    finish: async () => store?.list(1),
  };
}
