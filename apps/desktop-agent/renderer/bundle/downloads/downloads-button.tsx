import { ArrowUpRight, Download, X } from 'lucide-preact';
import type { DownloadRecord } from '#shared/downloads/contract.ts';
import { Button } from '../core/controls/button.tsx';
import { useObservableStore } from '../core/observable-store.ts';
import { openPopovers } from '../core/popover/page-cover.ts';
import { Popover } from '../core/popover/popover.tsx';
import { DownloadControls, DownloadProgress, overallDownloadProgress } from './download-parts.tsx';
import { createRecentDownloads, downloadStateLabel } from './recent-downloads.ts';

const TOGGLE_ID = 'browser-downloads-toggle';

export const recentDownloads = createRecentDownloads({
  loadHistory: async (limit) => (await window.orvanBrowser?.getDownloads?.({ limit }))?.entries ?? [],
  hasRoom: () => isVisible(document.getElementById(TOGGLE_ID)) && openPopovers.size === 0 && !isDialogOpen(),
});

function isVisible(element: Element | null): boolean {
  return element?.checkVisibility({ visibilityProperty: true }) === true;
}

function isDialogOpen(): boolean {
  return [...document.querySelectorAll('dialog[open], [aria-modal="true"]')].some(isVisible);
}

/** The toolbar's button that tells how downloads are going, with the list of the last ones. */
export function BrowserDownloadsButton() {
  const { entries, openedBy, justCompleted, announcement } = useObservableStore(recentDownloads);
  const { open, close, giveWay, setHovered } = recentDownloads;
  const running = entries.filter(({ state }) => state === 'progressing').length;
  const fraction = overallDownloadProgress(entries);
  const percent = fraction === undefined ? undefined : Math.round(fraction * 100);
  const name =
    running === 0
      ? 'Downloads'
      : `${running} download${running === 1 ? '' : 's'} in progress${percent === undefined ? '' : `, ${percent}%`}`;

  return (
    <div
      className="browser-downloads"
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    >
      <span className="visually-hidden" role="status">
        {announcement}
      </span>
      <button
        type="button"
        id={TOGGLE_ID}
        className="ui-icon-button browser-downloads-toggle"
        aria-label={name}
        title={justCompleted ? 'New download completed' : name}
        aria-haspopup="dialog"
        aria-expanded={openedBy !== null}
        onClick={openedBy ? close : open}
      >
        <Download size={16} />
        {running > 0 && <DownloadProgressRing percent={percent} />}
        {running > 0 && <span className="browser-downloads-badge">{running}</span>}
        {running === 0 && justCompleted && (
          <span className="browser-downloads-badge browser-downloads-complete">✓</span>
        )}
      </button>
      <Popover
        open={openedBy !== null}
        anchor={TOGGLE_ID}
        placement="bottom-end"
        role="dialog"
        aria-label="Recent download history"
        className="browser-downloads-popover"
        opensItself={openedBy === 'itself' && 'unasked'}
        besidePage
        onDismiss={(reason) => {
          if (reason === 'replaced') giveWay();
          else if (reason !== 'left' || openedBy === 'person') close();
        }}
        onFocusIn={open}
      >
        {openedBy && <RecentList entries={entries} />}
      </Popover>
    </div>
  );
}

function DownloadProgressRing({ percent }: { readonly percent: number | undefined }) {
  return (
    <svg
      className="browser-downloads-ring"
      viewBox="0 0 30 30"
      data-indeterminate={percent === undefined}
      aria-hidden="true"
    >
      <circle cx="15" cy="15" r="13" />
      <circle cx="15" cy="15" r="13" pathLength={100} stroke-dasharray={`${percent ?? 25} 100`} />
    </svg>
  );
}

function RecentList({ entries }: { readonly entries: readonly DownloadRecord[] }) {
  function showAll(): void {
    recentDownloads.close();
    window.orvanBrowser
      ?.internalAction?.({ type: 'navigate-internal', url: 'orvanta://downloads' })
      .catch(() => {});
  }

  return (
    <>
      <div className="browser-downloads-heading">
        <h2>Recent download history</h2>
        <button
          type="button"
          className="ui-icon-button"
          aria-label="Close downloads"
          onClick={recentDownloads.close}
        >
          <X size={16} />
        </button>
      </div>
      {entries.length === 0 && <p className="browser-downloads-empty">No recent downloads.</p>}
      {entries.map((download) => (
        <RecentRow key={download.id} download={download} />
      ))}
      <button type="button" className="ui-menu-item browser-downloads-history-link" onClick={showAll}>
        Full download history
        <ArrowUpRight size={16} />
      </button>
    </>
  );
}

function RecentRow({ download }: { readonly download: DownloadRecord }) {
  const { filename, savePath } = download;
  const place = window.orvanBrowser?.platform === 'darwin' ? 'Finder' : 'folder';
  return (
    <div className="browser-download-row">
      <Download size={16} />
      <div>
        <b title={filename}>{filename}</b>
        <small>{downloadStateLabel(download)}</small>
        <DownloadProgress download={download} />
      </div>
      <span className="browser-download-row-actions">
        <DownloadControls download={download} />
        {savePath && (
          <Button
            variant="quiet"
            size="compact"
            aria-label={`Show ${filename} in ${place}`}
            onClick={() => window.orvanBrowser?.revealDownload?.(savePath).catch(() => {})}
          >
            Show
          </Button>
        )}
      </span>
    </div>
  );
}
