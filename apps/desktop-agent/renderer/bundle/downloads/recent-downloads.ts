// The state behind the downloads button: the last downloads, and when their list opens and closes by itself.
import type { DownloadRecord } from '#shared/downloads/contract.ts';
import { formatByteSize } from '../core/format-byte-size.ts';
import { createObservableStore } from '../core/observable-store.ts';
import { interruptionLabel, overallDownloadProgress } from './download-parts.tsx';

const MOST_ENTRIES = 12;
const OPEN_MS = 5_000;
const COMPLETED_MS = 6_000;
const ENDINGS = { completed: 'Downloaded', cancelled: 'Cancelled' };

interface RecentDownloadsState {
  /** The newest first. */
  readonly entries: readonly DownloadRecord[];
  /** Who has opened the list. One that opened by itself also closes by itself. */
  readonly openedBy: 'person' | 'itself' | null;
  readonly justCompleted: boolean;
  readonly announcement: string;
}

export function createRecentDownloads(parts: {
  readonly loadHistory: (limit: number) => Promise<readonly DownloadRecord[]>;
  /** Whether the list may open by itself: not without its button, nor over what the person has open. */
  readonly hasRoom: () => boolean;
}) {
  const store = createObservableStore<RecentDownloadsState>({
    entries: [],
    openedBy: null,
    justCompleted: false,
    announcement: '',
  });
  let timers: ReturnType<typeof setTimeout>[] = [];
  let isHovered = false;
  let history: Promise<unknown> | undefined;
  /** The last event, and the one that the person had seen when they closed the list. */
  let last: DownloadRecord | undefined;
  let dismissed: DownloadRecord | undefined;

  function hear(record: DownloadRecord): void {
    const { entries } = store.snapshot();
    const before = entries.find(({ id }) => id === record.id);
    last = record;
    if (before?.state === record.state) {
      // In its place: rows that swap at every step of progress cannot be clicked.
      store.patch({ entries: entries.map((entry) => (entry === before ? record : entry)) });
      return;
    }
    store.patch({
      entries: [record, ...entries.filter((entry) => entry !== before)].slice(0, MOST_ENTRIES),
      announcement: `${record.filename}: ${downloadStateLabel(record)}`,
      ...(record.state === 'completed' && { justCompleted: true }),
    });
    if (record.state !== 'cancelled') openByItself();
  }

  function openByItself(): void {
    if (!store.snapshot().openedBy && parts.hasRoom()) open('itself');
    restartTimers();
  }

  function open(openedBy: 'person' | 'itself'): void {
    store.patch({ openedBy, ...(openedBy === 'person' && { justCompleted: false }) });
    history ??= parts.loadHistory(MOST_ENTRIES).then(addEarlier, () => (history = undefined));
  }

  function addEarlier(earlier: readonly DownloadRecord[]): void {
    const { entries } = store.snapshot();
    const unheard = earlier.filter(({ id }) => !entries.some((entry) => entry.id === id));
    store.patch({ entries: [...entries, ...unheard].slice(0, MOST_ENTRIES) });
  }

  function restartTimers(): void {
    for (const timer of timers) clearTimeout(timer);
    if (isHovered) return;
    timers = [
      setTimeout(() => store.snapshot().openedBy === 'itself' && store.patch({ openedBy: null }), OPEN_MS),
      setTimeout(() => store.patch({ justCompleted: false }), COMPLETED_MS),
    ];
  }

  return Object.freeze({
    subscribe: store.subscribe,
    snapshot: store.snapshot,
    hear,
    open: () => open('person'),
    /** Closes the list for something else that opened: the person may not have seen it yet. */
    giveWay: () => store.patch({ openedBy: null }),
    close(): void {
      dismissed = last;
      store.patch({ openedBy: null, justCompleted: false });
    },
    setHovered(hovered: boolean): void {
      isHovered = hovered;
      restartTimers();
    },
    sourceReturned(pageId: string): void {
      const entry = store.snapshot().entries.find(({ sourceId }) => sourceId === pageId);
      if (entry && entry.state !== 'cancelled' && entry !== dismissed) openByItself();
    },
  });
}

export function downloadStateLabel(download: DownloadRecord): string {
  if (download.state === 'interrupted') return interruptionLabel(download);
  if (download.state !== 'progressing') return ENDINGS[download.state];
  const fraction = overallDownloadProgress([download]);
  const received = formatByteSize(download.receivedBytes);
  const progress =
    fraction === undefined
      ? `${received} downloaded`
      : `${Math.round(fraction * 100)}% · ${received} of ${formatByteSize(download.totalBytes)}`;
  return download.paused ? `Paused · ${progress}` : progress;
}
