import {
  Bookmark,
  Cast,
  CircleDot,
  Download,
  EllipsisVertical,
  HatGlasses,
  History,
  Maximize,
  Minimize,
  Minus,
  Plus,
  Settings,
  Square,
  Wrench,
  ZoomIn,
} from 'lucide-preact';
import { useState } from 'preact/hooks';
import type { ZoomAction } from '#shared/tabs/requests.ts';
import type {
  BrowserMoreMenuFeature,
  CastPresentation,
  MoreMenuHandlers,
  TeachPresentation,
} from '../../../../contracts/tabs/chrome/toolbar.ts';
import { brandText } from '../../../../page/utilities/brand-text.ts';
import { isMac, shortcutText } from '../../../../page/utilities/platform.ts';
import { Button } from '../../../core/controls/button.tsx';
import { menuItems } from '../../../core/controls/menu-items.ts';
import { flushSync } from '../../../core/flush-sync.ts';
import { mountStore } from '../../../core/mount.tsx';
import { Popover } from '../../../core/popover/popover.tsx';
import { MenuEntry } from './menu-entry.tsx';

interface MenuState {
  readonly open: boolean;
  readonly fullscreen?: boolean;
  readonly incognitoBusy?: boolean;
  readonly bookmarksOpen?: boolean;
  readonly recordCurrentAvailable?: boolean;
  readonly recordCurrentIdle: boolean;
  readonly zoomPercent: number;
  readonly zoomActive?: boolean;
  readonly cast?: CastPresentation;
}

interface TeachState extends TeachPresentation {
  readonly available: boolean;
}

/** What other areas answer, and the browser's own entries. */
interface Handlers {
  teach?: () => unknown;
  recordCurrent?: () => unknown;
  bookmarks?: () => unknown;
  cast?: () => unknown;
  zoom?: (action: ZoomAction) => unknown;
  own?: MoreMenuHandlers | undefined;
}

interface MenuProps extends MenuState {
  readonly handlers: Readonly<Handlers>;
  readonly setOpen: (open: boolean) => void;
}

const TRIGGER = 'browser-more-actions';
const MENU = 'browser-more-menu';
const NAME = 'More browser actions';

/** The menu of more actions, and the Teach control beside it. */
export function createMoreMenu(): BrowserMoreMenuFeature {
  const handlers: Handlers = {};
  const closed: MenuState = { open: false, recordCurrentIdle: true, zoomPercent: 100 };
  const menu = mountStore('browser-more-menu-root', closed, (state) => (
    <BrowserMoreActionsMenu {...state} handlers={handlers} setOpen={setOpen} />
  ));
  const teach = mountStore<TeachState>('browser-teach-menu-root', { available: false }, (state) => (
    <BrowserTeachButton {...state} onClick={() => handlers.teach?.()} />
  ));

  function setOpen(open: boolean): void {
    menu.patch({ open });
  }

  const installer =
    <Name extends keyof Handlers>(name: Name) =>
    (handler: Handlers[Name]) => {
      handlers[name] = handler;
      return () => {
        if (handlers[name] === handler) delete handlers[name];
      };
    };

  return Object.freeze<BrowserMoreMenuFeature>({
    isOpen: () => menu.snapshot().open,
    setOpen,
    setFullscreen: (fullscreen) => void menu.patch({ fullscreen }),
    setIncognitoBusy: (incognitoBusy) => void menu.patch({ incognitoBusy }),
    setBookmarksOpen: (bookmarksOpen) => void menu.patch({ bookmarksOpen }),
    setRecordCurrentAvailable: (recordCurrentAvailable) => void menu.patch({ recordCurrentAvailable }),
    setRecordCurrentIdle: (recordCurrentIdle) => void menu.patch({ recordCurrentIdle }),
    setZoom: ({ percent, active = false }) =>
      void menu.patch({ zoomPercent: percent || 100, zoomActive: active }),
    setCastPresentation: (cast) => void menu.patch({ cast }),
    setTeachAvailable: (available) => void teach.patch({ available }),
    setTeachPresentation: (presentation) => void teach.patch(presentation),
    setTeachHandler: installer('teach'),
    setRecordCurrentHandler: installer('recordCurrent'),
    setBookmarkHandler: installer('bookmarks'),
    setZoomHandler: installer('zoom'),
    setCastHandler: installer('cast'),
    setHandlers: (own) => void installer('own')(own),
  });
}

function BrowserMoreActionsMenu(props: MenuProps) {
  const { open, setOpen } = props;

  function enterByKey(event: KeyboardEvent): void {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    event.preventDefault();
    setOpen(true);
    const menu = document.getElementById(MENU);
    if (menu)
      menuItems(menu)
        .at(event.key === 'ArrowDown' ? 0 : -1)
        ?.focus();
  }

  return (
    <div className="browser-action-menu">
      <button
        type="button"
        id={TRIGGER}
        className="ui-icon-button"
        title={NAME}
        aria-label={NAME}
        aria-haspopup="menu"
        aria-controls={MENU}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        onKeyDown={enterByKey}
      >
        <EllipsisVertical size={18} aria-hidden="true" />
      </button>
      <Popover
        id={MENU}
        className="browser-action-popover browser-more-menu"
        role="menu"
        aria-label={NAME}
        open={open}
        anchor={TRIGGER}
        placement="bottom-end"
        onDismiss={() => setOpen(false)}
      >
        {open && <MenuEntries {...props} />}
      </Popover>
    </div>
  );
}

function MenuEntries({ handlers, setOpen, fullscreen, cast, ...state }: MenuProps) {
  const closing = (act: () => unknown) => () => {
    setOpen(false);
    act();
  };
  const incognitoKeys = shortcutText('N', { shift: true });
  const fullscreenText = fullscreen ? 'Exit full screen' : 'Full screen';
  const castText = cast?.casting ? 'Cast options…' : 'Cast…';
  return (
    <>
      <MenuEntry
        id="browser-tab-incognito"
        icon={HatGlasses}
        text="New incognito tab"
        shortcut={incognitoKeys}
        title={`New incognito tab (${incognitoKeys})`}
        disabled={state.incognitoBusy}
        onClick={closing(() => handlers.own?.incognito?.())}
      />
      <MenuEntry
        id="browser-record-current-workflow"
        icon={CircleDot}
        text="Start recording workflow"
        title="Start recording actions on this page"
        hidden={!state.recordCurrentAvailable || !state.recordCurrentIdle}
        onClick={closing(() => handlers.recordCurrent?.())}
      />
      <MenuEntry
        id="browser-fullscreen"
        role="menuitemcheckbox"
        icon={fullscreen ? Minimize : Maximize}
        text={fullscreenText}
        title={fullscreenText}
        aria-label={fullscreen ? 'Exit browser full screen' : 'View browser full screen'}
        aria-checked={Boolean(fullscreen)}
        onClick={closing(() => handlers.own?.fullscreen?.())}
      />
      <MenuEntry
        id="browser-cast-menu"
        icon={Cast}
        text={cast?.connecting ? 'Connecting cast…' : castText}
        hidden={!cast?.supported}
        onClick={() => handlers.cast?.()}
      />
      <hr className="ui-menu-separator" />
      <ZoomControls
        percent={state.zoomPercent}
        active={state.zoomActive}
        zoom={(action) => handlers.zoom?.(action)}
      />
      <hr className="ui-menu-separator" />
      <MenuEntry
        id="browser-history"
        icon={History}
        text="History"
        shortcut={isMac() ? '⌃H' : 'Ctrl+H'}
        onClick={closing(() => handlers.own?.openInternal?.('history'))}
      />
      <MenuEntry
        id="browser-downloads-menu"
        icon={Download}
        text="Downloads"
        shortcut={isMac() ? '⌃J' : 'Ctrl+J'}
        onClick={closing(() => handlers.own?.openInternal?.('downloads'))}
      />
      <MenuEntry
        id="browser-bookmarks"
        icon={Bookmark}
        text="Bookmarks and lists"
        aria-controls="bookmarks-panel"
        aria-expanded={Boolean(state.bookmarksOpen)}
        onClick={() => handlers.bookmarks?.()}
      />
      <MenuEntry
        id="browser-preferences"
        icon={Settings}
        text="Preferences"
        onClick={closing(() => handlers.own?.openInternal?.('preferences'))}
      />
      <BrowserMoreToolsMenu openDeveloperTools={closing(() => handlers.own?.developerTools?.())} />
    </>
  );
}

interface ZoomProps {
  readonly percent: number;
  readonly active: boolean | undefined;
  readonly zoom: (action: ZoomAction) => unknown;
}

function ZoomControls({ percent, active, zoom }: ZoomProps) {
  // Not `disabled`: the button that reaches a limit has the focus, and would drop it.
  const button = (action: ZoomAction, name: string, key: string, isPossible: boolean) =>
    ({
      type: 'button',
      role: 'menuitem',
      id: `browser-zoom-${action}`,
      className: 'ui-icon-button',
      tabIndex: -1,
      title: `${name} (${shortcutText(key)})`,
      'aria-label': name,
      'aria-disabled': !(active && isPossible),
      onClick: () => active && isPossible && zoom(action),
    }) as const;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a menu holds groups, not field sets.
    <div className="ui-menu-item browser-zoom-controls" role="group" aria-label="Page zoom">
      <ZoomIn size={16} aria-hidden="true" />
      <span className="browser-action-label">Zoom</span>
      <button {...button('out', 'Zoom out', '−', percent > 50)}>
        <Minus size={16} aria-hidden="true" />
      </button>
      <button {...button('reset', 'Reset zoom', '0', percent !== 100)} aria-label={`Reset zoom, ${percent}%`}>
        <span id="browser-zoom-value">{percent}%</span>
      </button>
      <button {...button('in', 'Zoom in', '+', percent < 200)}>
        <Plus size={16} aria-hidden="true" />
      </button>
    </div>
  );
}

function BrowserMoreToolsMenu({ openDeveloperTools }: { readonly openDeveloperTools: () => void }) {
  const [open, setOpen] = useState(false);

  function enter(event: Event): void {
    event.preventDefault();
    flushSync(() => setOpen(true));
    document.getElementById('browser-developer-tools')?.focus();
  }

  function leave(): void {
    if (document.activeElement?.id === 'browser-developer-tools')
      document.getElementById('browser-more-tools')?.focus();
    setOpen(false);
  }

  return (
    <div className="browser-more-tools" onPointerEnter={() => setOpen(true)} onPointerLeave={leave}>
      <MenuEntry
        id="browser-more-tools"
        icon={Wrench}
        text="More tools"
        shortcut="›"
        aria-haspopup="menu"
        aria-controls="browser-tools-menu"
        aria-expanded={open}
        onClick={enter}
        onKeyDown={(event) => event.key === 'ArrowRight' && enter(event)}
      />
      <Popover
        id="browser-tools-menu"
        className="browser-action-popover browser-tools-submenu"
        role="menu"
        aria-label="More tools"
        open={open}
        anchor="browser-more-tools"
        placement="left-start"
        gap={0}
        coversPage={false}
        onDismiss={() => setOpen(false)}
        onKeyDown={({ key }) => key === 'ArrowLeft' && leave()}
      >
        <MenuEntry
          id="browser-developer-tools"
          text="Developer tools"
          shortcut={isMac() ? '⌘⌥I' : 'Ctrl+Shift+I'}
          onClick={openDeveloperTools}
        />
      </Popover>
    </div>
  );
}

function BrowserTeachButton({
  available,
  label,
  recording,
  workflowControl,
  onClick,
}: TeachState & { readonly onClick: () => unknown }) {
  const name = label || brandText('Record actions to teach {{BRAND_NAME}} a workflow');
  return (
    <div className="browser-action-menu" hidden={!available}>
      <Button
        type="button"
        variant="quiet"
        id="browser-teach-orvan"
        className={workflowControl ? 'is-workflow-control' : ''}
        title={name}
        aria-label={name}
        aria-pressed={Boolean(recording)}
        onClick={onClick}
      >
        {recording ? (
          <Square size={12} fill="currentColor" aria-hidden="true" />
        ) : (
          <CircleDot size={16} aria-hidden="true" />
        )}
        <span className="browser-teach-label">{label || brandText('Teach {{BRAND_NAME}}')}</span>
      </Button>
    </div>
  );
}
