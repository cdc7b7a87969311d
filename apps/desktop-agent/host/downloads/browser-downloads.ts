// The files that web pages download: where each goes, what the UI hears of it, and its controls.
import { basename, dirname, join } from 'node:path';

import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { Done } from '#shared/contracts/area-contract.ts';
import type { DownloadRecord } from '#shared/downloads/contract.ts';
import { safeHistoryUrl } from '#shared/tabs/history.ts';
import type {
  Dialogs,
  Download,
  DownloadState,
  DownloadTarget,
  PageView,
  Partition,
  ShellWindow,
} from '#shell/types/index.ts';
import type { Tab } from '../tabs/contract.ts';
import { type DownloadHistoryStore, type KeptDownload, newDownloadId } from './download-history.ts';
import { safeDownloadFilename, uniqueDownloadPath } from './download-paths.ts';

export interface BrowserDownloads {
  configureBrowserDownloads(partition: Partition): void;
  /** Downloads an address to a path that the person has chosen. The page stays; a failure is told in the list. */
  downloadTo(view: PageView, url: string, path: string): Promise<void>;
  /** Pauses, resumes or cancels a running download, or begins an interrupted one anew. */
  control(id: string, action: string): Promise<Done>;
  /** Whether the application may end: the person is asked when that would lose what is being downloaded. */
  confirmQuit(): Promise<boolean>;
}

/** A row of the list, with what it takes to get its file once more. */
interface Row {
  readonly id: string;
  /** The tab that it came from. */
  readonly sourceId: string;
  /** Undefined for a private tab. */
  readonly history: DownloadHistoryStore | undefined;
  readonly partition: string;
  readonly referrer: string;
  /** Undefined for what only a form brings. */
  readonly url: string | undefined;
  /** For another attempt. */
  readonly chooseTarget: () => Promise<DownloadTarget>;
}

type Progress = Omit<DownloadState, 'savePath'>;

const WAITING: Progress = {
  phase: 'progressing',
  paused: false,
  canResume: false,
  receivedBytes: 0,
  totalBytes: 0,
  failure: undefined,
};

export function createBrowserDownloads(parts: {
  readonly tabOf: (view: PageView) => Tab | undefined;
  /** Without a name that of the active profile. */
  readonly partition: (name?: string) => Partition;
  readonly folder: () => Promise<string>;
  /** The active profile's. */
  readonly history: () => DownloadHistoryStore | undefined;
  readonly publish: (record: DownloadRecord) => void;
  readonly started: (download: Download, tab: Tab) => void;
  readonly dialogs: Pick<Dialogs, 'saveFile' | 'message'>;
  readonly window: () => ShellWindow | undefined;
  /** A build that may write only where the person has pointed. */
  readonly asksWhereToSave: boolean;
}): BrowserDownloads {
  const reservedDownloadPaths = new Set<string>();
  const running = new Map<string, Pick<Download, 'cancel'> & Partial<Download>>();
  const interrupted = new Map<string, Row>();

  async function chooseTarget(download: Download): Promise<DownloadTarget | undefined> {
    const { view, suggestedFilename } = download;
    const tab = view && parts.tabOf(view);
    if (!tab) return askPerson(download);
    // Now, because the download may outlive this profile's time.
    const history = tab.incognito ? undefined : parts.history();
    parts.started(download, tab);
    const target = parts.asksWhereToSave ? await askPerson(download) : await freeTarget(suggestedFilename);
    if (target)
      follow(download, target.path, {
        id: newDownloadId(),
        sourceId: tab.id,
        history,
        partition: download.partition,
        referrer: tab.currentUrl,
        url: download.repeatUrl,
        chooseTarget: async () => (parts.asksWhereToSave ? target : freeTarget(suggestedFilename)),
      });
    return target;
  }

  async function askPerson({ view, suggestedFilename }: Download): Promise<DownloadTarget | undefined> {
    const defaultPath = join(await parts.folder(), safeDownloadFilename(suggestedFilename));
    const path = await parts.dialogs.saveFile({ window: view?.window, defaultPath });
    return path === undefined ? undefined : { path };
  }

  /** A name of its own, and the next one when a file has come to it before the download ends. */
  async function freeTarget(filename: string, folder?: string): Promise<DownloadTarget> {
    let path = '';
    async function reserve(): Promise<string> {
      reservedDownloadPaths.delete(path);
      path = await uniqueDownloadPath(folder ?? (await parts.folder()), filename, reservedDownloadPaths);
      return path;
    }
    return { path: await reserve(), otherwise: reserve };
  }

  function follow(download: Download, firstPath: string, row: Row): void {
    function hear(): void {
      const { state } = download;
      tell(row, state.savePath || firstPath, state);
      if (state.phase === 'progressing' || state.canResume) return;
      running.delete(row.id);
      reservedDownloadPaths.delete(state.savePath);
    }

    running.set(row.id, download);
    download.on('progress', hear);
    download.on('done', hear);
    hear();
  }

  function tell(row: Row, path: string, progress: Progress): void {
    const { phase: state, paused, canResume, receivedBytes, totalBytes, failure } = progress;
    const isOver = state === 'completed' || state === 'cancelled';
    const recovery = state === 'interrupted' && canResume ? 'resume' : row.url ? 'retry' : '';
    if (state === 'interrupted' && recovery === 'retry') interrupted.set(row.id, row);
    const sourceUrl = safeHistoryUrl(row.url ?? '');
    const record: KeptDownload = {
      id: row.id,
      sourceId: row.sourceId,
      filename: basename(path),
      state,
      receivedBytes,
      totalBytes,
      paused: paused && state === 'progressing',
      reason: state === 'interrupted' ? (storageTrouble(failure) ?? failure?.message ?? '') : '',
      recovery: isOver ? '' : recovery,
      savePath: state === 'completed' ? path : '',
      sourceUrl,
      retryFolder: !isOver && sourceUrl && sourceUrl === row.url ? dirname(path) : '',
      updatedAt: new Date().toISOString(),
    };
    row.history?.upsert(record).catch(() => {});
    parts.publish(record);
  }

  /** Asks for the file without any page, which might show it, or object to being left. */
  async function begin(row: Row, url: string, target: DownloadTarget): Promise<void> {
    const stop = new AbortController();
    const { signal } = stop;
    running.set(row.id, { cancel: async () => stop.abort() });
    tell(row, target.path, WAITING);
    try {
      const { referrer } = row;
      const { downloads } = parts.partition(row.partition);
      follow(await downloads.begin(url, { referrer, target, signal }), target.path, row);
    } catch (error) {
      running.delete(row.id);
      reservedDownloadPaths.delete(target.path);
      const failure = error instanceof Error ? error : new Error(String(error));
      tell(row, target.path, { ...WAITING, phase: signal.aborted ? 'cancelled' : 'interrupted', failure });
    }
  }

  async function downloadTo(view: PageView, url: string, path: string): Promise<void> {
    const tab = parts.tabOf(view);
    const row: Row = {
      id: newDownloadId(),
      sourceId: tab?.id ?? '',
      history: tab?.incognito ? undefined : parts.history(),
      partition: view.partition,
      referrer: view.state.url,
      url,
      // What lies there by then, nobody has agreed to replace.
      chooseTarget: () => freeTarget(basename(path), dirname(path)),
    };
    await begin(row, url, { path });
  }

  async function retry(id: string): Promise<Done> {
    const row = interrupted.get(id) ?? (await earlierRow(id));
    interrupted.delete(id);
    if (!row?.url || running.has(id)) return { ok: false };
    void begin(row, row.url, await row.chooseTarget());
    return { ok: true };
  }

  /** A row for a download that was interrupted before the application was last started. */
  async function earlierRow(id: string): Promise<Row | undefined> {
    const history = parts.history();
    const record = (await history?.list())?.find(
      (one) => one.id === id && one.state === 'interrupted' && one.recovery === 'retry',
    );
    return (
      record && {
        id,
        sourceId: '',
        history,
        partition: parts.partition().name,
        referrer: '',
        url: record.sourceUrl,
        chooseTarget: () => freeTarget(record.filename, record.retryFolder),
      }
    );
  }

  async function control(id: string, action: string): Promise<Done> {
    if (action === 'retry') return retry(id);
    const download = running.get(id);
    const isPossible =
      action === 'pause' || action === 'cancel' || (action === 'resume' && download?.state?.canResume);
    const act = isPossible ? download?.[action] : undefined;
    if (!act) return { ok: false };
    return act().then(
      () => ({ ok: true }),
      () => ({ ok: false }),
    );
  }

  async function confirmQuit(): Promise<boolean> {
    const lost = [...running.values()];
    const window = parts.window();
    if (lost.length === 0 || !window) return true;
    const isBroken = lost.some(({ state }) => state?.phase === 'interrupted');
    const what = lost.length === 1 ? 'A download is' : `${lost.length} downloads are`;
    const { button } = await parts.dialogs.message({
      window,
      kind: 'question',
      message: `${what} ${isBroken ? 'not finished' : 'still running'}. Quit ${BRAND_NAME}?`,
      detail: isBroken
        ? 'What has arrived so far will be lost. The downloads list offers to resume it.'
        : 'What has arrived so far will be lost. You can start again from the downloads list.',
      buttons: ['Quit', 'Keep downloading'],
      defaultButton: 1,
      cancelButton: 1,
    });
    return button === 0;
  }

  return Object.freeze({
    confirmQuit,
    configureBrowserDownloads: (partition: Partition) => void partition.downloads.answerTarget(chooseTarget),
    downloadTo,
    control,
  });
}
