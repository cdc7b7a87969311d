import { EllipsisVertical, History, LayoutList, X } from 'lucide-preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { hasEveryWord } from '#shared/text/every-word.ts';
import { plainHost } from '#shared/web/web-url.ts';
import { Button } from '../core/controls/button.tsx';
import { classNames } from '../core/controls/class-names.ts';
import { menuItems } from '../core/controls/menu-items.ts';
import { Segments } from '../core/controls/segments.tsx';
import { useOpeningField } from '../core/opening-field.ts';
import { Popover } from '../core/popover/popover.tsx';
import {
  announceHistoryCleared,
  ClearButton,
  formatTimeOfDay,
  Groups,
  historyDayLabel,
  useHostList,
} from './library.tsx';

const ORDERS = [
  ['date', 'By date'],
  ['site', 'By group'],
] as const;

/** A visit, which has a time, or a recently closed tab, which has an index. */
interface Entry {
  readonly url: string;
  readonly title: string;
  readonly faviconUrl?: string;
  readonly lastVisitedAt?: string;
  readonly index?: number;
}

const MODES = [
  { closed: false, label: 'All', Icon: LayoutList },
  { closed: true, label: 'Recently closed', Icon: History },
];

/** Where the person has been, by day or by site, and the tabs closed lately. */
export function HistoryPage() {
  const host = window.orvanBrowser;
  const field = useOpeningField();
  const [showsClosed, setShowsClosed] = useState(false);
  const [query, setQuery] = useState('');
  /** The site of whose pages "More" was asked for. It counts until the person searches for something else. */
  const [site, setSite] = useState('');
  const [bySite, setBySite] = useState(false);
  const [ticked, setTicked] = useState<readonly string[]>([]);
  const { isLoading, change, reload, ...list } = useHostList<Entry>(
    'history',
    async () => (await (showsClosed ? host?.getRecentlyClosed?.() : host?.getHistory?.({ query })))?.entries,
    [showsClosed, query],
  );
  // The tab in front of this page is closed only after this one is shown.
  useEffect(() => (showsClosed ? host?.onPages?.(reload) : undefined), [showsClosed]);
  const entries = list.entries.filter(({ title, url }) =>
    site && site === query ? displayHost(url) === site : hasEveryWord(`${title} ${url}`, query),
  );
  const selectedUrls = ticked.filter((url) => entries.some((entry) => entry.url === url));

  function setMode(closed: boolean): void {
    if (closed === showsClosed) return;
    setShowsClosed(closed);
    setQuery('');
    setTicked([]);
  }

  function open({ url, title, index }: Entry): void {
    if (index !== undefined) change(host?.reopenRecentlyClosed?.(index));
    else host?.internalAction?.({ type: 'open-url', url, title: title || displayHost(url) }).catch(() => {});
  }

  function remove(urls: readonly string[]): void {
    setTicked(selectedUrls.filter((url) => !urls.includes(url)));
    change(host?.removeHistory?.(urls));
  }

  function labelOf({ url, lastVisitedAt }: Entry): string {
    if (lastVisitedAt === undefined) return 'Recently closed';
    return bySite ? displayHost(url) : historyDayLabel(lastVisitedAt);
  }

  function emptyText(): string {
    if (showsClosed) return 'No recently closed tabs.';
    return query
      ? 'No matching history.'
      : 'No browsing history yet. Visit a website and it will appear here.';
  }

  return (
    <>
      <aside className="browser-library-sidebar" aria-label="History navigation">
        <h2>History</h2>
        {MODES.map(({ closed, label, Icon }) => (
          <button
            key={label}
            type="button"
            className="ui-menu-item"
            aria-current={closed === showsClosed}
            onClick={() => setMode(closed)}
          >
            <Icon size={18} />
            {label}
          </button>
        ))}
      </aside>
      <div className={classNames('browser-library-content', bySite && 'is-grouped')}>
        <header>
          <h1>History</h1>
          <ClearButton
            label="Clear browsing history"
            title="Clear browsing history?"
            detail="This permanently clears all browsing history stored on this device. The time per site under “Browsing time” stays until you clear it in Preferences."
            confirmLabel="Clear history"
            onConfirmed={() => change(host?.clearHistory?.().then(announceHistoryCleared))}
          />
        </header>
        <div className="browser-library-bar">
          <input
            ref={field}
            type="search"
            className="ui-field"
            placeholder="Search history"
            aria-label="Search browser history"
            value={query}
            onInput={(event) => setQuery(event.currentTarget.value)}
          />
          <Segments
            label="History organization"
            choices={ORDERS}
            value={bySite ? 'site' : 'date'}
            onChoose={(order) => setBySite(order === 'site')}
          />
        </div>
        <div aria-busy={isLoading}>
          {!isLoading && entries.length === 0 && <p className="browser-library-empty">{emptyText()}</p>}
          <Groups query={query} entries={entries} labelOf={labelOf}>
            {(entry) => (
              <HistoryRow
                key={`${entry.url}:${entry.index}`}
                entry={entry}
                isSelected={selectedUrls.includes(entry.url)}
                onSelect={(selected) =>
                  setTicked(
                    selected ? [...selectedUrls, entry.url] : selectedUrls.filter((url) => url !== entry.url),
                  )
                }
                onOpen={() => open(entry)}
                onSearchSite={() => {
                  setQuery(displayHost(entry.url));
                  setSite(displayHost(entry.url));
                }}
                onDelete={() => remove([entry.url])}
              />
            )}
          </Groups>
        </div>
        <div
          className="ui-card browser-library-bar browser-history-selection"
          hidden={selectedUrls.length === 0}
        >
          <button
            type="button"
            className="ui-icon-button"
            aria-label="Clear selection"
            onClick={() => setTicked([])}
          >
            <X size={16} />
          </button>
          <span role="status">{selectedUrls.length} selected</span>
          <Button
            onClick={() => host?.internalAction?.({ type: 'open-urls', urls: selectedUrls }).catch(() => {})}
          >
            Open
          </Button>
          <Button variant="danger" onClick={() => remove(selectedUrls)}>
            Delete
          </Button>
        </div>
      </div>
    </>
  );
}

function HistoryRow(row: {
  readonly entry: Entry;
  readonly isSelected: boolean;
  readonly onSelect: (selected: boolean) => void;
  readonly onOpen: () => void;
  readonly onSearchSite: () => void;
  readonly onDelete: () => void;
}) {
  const { url, title, faviconUrl, lastVisitedAt } = row.entry;
  const site = displayHost(url);
  const label = title || site;
  const menuButton = useRef<HTMLButtonElement>(null);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const [iconFailed, setIconFailed] = useState(false);

  function focusFirstItem(): void {
    const menu = menuButton.current?.nextElementSibling;
    if (menu) menuItems(menu)[0]?.focus();
  }

  const menuItem = (text: string, choose: () => void) => (
    <button
      type="button"
      role="menuitem"
      className="ui-menu-item"
      onClick={() => {
        setMenuOpen(false);
        choose();
      }}
    >
      {text}
    </button>
  );

  return (
    <li className={classNames('browser-history-row', row.isSelected && 'is-selected')}>
      <input
        type="checkbox"
        aria-label={`Select ${label}`}
        checked={row.isSelected}
        onChange={(event) => row.onSelect(event.currentTarget.checked)}
      />
      <time dateTime={lastVisitedAt}>
        {lastVisitedAt === undefined ? 'Closed' : formatTimeOfDay(lastVisitedAt)}
      </time>
      <button type="button" className="browser-history-open" title={url} onClick={row.onOpen}>
        <span className="browser-library-badge" aria-hidden="true">
          {faviconUrl && !iconFailed ? (
            <img
              src={faviconUrl}
              alt=""
              width={16}
              height={16}
              loading="lazy"
              referrerpolicy="no-referrer"
              onError={() => setIconFailed(true)}
            />
          ) : (
            site.charAt(0).toUpperCase() || '•'
          )}
        </span>
        <span className="browser-library-name">
          <b dir="auto">{label}</b>
          <small>{site}</small>
        </span>
      </button>
      <button
        ref={menuButton}
        type="button"
        className="ui-icon-button"
        aria-label={`More actions for ${label}`}
        aria-haspopup="menu"
        aria-expanded={isMenuOpen}
        onClick={() => setMenuOpen(!isMenuOpen)}
      >
        <EllipsisVertical size={16} />
      </button>
      {isMenuOpen && (
        <Popover
          open
          anchor={menuButton}
          placement="bottom-end"
          role="menu"
          aria-label={`More actions for ${label}`}
          coversPage={false}
          onShown={focusFirstItem}
          onDismiss={() => setMenuOpen(false)}
        >
          {menuItem('More from this site', row.onSearchSite)}
          {menuItem('Delete from history', row.onDelete)}
        </Popover>
      )}
    </li>
  );
}

function displayHost(address: string): string {
  const url = URL.parse(address);
  return url ? plainHost(url) : address;
}
