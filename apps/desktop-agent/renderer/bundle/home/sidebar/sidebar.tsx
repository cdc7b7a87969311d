import {
  Check,
  ChevronDown,
  ChevronsLeft,
  ChevronsRight,
  PanelLeft,
  PanelTop,
  SquareCheckBig,
} from 'lucide-preact';
import { useRef, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { SidebarFeature } from '../../../contracts/home/sidebar.ts';
import { BrandMark } from '../../core/controls/brand-mark.tsx';
import { focusWhenUsable } from '../../core/keep-focus.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { Popover } from '../../core/popover/popover.tsx';
import { useWorkspaceView } from '../../core/workspace-view.ts';
import { todoQueue } from '../todos/todo-queue.ts';
import { computeTodoGroups } from '../todos/todo-view.ts';
import { collapse, layout, saveSidebarPosition, setHidden, startLayout, useLayout } from './layout.ts';
import { SidebarHoverEdge, useTopUtilitiesLayout } from './rail-edges.tsx';
import { setSpacesPopoverOpen } from './space-switcher.tsx';
import { hideTooltip, startTooltip } from './tooltip.ts';
import './sidebar.css';
import './spaces.css';
import '../apps/apps.css';
import './dock.css';

export const sidebar: SidebarFeature = {
  configure(handlers, lifetime) {
    startLayout(handlers, lifetime);
    startTooltip(lifetime);
  },
  collapse,
  spacesPopover: {
    isOpen: () => layout.snapshot().isSpacesPopoverOpen,
    open: () => setSpacesPopoverOpen(true),
    close: () => setSpacesPopoverOpen(false),
  },
  tooltip: { hide: hideTooltip },
};

/** The buttons that hide and shape the sidebar. They stand outside it, and so stay when it is hidden. */
export function SidebarLayoutControl() {
  const { handlers, isOnTop, preferredHidden } = useLayout();
  const [isMenuOpen, setMenuOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  useTopUtilitiesLayout(isOnTop);
  if (!handlers) return null;

  const Icon = isOnTop ? PanelTop : PanelLeft;
  const label = `${preferredHidden ? 'Show' : 'Hide'} ${isOnTop ? 'shortcuts bar' : 'sidebar'}`;

  function closeMenu(): void {
    focusWhenUsable(trigger.current);
    setMenuOpen(false);
  }

  return (
    <fieldset id="sidebar-collapse" className="sidebar-layout-control" aria-label="Sidebar controls">
      <button
        type="button"
        id="sidebar-visibility-trigger"
        className="ui-icon-button"
        aria-label={label}
        aria-controls="sidebar"
        data-tooltip={label}
        data-tooltip-always="true"
        onClick={() => setHidden(!preferredHidden)}
      >
        <Icon size={17} aria-hidden="true" />
      </button>
      <button
        ref={trigger}
        type="button"
        id="sidebar-layout-menu-trigger"
        className="ui-icon-button"
        aria-label="Sidebar layout"
        aria-haspopup="menu"
        aria-expanded={isMenuOpen}
        data-tooltip="Sidebar layout"
        data-tooltip-always="true"
        onClick={() => setMenuOpen(!isMenuOpen)}
        onKeyDown={({ key }) => /^Arrow(?:Up|Down)$/.test(key) && setMenuOpen(true)}
      >
        <ChevronDown size={14} aria-hidden="true" />
      </button>
      {isMenuOpen && (
        <Popover
          open
          id="sidebar-layout-popover"
          className="sidebar-layout-menu"
          role="menu"
          aria-label="Sidebar layout"
          anchor={trigger}
          onShown={() =>
            [...document.querySelectorAll<HTMLElement>('#sidebar-layout-popover [aria-checked="true"]')]
              .at(-1)
              ?.focus()
          }
          onDismiss={() => setMenuOpen(false)}
        >
          <LayoutChoices onChosen={closeMenu} />
        </Popover>
      )}
      <SidebarHoverEdge />
    </fieldset>
  );
}

function LayoutChoices({ onChosen }: { readonly onChosen: () => void }) {
  const { isOnTop, collapsed } = useLayout();

  function selectWidth(isCompact: boolean): boolean {
    collapse.setCollapsed(isCompact);
    setHidden(false);
    return true;
  }

  const choice = (label: string, isChosen: boolean, choose: () => boolean) => (
    <button
      type="button"
      role="menuitemradio"
      className="ui-menu-item"
      aria-checked={isChosen}
      onClick={() => choose() && onChosen()}
    >
      <span className="rail-label">{label}</span>
      {isChosen && <Check size={16} aria-hidden="true" />}
    </button>
  );
  return (
    <>
      {choice('Sidebar on left', !isOnTop, () => saveSidebarPosition('left'))}
      {choice('Sidebar on top', isOnTop, () => saveSidebarPosition('top'))}
      {!isOnTop && (
        <>
          <hr className="ui-menu-separator" />
          {choice('Compact', collapsed, () => selectWidth(true))}
          {choice('Expanded', !collapsed, () => selectWidth(false))}
        </>
      )}
    </>
  );
}

/** The ways to Home and to the work queue. */
export function SidebarNav() {
  const { handlers, isOnTop, hidden } = useLayout();
  const queue = useObservableStore(todoQueue);
  const isOnTasks = useWorkspaceView().todoQueueCollapsed === false;
  if (!handlers) return null;
  const openCount = computeTodoGroups(queue.todos).active.length;
  const Fold = hidden ? ChevronsRight : ChevronsLeft;
  const foldLabel = hidden ? 'Show apps' : 'Hide apps';
  return (
    <>
      <button
        type="button"
        id="sidebar-brand-home"
        className="rail-row rail-brand"
        aria-label="Go to Home tab"
        data-tooltip={`${BRAND_NAME} Home`}
        onClick={() => handlers.goHome()}
      >
        <BrandMark size={24} />
        <span className="rail-label" data-drawn-text={BRAND_NAME} />
      </button>
      {isOnTop ? (
        <button
          type="button"
          className="ui-icon-button top-apps-visibility"
          aria-label={foldLabel}
          aria-expanded={!hidden}
          data-tooltip={foldLabel}
          onClick={() => setHidden(!hidden)}
        >
          <Fold size={14} aria-hidden="true" />
        </button>
      ) : (
        <button
          type="button"
          id="sidebar-tasks"
          className="rail-row tasks-link"
          aria-label={openCount > 0 ? `Tasks, ${openCount} open` : 'Tasks'}
          aria-current={isOnTasks ? 'page' : undefined}
          data-tooltip="Tasks"
          onClick={() => queue.handlers?.openTasksPage()}
        >
          <SquareCheckBig aria-hidden="true" />
          <span className="rail-label">Tasks</span>
          <span
            id="sidebar-task-count"
            className="rail-count"
            hidden={openCount === 0}
            data-drawn-text={openCount}
          />
        </button>
      )}
    </>
  );
}
