import {
  AppWindow,
  Archive,
  CircleHelp,
  File,
  FileText,
  Image,
  LayoutGrid,
  Music,
  Video,
} from 'lucide-preact';
import { useEffect, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { DownloadRecord } from '#shared/downloads/contract.ts';
import { hasEveryWord } from '#shared/text/every-word.ts';
import { copyText } from '../../page/utilities/copy-text.ts';
import { Button } from '../core/controls/button.tsx';
import { formatByteSize } from '../core/format-byte-size.ts';
import { useOpeningField } from '../core/opening-field.ts';
import { DownloadControls, DownloadProgress, interruptionLabel } from '../downloads/contract.ts';
import { ClearButton, formatTimeOfDay, Groups, historyDayLabel, useHostList } from './library.tsx';

const COPIED_MS = 1_400;

const DOWNLOAD_CATEGORIES = [
  { key: 'all', label: 'All files', Icon: LayoutGrid, extensions: [] },
  { key: 'pdf', label: 'PDFs', Icon: File, extensions: ['pdf'] },
  {
    key: 'document',
    label: 'Documents',
    Icon: FileText,
    extensions: ['doc', 'docx', 'txt', 'xls', 'xlsx', 'ppt', 'pptx', 'csv'],
  },
  { key: 'app', label: 'Apps', Icon: AppWindow, extensions: ['exe', 'msi', 'dmg', 'pkg', 'app'] },
  { key: 'image', label: 'Images', Icon: Image, extensions: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg'] },
  { key: 'archive', label: 'Compressed files', Icon: Archive, extensions: ['zip', 'rar', '7z', 'tar', 'gz'] },
  { key: 'video', label: 'Videos', Icon: Video, extensions: ['mp4', 'mov', 'avi', 'mkv', 'webm'] },
  { key: 'audio', label: 'Audio', Icon: Music, extensions: ['mp3', 'wav', 'm4a', 'flac', 'ogg'] },
  { key: 'other', label: 'Others', Icon: CircleHelp, extensions: [] as string[] },
];

const reveal = (path: string) => window.orvanBrowser?.revealDownload?.(path).catch(() => {});

/** All downloads by day, with a filter by kind and by text. */
export function DownloadsPage() {
  const host = window.orvanBrowser;
  const field = useOpeningField();
  const [category, setCategory] = useState('all');
  const [query, setQuery] = useState('');
  const { entries, isLoading, reload, change } = useHostList(
    'downloads',
    async () => (await host?.getDownloads?.())?.entries,
  );
  useEffect(() => host?.onDownload?.(reload), []);

  const matching = entries.filter(
    ({ filename, sourceUrl }) =>
      (category === 'all' || category === fileCategory(filename)) &&
      hasEveryWord(`${filename} ${sourceUrl}`, query),
  );
  // Ids begin with the time of the start. By their last progress, running rows would swap under the pointer.
  const running = matching.filter(isRunning).sort((one, other) => other.id.localeCompare(one.id));
  const visible = [...running, ...matching.filter((download) => !isRunning(download))];
  const newestPath = visible.find(({ savePath }) => savePath)?.savePath;

  return (
    <>
      <aside className="browser-library-sidebar" aria-label="Downloads navigation">
        <h2>Downloads</h2>
        <input
          ref={field}
          type="search"
          className="ui-field"
          placeholder="Search all files"
          aria-label="Search all downloaded files"
          value={query}
          onInput={(event) => setQuery(event.currentTarget.value)}
        />
        {DOWNLOAD_CATEGORIES.map(({ key, label, Icon }) => (
          <button
            key={key}
            type="button"
            className="ui-menu-item"
            aria-pressed={key === category}
            onClick={() => setCategory(key)}
          >
            <Icon size={18} />
            {label}
          </button>
        ))}
      </aside>
      <div className="browser-library-content">
        <header>
          <h1>{DOWNLOAD_CATEGORIES.find(({ key }) => key === category)?.label}</h1>
          {newestPath && <Button onClick={() => reveal(newestPath)}>Open downloads folder</Button>}
          {entries.length > 0 && (
            <ClearButton
              label="Clear all"
              title="Clear downloads list?"
              detail="This clears the list. Downloaded files will stay on your device."
              confirmLabel="Clear list"
              onConfirmed={() => change(host?.clearDownloads?.())}
            />
          )}
        </header>
        <div aria-busy={isLoading}>
          {!isLoading && visible.length === 0 && (
            <p className="browser-library-empty">
              {query
                ? 'No matching downloads.'
                : `No downloads yet. Files you download in ${BRAND_NAME} will appear here.`}
            </p>
          )}
          <Groups query={query} entries={visible} labelOf={({ updatedAt }) => historyDayLabel(updatedAt)}>
            {(download) => (
              <DownloadRow
                key={download.id}
                download={download}
                onRemove={() => change(host?.removeDownload?.(download.id))}
              />
            )}
          </Groups>
        </div>
      </div>
    </>
  );
}

function DownloadRow({
  download,
  onRemove,
}: {
  readonly download: DownloadRecord;
  readonly onRemove: () => void;
}) {
  const { filename, sourceUrl, savePath } = download;
  const [copy, setCopy] = useState<{ readonly worked: boolean }>();
  useEffect(() => {
    const timer = copy && setTimeout(() => setCopy(undefined), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copy]);

  const copyLink = () =>
    copyText(sourceUrl).then(
      () => setCopy({ worked: true }),
      () => setCopy({ worked: false }),
    );

  return (
    <li>
      <span className="browser-library-badge" aria-hidden="true">
        {fileExtension(filename).slice(0, 4).toUpperCase() || 'FILE'}
      </span>
      <span className="browser-library-name">
        <b title={filename}>{filename}</b>
        <small>{downloadStatusText(download)}</small>
        <DownloadProgress download={download} />
      </span>
      <span className="browser-library-actions">
        <DownloadControls download={download} />
        {sourceUrl && (
          <Button variant="quiet" size="compact" title="Copy download link" onClick={copyLink}>
            {!copy ? 'Copy link' : copy.worked ? 'Copied' : 'Copy failed'}
          </Button>
        )}
        {savePath && (
          <Button variant="quiet" size="compact" onClick={() => reveal(savePath)}>
            Show in folder
          </Button>
        )}
        <Button variant="quiet" size="compact" title="Remove from downloads list" onClick={onRemove}>
          Remove
        </Button>
      </span>
    </li>
  );
}

function downloadStatusText(download: DownloadRecord): string {
  const { state, paused, receivedBytes, totalBytes, updatedAt } = download;
  if (state === 'completed') return `Downloaded · ${formatTimeOfDay(updatedAt)}`;
  if (state === 'cancelled') return 'Cancelled';
  if (state === 'interrupted') return interruptionLabel(download);
  const total = totalBytes > 0 ? `of ${formatByteSize(totalBytes)}` : 'downloaded';
  return `${paused ? 'Paused · ' : ''}${formatByteSize(receivedBytes)} ${total}`;
}

const isRunning = ({ state }: DownloadRecord) => state === 'progressing';
const fileExtension = (name: string) => /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase() ?? '';

function fileCategory(name: string): string {
  return (
    DOWNLOAD_CATEGORIES.find(({ extensions }) => extensions.includes(fileExtension(name)))?.key ?? 'other'
  );
}
