/*
 * Offers a searchable popover of the apps in a Space, with buttons for adding an app or a folder.
 * A single state holds both whether it is open and what was typed: null is closed, and a string is
 * the search text. Each keystroke filters the rows again through `matchingRows`, which keeps apps
 * grouped under their folders. Clicks bubble to one handler on the popover, which closes it after
 * a click on any button inside, so the entries need no closing code of their own.
 */
import { FolderPlus, Layers, Plus } from 'lucide-preact';
import { useRef, useState } from 'preact/hooks';
import type { Space } from '#shared/home/contract.ts';
import { Button } from '../../core/controls/button.tsx';
import { Popover } from '../../core/popover/popover.tsx';
import { layout } from '../sidebar/layout.ts';
import { SavedAppIcon } from '../site-icon.tsx';
import { createFolder } from './folders.ts';
import type { AppRow, Row } from './rows.ts';
import { openRailItem } from './saved-apps.ts';

/** The dock's "All apps": every app of the Space, to be searched. */
export function SavedAppPicker({ space, rows }: { readonly space: Space; readonly rows: readonly Row[] }) {
  const button = useRef<HTMLButtonElement>(null);
  // Focused from `onShown`, since the field does not exist until the popover has been rendered.
  const field = useRef<HTMLInputElement>(null);
  /** Null while it is closed. */
  const [search, setSearch] = useState<string | null>(null);
  // The text is trimmed and lowercased for matching only, while the field keeps what was typed: "
  // MaP " searches for "map". Closed counts as an empty search.
  const found = matchingRows(rows, search?.trim().toLocaleLowerCase() ?? '');
  return (
    <>
      <button
        ref={button}
        type="button"
        className="ui-icon-button navigation-all-apps"
        aria-label="All apps"
        aria-haspopup="dialog"
        aria-expanded={search !== null}
        data-tooltip="All apps"
        onClick={() => setSearch(search === null ? '' : null)}
      >
        <Layers size={16} aria-hidden="true" />
      </button>
      {search !== null && (
        <Popover
          open
          id="navigation-saved-apps-picker"
          role="dialog"
          aria-label="Saved apps"
          anchor={button}
          onShown={() => field.current?.focus()}
          onDismiss={() => setSearch(null)}
          onClick={({ target }) => (target as Element).closest('button') && setSearch(null)}
        >
          <div className="navigation-picker-title">
            <strong>Saved apps</strong>
            <small>{space.name}</small>
          </div>
          <input
            ref={field}
            type="search"
            className="ui-field"
            aria-label="Find saved apps"
            placeholder="Find an app…"
            value={search}
            onInput={({ currentTarget }) => setSearch(currentTarget.value)}
          />
          <div className="navigation-picker-results">
            {found.map((row) =>
              row.kind === 'app' ? (
                <AppEntry key={row.id} {...row} />
              ) : (
                <section key={row.id} aria-label={row.folder.name}>
                  <h2 className="rail-menu-title">{row.folder.name}</h2>
                  {row.apps.map((app) => (
                    <AppEntry key={app.id} {...app} />
                  ))}
                  {row.apps.length === 0 && <p className="rail-hint">Empty folder</p>}
                </section>
              ),
            )}
            {found.length === 0 && (
              <p className="rail-hint">{search ? 'No apps match your search.' : 'No saved apps yet.'}</p>
            )}
          </div>
          <div className="ui-actions navigation-picker-actions">
            <Button size="compact" onClick={() => layout.snapshot().handlers?.chooseApps(space.id)}>
              <Plus size={14} aria-hidden="true" />
              Add app
            </Button>
            <Button size="compact" onClick={() => createFolder(() => space.id)}>
              <FolderPlus size={14} aria-hidden="true" />
              New folder
            </Button>
          </div>
        </Popover>
      )}
    </>
  );
}

function matchingRows(rows: readonly Row[], filter: string): Row[] {
  // Joining the texts lets a search run across neighbouring fields: "maps example" finds the title
  // "Maps" with the domain "example.com". An empty filter matches everything, because every string
  // includes the empty one.
  const has = (...texts: string[]) => texts.join(' ').toLocaleLowerCase().includes(filter);
  // Account labels and details count too, so an app can be found by the account used with it, even
  // when that name is not in its title.
  const matches = ({ item }: AppRow) =>
    has(item.title, item.domain, ...item.accounts.flatMap(({ label, detail }) => [label, detail]));
  // `flatMap` lets each row answer with itself, a narrowed copy or nothing, and keeps the order of
  // the rows.
  return rows.flatMap((row): Row[] => {
    if (row.kind === 'app') return matches(row) ? [row] : [];
    // A match on the folder's name keeps all its apps. With "Maps" and "Trains" in a folder
    // "Travel", "trav" lists both, while "map" lists only "Maps".
    const apps = has(row.folder.name) ? row.apps : row.apps.filter(matches);
    // An empty folder shows only while nothing is searched for, even if its name would match. The
    // narrowed folder is a copy, so the caller's row keeps its full list.
    return apps.length > 0 || !filter ? [{ ...row, apps }] : [];
  });
}

/**
 * The main button opens the app without naming an account; the buttons under "Accounts" name one,
 * and appear only from two accounts up. The `summary` is not a button, so unfolding the accounts
 * leaves the picker open, while choosing an entry closes it.
 */
function AppEntry({ item }: AppRow) {
  return (
    <div className="navigation-picker-app">
      <button type="button" className="ui-menu-item" onClick={() => openRailItem(item)}>
        <SavedAppIcon {...item} />
        <span className="rail-label">{item.title}</span>
      </button>
      {item.accounts.length > 1 && (
        <details>
          <summary>Accounts ({item.accounts.length})</summary>
          {item.accounts.map((account) => (
            <button
              key={account.id}
              type="button"
              className="ui-menu-item"
              onClick={() => openRailItem(item, account)}
            >
              {account.detail || account.label}
            </button>
          ))}
        </details>
      )}
    </div>
  );
}
