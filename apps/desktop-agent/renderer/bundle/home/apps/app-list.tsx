/*
 * Draws the apps and folders of the active Space, either as a column with a heading or along the
 * top dock. Rows come from `useRowList`, while the drag in progress sits in the `rowDrag` store,
 * which the rows and the "Remove from folder" target share. Folder changes go to the functions of
 * `folders.ts`, and choosing apps goes to the handlers kept in the layout store. A folder row has
 * two forms: an inline group whose open state is saved with the folder, and a flyout whose state
 * is local to the row. The dock adds a picker for all apps, and shows its add button only up to
 * two rows.
 */
import {
  ChevronDown,
  Folder,
  FolderOpen,
  FolderOutput,
  FolderPlus,
  Pencil,
  Plus,
  Trash2,
} from 'lucide-preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import type { Space } from '#shared/home/contract.ts';
import { parseJson } from '#shared/parse-json.ts';
import { pluralize } from '#shared/text/pluralize.ts';
import { classNames } from '../../core/controls/class-names.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { Popover } from '../../core/popover/popover.tsx';
import { layout, useLayout } from '../sidebar/layout.ts';
import { SavedAppPicker } from './app-picker.tsx';
import { type RowProps, SavedAppRow } from './app-row.tsx';
import { createFolder, deleteFolder, moveAppToFolder, renameFolder, toggleFolder } from './folders.ts';
import {
  OptionsButton,
  REORDER_KEYS,
  SavedAppOptionsMenu,
  useHoverIntent,
  useRowControls,
} from './row-controls.tsx';
import { clearRowDrag, type FolderRow, rowDrag } from './rows.ts';
import { useRowList } from './saved-apps.ts';

/**
 * The stored value is a JSON array of section names; "apps" in it means that this section is
 * folded.
 */
const COLLAPSED_SECTIONS = 'orvanta.rail-collapsed-sections';

/** The sidebar's Apps: the apps and folders of the active Space, in a column or along the dock. */
export function SidebarApps() {
  const list = useRowList();
  const { isOnTop, collapsed } = useLayout();
  const { source, mark } = useObservableStore(rowDrag);
  const [isFolded, setFolded] = useState(isAppsSectionCollapsed);
  const { space, rows } = list;
  // Refreshed on each render so that the folder dialog, which may stay open while the Space
  // changes, can read the current id later. A plain `space.id` in the click handler would keep the
  // Space of the render in which the button was pressed.
  const spaceId = useRef('');
  spaceId.current = space?.id ?? '';
  // `clearRowDrag` is returned as the cleanup, not called: it runs when the Space changes or the
  // sidebar unmounts, so a drag cannot carry over into another Space's rows.
  useEffect(() => clearRowDrag, [space?.id]);
  // Must stay below the hooks, which have to run in the same order on every render.
  if (!space) return null;

  // Folding hides the list only while the rail has labels. In a collapsed rail the list shows
  // whatever this state says.
  function fold(): void {
    setFolded(!isFolded);
    // `isFolded` still has its value from before the click here, so unfolding stores an empty
    // array and folding stores "apps".
    localStorage.setItem(COLLAPSED_SECTIONS, JSON.stringify(isFolded ? [] : ['apps']));
  }

  // The props that app rows and folder rows have in common; a folder passes them on to the app
  // rows inside it.
  const shared = { list, space, isOnTop };
  return (
    <>
      {!isOnTop && (
        <div className="rail-heading">
          <button
            type="button"
            className="rail-section-toggle"
            aria-label={`${isFolded ? 'Expand' : 'Collapse'} Apps`}
            aria-expanded={!isFolded}
            onClick={fold}
          >
            Apps
            <ChevronDown size={14} aria-hidden="true" />
          </button>
          <button
            type="button"
            id="sidebar-folders-add"
            className="ui-icon-button"
            aria-label={`Add folder to ${space.name}`}
            data-tooltip="Add folder"
            data-tooltip-always="true"
            onClick={() => createFolder(() => spaceId.current)}
          >
            <FolderPlus size={16} aria-hidden="true" />
          </button>
          <AddAppButton space={space} />
        </div>
      )}
      <div id="sidebar-browse-content" hidden={isFolded && !collapsed}>
        <ul
          key={space.id}
          id="saved-apps"
          className={classNames(source && 'is-reordering')}
          aria-label="Apps. Drag to reorder."
        >
          {rows.map((row) =>
            row.kind === 'folder' ? (
              <SavedAppFolderRow key={row.id} row={row} {...shared} isFlyout={collapsed} />
            ) : (
              <SavedAppRow key={row.id} row={row} {...shared} />
            ),
          )}
        </ul>
        {rows.length === 0 && !collapsed && (
          <p className="rail-hint">Sites you save to {space.name} appear here.</p>
        )}
        {source?.folderId && (
          <div
            className={classNames('rail-row saved-app-ungroup', mark === 'ungroup' && 'is-drop-target')}
            aria-hidden="true"
            onDragEnter={markUngroup}
            onDragOver={markUngroup}
            onDragLeave={() => rowDrag.patch({ mark: null })}
            onDrop={(event) => {
              // `source` was read when this render ran, so its id is still at hand after the store
              // has been cleared. Clearing first takes the drop target away without waiting for
              // the request.
              event.preventDefault();
              clearRowDrag();
              void moveAppToFolder(space.id, source.id, null);
            }}
          >
            <FolderOutput />
            <span className="rail-label">Remove from folder</span>
          </div>
        )}
      </div>
      {isOnTop && rows.length <= 2 && <AddAppButton space={space} />}
      {isOnTop && <SavedAppPicker key={space.id} space={space} rows={rows} />}
    </>
  );
}

/**
 * The browser accepts a drop only where `dragenter` and `dragover` are cancelled, so this handler
 * serves both events.
 */
function markUngroup(event: DragEvent): void {
  event.preventDefault();
  rowDrag.patch({ mark: 'ungroup' });
}

function isAppsSectionCollapsed(): boolean {
  const sections = parseJson(localStorage.getItem(COLLAPSED_SECTIONS) ?? '');
  // Any stored value that is not an array counts as "not folded", so an unexpected shape leaves
  // the apps visible.
  return Array.isArray(sections) && sections.includes('apps');
}

/**
 * The handlers are looked up at the click, so the button can be drawn before any are set; until
 * then a click does nothing.
 */
function AddAppButton({ space }: { readonly space: Space }) {
  return (
    <button
      type="button"
      id="sidebar-apps-add"
      className="ui-icon-button"
      aria-label={`Add app to ${space.name}`}
      data-tooltip="Add app"
      data-tooltip-always="true"
      onClick={() => layout.snapshot().handlers?.chooseApps(space.id)}
    >
      <Plus size={16} aria-hidden="true" />
    </button>
  );
}

/**
 * The row of a folder. It opens in its place where the rail has labels, and as a flyout where it has none.
 */
function SavedAppFolderRow({ isFlyout, ...props }: RowProps<FolderRow> & { readonly isFlyout: boolean }) {
  const { list, space, row, isOnTop } = props;
  const { folder, apps } = row;
  // The folder's button serves both the row controls and the flyout, which takes it as its anchor.
  const toggle = useRef<HTMLButtonElement>(null);
  const { events, isDragging, ...options } = useRowControls(list, row, toggle);
  // Hovering gives a "preview" that closes when the pointer leaves; a click makes it "pinned". The
  // inline form does not use this state.
  const [flyout, setFlyout] = useState<'closed' | 'preview' | 'pinned'>('closed');
  // A pinned flyout ignores hovering, so moving the pointer away does not close what the person
  // opened with a click.
  const hover = useHoverIntent(
    250,
    (isHovered) => flyout !== 'pinned' && setFlyout(isHovered ? 'preview' : 'closed'),
  );
  // Closes the flyout whenever the rail gains or loses its labels. Otherwise a flyout that was
  // pinned before the labels came back would reappear at the next collapse.
  useEffect(() => setFlyout('closed'), [isFlyout]);

  // The open state has two sources: the local flyout state in a rail without labels, and the
  // folder's saved `collapsed` otherwise. Peeking into a flyout therefore does not alter the saved
  // state.
  const isExpanded = isFlyout ? flyout !== 'closed' : !folder.collapsed;
  const Icon = isExpanded ? FolderOpen : Folder;
  // Built once and placed in one of two spots: inside the popover while the flyout is open, beside
  // the row in all other cases. The two conditions below exclude each other, so it is never drawn
  // twice.
  const menu = (
    <SavedAppOptionsMenu
      label="Folder options"
      entries={[
        ['Rename folder…', Pencil, () => renameFolder(folder)],
        ['Delete folder', Trash2, () => deleteFolder(folder)],
      ]}
      {...options}
    />
  );
  // False while the folder is closed, so its app rows are not mounted at all. In each row,
  // `row={app}` has to follow the spread props, or the folder itself would be passed as the row.
  const content = isExpanded && (
    <>
      <ul aria-label={`${folder.name} apps`}>
        {apps.map((app) => (
          <SavedAppRow key={app.id} {...props} row={app} />
        ))}
      </ul>
      <button
        type="button"
        className="rail-row saved-app-folder-add"
        onClick={() => layout.snapshot().handlers?.chooseApps(space.id, folder.id, folder.name)}
      >
        <Plus aria-hidden="true" />
        <span className="rail-label">Add app</span>
      </button>
    </>
  );

  return (
    <li
      className={classNames('saved-app-folder', isDragging && 'is-dragging')}
      {...events}
      {...(isFlyout && hover)}
    >
      <div className="saved-app-folder-line">
        <button
          ref={toggle}
          type="button"
          className="rail-row saved-app-folder-toggle"
          aria-label={`${folder.name}, ${pluralize(apps.length, 'app')}`}
          aria-expanded={isExpanded}
          aria-controls={folder.id}
          aria-keyshortcuts={REORDER_KEYS}
          data-tooltip={isExpanded && isFlyout ? undefined : folder.name}
          data-tooltip-delay-ms="350"
          onClick={() =>
            isFlyout ? setFlyout(flyout === 'pinned' ? 'closed' : 'pinned') : toggleFolder(folder)
          }
        >
          <Icon aria-hidden="true" />
          <span className="rail-label">{folder.name}</span>
          <span className="rail-count" data-drawn-text={apps.length} />
        </button>
        <OptionsButton name={folder.name} {...options} />
      </div>
      {isFlyout ? (
        <Popover
          id={folder.id}
          role="dialog"
          aria-label={folder.name}
          className="saved-app-folder-items is-flyout"
          open={isExpanded}
          opensItself={flyout !== 'pinned' && 'by-pointer'}
          anchor={toggle}
          placement={isOnTop ? 'bottom-start' : 'right-start'}
          gap={isOnTop ? 8 : 16}
          onDismiss={() => setFlyout('closed')}
          onClick={({ target }) => {
            // `closest` also tests the clicked element itself. A click on an app row, on "Add app"
            // or on a menu item closes the flyout; a click elsewhere inside, such as on the title,
            // pins it and so turns a preview into a lasting one.
            const isLeaving = (target as Element).closest('.rail-row, [role="menuitem"]');
            setFlyout(isLeaving ? 'closed' : 'pinned');
          }}
        >
          {isExpanded && (
            <div className="rail-menu-row">
              <div className="rail-menu-title">{folder.name}</div>
              <OptionsButton name={folder.name} {...options} />
              {menu}
            </div>
          )}
          {content}
        </Popover>
      ) : (
        <fieldset
          id={folder.id}
          aria-label={folder.name}
          className={classNames('saved-app-folder-items', apps.length === 0 && 'is-empty')}
          hidden={!isExpanded}
        >
          {content}
        </fieldset>
      )}
      {!(isFlyout && isExpanded) && menu}
    </li>
  );
}
