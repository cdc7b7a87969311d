// The files that web pages download: where each goes, what the UI hears of it, and its controls.
import { basename, join } from 'node:path';

import type { Done } from '#shared/contracts/area-contract.ts';
import type { DownloadRecord } from '#shared/downloads/contract.ts';
import { safeHistoryUrl } from '#shared/tabs/history.ts';
import type { Dialogs, Download, PageView, Partition } from '#shell/types/index.ts';
import type { Tab } from '../tabs/contract.ts';
import { type DownloadHistoryStore, newDownloadId } from './download-history.ts';
import { safeDownloadFilename, uniqueDownloadPath } from './download-paths.ts';

/** A path that the person chose is forgotten when its download hasn't begun this long after it was asked for. */
const CHOICE_LIFETIME_MS = 5_000;

export interface BrowserDownloads {
  configureBrowserDownloads(partition: Partition): void;
  /** Has the page download an address to a path that the person has chosen. */
  downloadTo(view: PageView, url: string, path: string): Promise<void>;
  /** Pauses, resumes or cancels a running download. */
  control(id: string, action: string): Promise<Done>;
}

interface ChosenPath {
  readonly view: PageView;
  readonly url: string;
  readonly path: string;
}

export function createBrowserDownloads(parts: {
  readonly tabOf: (view: PageView) => Tab | undefined;
  readonly folder: () => Promise<string>;
  /** The active profile's. */
  readonly history: () => DownloadHistoryStore | undefined;
  readonly publish: (record: DownloadRecord) => void;
  readonly started: (download: Download, tab: Tab) => void;
  readonly dialogs: Pick<Dialogs, 'saveFile'>;
  /** A build that may write only where the person has pointed. */
  readonly asksWhereToSave: boolean;
}): BrowserDownloads {
  const reservedDownloadPaths = new Set<string>();
  const chosenPaths = new Set<ChosenPath>();
  const running = new Map<string, Download>();

  async function chooseTarget(download: Download): Promise<string | undefined> {
    const tab = download.view && parts.tabOf(download.view);
    if (!tab) return askPerson(download);
    // Now, because the download may outlive this profile's time.
    const history = tab.incognito ? undefined : parts.history();
    parts.started(download, tab);
    const path =
      takeChosenPath(download) ??
      (parts.asksWhereToSave
        ? await askPerson(download)
        : await uniqueDownloadPath(await parts.folder(), download.suggestedFilename, reservedDownloadPaths));
    if (path !== undefined) follow(download, { sourceId: tab.id, path, history });
    return path;
  }

  async function askPerson({ view, suggestedFilename }: Download): Promise<string | undefined> {
    const defaultPath = join(await parts.folder(), safeDownloadFilename(suggestedFilename));
    return parts.dialogs.saveFile({ window: view?.window, defaultPath });
  }

  function takeChosenPath({ view, urlChain }: Download): string | undefined {
    const asked = urlChain.map(withoutFragment);
    const chosen = [...chosenPaths].find((choice) => choice.view === view && asked.includes(choice.url));
    if (chosen) chosenPaths.delete(chosen);
    return chosen?.path;
  }

  function follow(
    download: Download,
    {
      sourceId,
      path,
      history,
    }: { sourceId: string; path: string; history: DownloadHistoryStore | undefined },
  ): void {
    const id = newDownloadId();

    function publish(): void {
      const { phase: state, paused, canResume, receivedBytes, totalBytes } = download.state;
      if (state !== 'progressing' && !canResume) {
        running.delete(id);
        reservedDownloadPaths.delete(path);
      }
      const record: DownloadRecord = {
        id,
        sourceId,
        filename: basename(path),
        state,
        receivedBytes,
        totalBytes,
        paused: paused && state === 'progressing',
        savePath: state === 'completed' ? path : '',
        sourceUrl: safeHistoryUrl(download.url),
        updatedAt: new Date().toISOString(),
      };
      history?.upsert(record).catch(() => {});
      parts.publish(record);
    }

    running.set(id, download);
    download.on('progress', publish);
    download.on('done', publish);
    publish();
  }

  async function downloadTo(view: PageView, url: string, path: string): Promise<void> {
    const choice = { view, url: withoutFragment(url), path };
    chosenPaths.add(choice);
    try {
      await view.download(url);
    } finally {
      setTimeout(() => chosenPaths.delete(choice), CHOICE_LIFETIME_MS).unref();
    }
  }

  async function control(id: string, action: string): Promise<Done> {
    const download = running.get(id);
    const isPossible =
      action === 'pause' || action === 'cancel' || (action === 'resume' && download?.state.canResume);
    if (!download || !isPossible) return { ok: false };
    return download[action]().then(
      () => ({ ok: true }),
      () => ({ ok: false }),
    );
  }

  return Object.freeze({
    configureBrowserDownloads: (partition: Partition) => void partition.downloads.answerTarget(chooseTarget),
    downloadTo,
    control,
  });
}

const withoutFragment = (url: string) => url.replace(/#.*$/s, '');
