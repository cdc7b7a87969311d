/*
 * Draws one saved app as a row that opens it, can be dragged, and carries an options menu. Whether
 * the row is active, newly saved or has minimized pages is derived on each render from the
 * `library` store, so the row keeps only one piece of state: whether its accounts are showing.
 * That menu exists for apps with at least two accounts and opens on hover or keyboard focus. It
 * gives way to the options menu, so the two are never open together. Moving, removing and opening
 * are left to imported functions.
 */
import { Check, FolderInput, FolderOutput, Trash2, X } from 'lucide-preact';
import { useRef, useState } from 'preact/hooks';
import { isGeneralSpace, nativeSpaceId, type Space } from '#shared/home/contract.ts';
import { spaceOfPage } from '#shared/tabs/pages.ts';
import { classNames } from '../../core/controls/class-names.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { Popover } from '../../core/popover/popover.tsx';
import { SavedAppIcon } from '../site-icon.tsx';
import { moveAppToFolder } from './folders.ts';
import { library } from './library.ts';
import { itemShowsPage, type RailAccount, type SavedAppRailItem } from './rail-items.ts';
import { removeSavedAppAccountFromRail, removeSavedAppRow } from './removal.ts';
import {
  type MenuEntry,
  OptionsButton,
  REORDER_KEYS,
  SavedAppOptionsMenu,
  useHoverIntent,
  useRowControls,
} from './row-controls.tsx';
import type { AppRow, RowList } from './rows.ts';
import { openRailItem } from './saved-apps.ts';

/**
 * `Kind` is the sort of row: the same props serve app rows here and folder rows in the list.
 */
export interface RowProps<Kind> {
  readonly list: RowList;
  readonly space: Space;
  readonly row: Kind;
  readonly isOnTop: boolean;
}

/**
 * `||` makes an empty `detail` fall back to the label, so the two need not be checked separately.
 */
const nameOf = ({ detail, label }: RailAccount) => detail || label;

/** The row of an app, with the menu of its accounts when it has several. */
export function SavedAppRow({ list, space, row, isOnTop }: RowProps<AppRow>) {
  const { item } = row;
  // `highlightedId` marks a newly saved app. The row resets it when its arrival animation ends,
  // checking the animation's name because the end events of animations in child elements bubble up
  // here too.
  const { pages, currentUrl, activeAppId, highlightedId } = useObservableStore(library);
  const button = useRef<HTMLButtonElement>(null);
  // `options` is the rest of the controls, passed whole to the options button and its menu. Its
  // `menu` also tells the row when to hold back the accounts.
  const { events, isDragging, ...options } = useRowControls(list, row, button);
  // Keyboard focus on the row's button opens the accounts, while focus from a mouse click sets
  // this to false, as `:focus-visible` then does not match a button.
  const [showsAccounts, setShowsAccounts] = useState(false);
  const hover = useHoverIntent(150, setShowsAccounts);

  const hasSeveral = item.accounts.length > 1;
  // Stays falsy with a single account or no current one, and the button is then labelled just
  // "Open" and the title.
  const accountText = hasSeveral && item.currentAccount && nameOf(item.currentAccount);
  // The active id alone is not enough for an item with a `savedAppId`: the current page must also
  // be one that the item shows. The address is tested as a page that is not incognito.
  const isActive =
    activeAppId === (item.app?.id ?? item.id) &&
    (!item.savedAppId || itemShowsPage(item, { url: currentUrl, incognito: false }));
  // A page counts only if it is minimized, belongs to this Space and is shown by this item. The
  // Space is converted with `nativeSpaceId` first, because that is the form `spaceOfPage` is
  // compared with. The ids end up in one attribute separated by spaces, so ids 3 and 7 give "3 7".
  const minimizedIds = pages
    .filter(
      (page) => page.minimized && spaceOfPage(page) === nativeSpaceId(space) && itemShowsPage(item, page),
    )
    .map(({ id }) => id);

  return (
    <li
      className={classNames(
        'saved-app-item',
        isActive && 'is-active',
        isDragging && 'is-dragging',
        minimizedIds.length > 0 && 'has-minimized-tab',
        highlightedId === item.id && 'is-newly-saved',
      )}
      data-saved-app-id={item.app?.id ?? item.id}
      data-minimized-page-ids={minimizedIds.join(' ')}
      onAnimationEnd={({ animationName }) =>
        animationName === 'saved-app-arrive' && library.patch({ highlightedId: '' })
      }
      {...events}
      {...(hasSeveral && hover)}
    >
      <button
        ref={button}
        type="button"
        className="rail-row saved-app-open"
        aria-label={accountText ? `Open ${item.title} with ${accountText}` : `Open ${item.title}`}
        aria-current={isActive ? 'page' : undefined}
        aria-keyshortcuts={REORDER_KEYS}
        aria-haspopup={hasSeveral ? 'menu' : undefined}
        aria-expanded={hasSeveral ? showsAccounts : undefined}
        data-tooltip={hasSeveral ? undefined : item.title}
        onFocus={({ currentTarget }) => setShowsAccounts(currentTarget.matches(':focus-visible'))}
        onClick={() => {
          // Keyboard focus may have opened the accounts, so they are closed before the app opens.
          setShowsAccounts(false);
          openRailItem(item);
        }}
      >
        <SavedAppIcon {...item} />
        {item.accountBadge && (
          <span className="saved-app-account-badge" data-drawn-text={item.accountBadge} />
        )}
        <span className="rail-label">
          {item.title}
          {hasSeveral && <small data-drawn-text={`${item.accounts.length} ${item.profileNoun}`} />}
        </span>
      </button>
      {hasSeveral && showsAccounts && !options.menu && (
        <Popover
          open
          opensItself="by-pointer"
          role="menu"
          aria-label={`${item.title} ${item.profileNoun}`}
          className="saved-app-account-menu"
          anchor={button}
          placement={isOnTop && !row.folderId ? 'bottom-start' : 'right-start'}
          gap={8}
          onDismiss={() => setShowsAccounts(false)}
          onClick={() => setShowsAccounts(false)}
        >
          <AccountEntries item={item} spaceId={space.id} />
        </Popover>
      )}
      <OptionsButton name={item.title} {...options} />
      <SavedAppOptionsMenu
        label="App options"
        entries={options.menu ? menuEntries(list, row, space) : []}
        {...options}
      />
    </li>
  );
}

/**
 * Called only while the options menu is open, so closed rows do not go through all the folders on
 * each render.
 */
function menuEntries({ rows }: RowList, { id, item, folderId }: AppRow, space: Space): MenuEntry[] {
  // Returns a handler instead of moving at once: `fileIn(x)` runs while the menu is built, and the
  // inner function runs when the entry is chosen.
  const fileIn = (folder: string | null) => () => moveAppToFolder(space.id, id, folder);
  // The folder that holds the app is left out. For an app in "Travel", next to a folder "Work",
  // the menu offers "Move to Work", then "Remove from folder", then the removal from the Space.
  const moves = rows.flatMap((other): MenuEntry[] =>
    other.kind === 'folder' && other.id !== folderId
      ? [[`Move to ${other.folder.name}`, FolderInput, fileIn(other.id)]]
      : [],
  );
  // A null folder means the top level, so this entry makes sense only for an app that is in a
  // folder.
  if (folderId) moves.push(['Remove from folder', FolderOutput, fileIn(null)]);
  return [
    ...moves,
    [
      `Remove from ${isGeneralSpace(space) ? 'Apps' : space.name}`,
      Trash2,
      () => removeSavedAppRow(item, space),
    ],
  ];
}

/**
 * Each account gets a button to open it and one to remove it. Neither closes the menu itself: the
 * click bubbles to the popover of the row, which does. The tick and `aria-current` both follow
 * `menuCurrentAccountId`, so what is seen and what is read aloud agree.
 */
function AccountEntries({ item, spaceId }: { readonly item: SavedAppRailItem; readonly spaceId: string }) {
  return (
    <>
      <div className="rail-menu-title" aria-hidden="true">
        {item.title} {item.profileNoun}
      </div>
      {item.accounts.map((account) => (
        <div key={account.id} className="rail-menu-row">
          <button
            type="button"
            role="menuitem"
            className="ui-menu-item saved-app-account-open"
            aria-current={account.id === item.menuCurrentAccountId}
            onClick={() => openRailItem(item, account)}
          >
            <span className="rail-label">{nameOf(account)}</span>
            {account.id === item.menuCurrentAccountId && <Check size={16} aria-hidden="true" />}
          </button>
          <button
            type="button"
            role="menuitem"
            className="ui-icon-button"
            aria-label={`Remove ${nameOf(account)} from ${item.title}`}
            title={`Remove ${nameOf(account)}`}
            onClick={() => removeSavedAppAccountFromRail(item, account.id, nameOf(account), spaceId)}
          >
            <X size={14} aria-hidden="true" />
          </button>
        </div>
      ))}
    </>
  );
}
