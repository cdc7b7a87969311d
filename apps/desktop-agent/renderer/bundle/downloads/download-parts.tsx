// What every list of downloads shows of a running one.
import type { DownloadAction, DownloadRecord } from '#shared/downloads/contract.ts';
import { Button } from '../core/controls/button.tsx';

/** How far the running ones are together, from 0 to 1. Undefined without any, and when a size is unknown. */
export function overallDownloadProgress(downloads: readonly DownloadRecord[]): number | undefined {
  const running = downloads.filter(({ state }) => state === 'progressing');
  if (running.length === 0 || running.some(({ totalBytes }) => totalBytes <= 0)) return undefined;
  const received = running.reduce((sum, one) => sum + Math.min(one.receivedBytes, one.totalBytes), 0);
  return received / running.reduce((sum, one) => sum + one.totalBytes, 0);
}

export function DownloadProgress({ download }: { readonly download: DownloadRecord }) {
  if (download.state !== 'progressing') return null;
  const fraction = overallDownloadProgress([download]);
  return (
    <progress
      className="browser-download-progress"
      max={1}
      {...(fraction !== undefined && { value: fraction })}
      aria-label={`${download.filename} download progress`}
      data-paused={download.paused}
    />
  );
}

/** Why a download was interrupted, in place of its size: whoever reads it decides whether to try again. */
export function interruptionLabel({ reason }: DownloadRecord): string {
  return reason ? `Interrupted · ${reason}` : 'Interrupted';
}

/** The buttons for a download. The new state arrives as a download event. */
export function DownloadControls({ download }: { readonly download: DownloadRecord }) {
  const control = (label: string, action: DownloadAction) => (
    <Button
      variant="quiet"
      size="compact"
      aria-label={`${label} ${download.filename}`}
      onClick={() => window.orvanBrowser?.controlDownload?.(download.id, action).catch(() => {})}
    >
      {label}
    </Button>
  );
  const { state, recovery } = download;
  if (state === 'interrupted' && recovery)
    return control(recovery === 'resume' ? 'Resume' : 'Try again', recovery);
  if (state !== 'progressing') return null;
  return (
    <>
      {download.paused ? control('Resume', 'resume') : control('Pause', 'pause')}
      {control('Cancel', 'cancel')}
    </>
  );
}
