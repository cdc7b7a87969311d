import { Bookmark, Plus, X } from 'lucide-preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { BookmarkRecord } from '#shared/home/contract.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import { pluralize } from '#shared/text/pluralize.ts';
import { LONGEST_ADDRESS } from '#shared/web/web-url.ts';
import type { BookmarksFeature } from '../../../contracts/home/sidebar.ts';
import type { KnownSite } from '../../../contracts/tabs/chrome/sources.ts';
import { Button } from '../../core/controls/button.tsx';
import { dropSecondPress } from '../../core/controls/drop-second-press.ts';
import { createObservableStore, useObservableStore } from '../../core/observable-store.ts';
import { Popover } from '../../core/popover/popover.tsx';
import { announce, tellFailure } from '../notices.ts';
import { SavedAppIcon, savedAppIconUrls } from '../site-icon.tsx';
import './bookmarks.css';

interface Draft {
  readonly title: string;
  readonly url: string;
}

const store = createObservableStore({
  list: [] as readonly BookmarkRecord[],
  isOpen: false,
  /** What the add form begins with; null while it is closed. */
  draft: null as Draft | null,
  handlers: undefined as Parameters<BookmarksFeature['configure']>[0] | undefined,
});

function setOpen(isOpen: boolean, draft: Draft | null = null): void {
  const { handlers, isOpen: wasOpen } = store.snapshot();
  store.patch({ isOpen, draft });
  if (isOpen === wasOpen) return;
  handlers?.onToggle(isOpen);
  if (isOpen) refreshBookmarks().catch((failure) => tellFailure(failure, 'Could not load bookmarks.'));
}

let recentSites: readonly KnownSite[] = [];

const refreshBookmarks: BookmarksFeature['refreshBookmarks'] = async (imported) => {
  store.patch({ list: (await window.OrvanApi.json('/api/bookmarks')).bookmarks ?? [] });
  if (imported) recentSites = imported.filter(({ url, history }) => isWebUrl(url) && history > 0);
};

export const bookmarks: BookmarksFeature = {
  configure: (handlers) => void store.patch({ handlers }),
  list: () => store.snapshot().list,
  recentSites: () => recentSites,
  refreshBookmarks,
  toggle: () => setOpen(!store.snapshot().isOpen),
  openForPage({ title, url }) {
    // Saving it again keeps the name that it was given.
    const known = store.snapshot().list.find((bookmark) => bookmark.url === url);
    setOpen(true, { title: known?.title ?? title, url });
  },
  close: () => setOpen(false),
};

/** The sheet in which bookmarks are found, opened, added and removed. */
export function BookmarksPanel() {
  const { isOpen } = useObservableStore(store);
  const corner = useRef<HTMLSpanElement>(null);
  return (
    <>
      <span ref={corner} className="bookmarks-corner" />
      <Popover
        id="bookmarks-panel"
        role="dialog"
        aria-label="Bookmarks"
        open={isOpen}
        anchor={corner}
        placement="bottom-end"
        onDismiss={bookmarks.close}
      >
        {isOpen && <Sheet />}
      </Popover>
    </>
  );
}

function Sheet() {
  const { list, draft } = useObservableStore(store);
  const [search, setSearch] = useState('');
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => void (draft || setTimeout(() => field.current?.focus())), [draft]);

  const query = search.trim().toLowerCase();
  const shown = list.filter(({ title, domain, folder, url }) =>
    [title, domain, folder, url].some((text) => text.toLowerCase().includes(query)),
  );
  return (
    <>
      <div className="bookmarks-header">
        <div>
          <h2 id="bookmarks-title">Bookmarks</h2>
          <small id="bookmarks-count">
            {query ? `${shown.length} of ${list.length} bookmarks` : pluralize(list.length, 'bookmark')}
          </small>
        </div>
        <button
          type="button"
          id="bookmark-add-toggle"
          className="ui-icon-button"
          aria-label="Add bookmark"
          title="Add bookmark"
          aria-expanded={draft !== null}
          onClick={() => store.patch({ draft: draft ? null : { title: '', url: '' } })}
        >
          <Plus size={16} aria-hidden="true" />
        </button>
        <button
          type="button"
          id="bookmarks-close"
          className="ui-icon-button"
          aria-label="Close bookmarks"
          title="Close bookmarks"
          onClick={bookmarks.close}
        >
          <X size={16} aria-hidden="true" />
        </button>
      </div>
      {draft && <AddForm draft={draft} />}
      <input
        ref={field}
        id="bookmarks-search"
        type="search"
        className="ui-field"
        autocomplete="off"
        aria-label="Search bookmarks"
        placeholder="Search by name, site, or folder…"
        onInput={({ currentTarget }) => setSearch(currentTarget.value)}
      />
      <ul id="bookmarks-list">
        {shown.map((bookmark) => (
          <BookmarkRow key={bookmark.id} {...bookmark} onRemove={() => field.current?.focus()} />
        ))}
        {shown.length === 0 && (
          <li className="bookmarks-empty">
            <strong>{query ? 'No bookmarks found' : 'No bookmarks yet'}</strong>
            {query
              ? 'Try a site name, domain, or folder.'
              : 'Add a website above or import bookmarks from Chrome.'}
          </li>
        )}
      </ul>
    </>
  );
}

function AddForm({ draft }: { readonly draft: Draft }) {
  const [typed, setTyped] = useState(draft);
  const [error, setError] = useState('');
  const [isSaving, setSaving] = useState(false);
  const [name, address] = [useRef<HTMLInputElement>(null), useRef<HTMLInputElement>(null)];
  useLayoutEffect(() => {
    setTyped(draft);
    setError('');
    // Once the panel around it has opened. Of a page that is known, only the name is still to be chosen.
    setTimeout(() => {
      const { current: field } = draft.url ? name : address;
      field?.focus();
      field?.select();
    });
  }, [draft]);

  async function save(event: Event): Promise<void> {
    event.preventDefault();
    setError('');
    setSaving(true);
    try {
      const answer = await window.OrvanApi.json('/api/bookmarks', { method: 'POST', body: typed });
      store.patch({ list: answer.bookmarks, draft: null });
      announce('Bookmark saved.');
    } catch (failure) {
      setError(errorMessage(failure) || 'Could not save bookmark.');
    }
    setSaving(false);
  }

  return (
    <form id="bookmark-add-form" onSubmit={save}>
      <label>
        Name <small>Optional</small>
        <input
          ref={name}
          id="bookmark-add-title"
          name="title"
          className="ui-field"
          maxLength={160}
          autocomplete="off"
          placeholder="e.g. Project dashboard"
          value={typed.title}
          onInput={({ currentTarget }) => setTyped({ ...typed, title: currentTarget.value })}
        />
      </label>
      <label>
        Website URL
        <input
          ref={address}
          id="bookmark-add-url"
          name="url"
          type="url"
          className="ui-field"
          required
          maxLength={LONGEST_ADDRESS}
          autocomplete="url"
          placeholder="https://example.com"
          value={typed.url}
          onInput={({ currentTarget }) => setTyped({ ...typed, url: currentTarget.value })}
        />
      </label>
      <p id="bookmark-add-error" role="alert" hidden={!error}>
        {error}
      </p>
      <div className="ui-actions">
        <Button
          id="bookmark-add-cancel"
          type="button"
          size="compact"
          onClick={() => store.patch({ draft: null })}
        >
          Cancel
        </Button>
        <Button type="submit" variant="primary" size="compact" disabled={isSaving}>
          Save bookmark
        </Button>
      </div>
    </form>
  );
}

function BookmarkRow({
  id,
  url,
  title,
  domain,
  folder,
  onRemove,
}: BookmarkRecord & { readonly onRemove: () => void }) {
  const icons = savedAppIconUrls({ url });

  function open(): void {
    bookmarks.close();
    store.snapshot().handlers?.openUrl(url, title);
  }

  async function remove(): Promise<void> {
    onRemove();
    try {
      const answer = await window.OrvanApi.json(`/api/bookmarks/${encodeURIComponent(id)}`, {
        method: 'DELETE',
      });
      store.patch({ list: answer.bookmarks });
      announce(`Bookmark removed from ${BRAND_NAME}.`);
    } catch (failure) {
      tellFailure(failure, 'Could not remove bookmark.');
    }
  }

  return (
    <li className="bookmark-row" onClickCapture={dropSecondPress}>
      <button type="button" className="ui-menu-item" onClick={open}>
        <SavedAppIcon title={domain} iconUrl={icons.fallbackIconUrl} fallbackIconUrl={icons.iconUrl}>
          <Bookmark size={14} />
        </SavedAppIcon>
        <span>
          <strong dir="auto">{title}</strong>
          <small>{[domain, folder].filter(Boolean).join(' · ')}</small>
        </span>
      </button>
      <button
        type="button"
        className="ui-icon-button"
        aria-label={`Remove ${title} from ${BRAND_NAME}`}
        title={`Remove from ${BRAND_NAME}`}
        onClick={remove}
      >
        <X size={14} aria-hidden="true" />
      </button>
    </li>
  );
}
