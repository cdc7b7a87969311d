import { Check, ChevronsUpDown, Pencil, Plus } from 'lucide-preact';
import { useRef } from 'preact/hooks';
import { type Space, spaceColor, spaceInitial } from '#shared/home/contract.ts';
import { Button } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { focusWhenUsable } from '../../core/keep-focus.ts';
import { Popover } from '../../core/popover/popover.tsx';
import { useSpaceDropTargets } from '../spaces/drop-targets.ts';
import { layout, useLayout } from './layout.ts';
import { spaceList, useActiveSpace } from './space-list.ts';

const QUICK_SPACES = 4;

export function setSpacesPopoverOpen(isSpacesPopoverOpen: boolean): void {
  const { handlers, isSpacesPopoverOpen: wasOpen } = layout.snapshot();
  layout.patch({ isSpacesPopoverOpen });
  if (wasOpen !== isSpacesPopoverOpen) handlers?.onSpacesPopoverChange?.(isSpacesPopoverOpen);
}

/** The first Spaces at a click, and all of them in a popover. */
export function SpacesSwitcher() {
  const { handlers, isOnTop, isSpacesPopoverOpen: isOpen } = useLayout();
  const current = useActiveSpace();
  const menuButton = useRef<HTMLButtonElement>(null);
  const drops = useSpaceDropTargets(handlers, () => setSpacesPopoverOpen(false));
  if (!handlers || !current) return null;

  const spaces = spaceList.available();
  const { arrivingSpaceId, landingSpaceId } = spaceList.snapshot();
  const pinned = spaces.find(({ id }) => id === landingSpaceId) ?? current;
  const first = spaces.slice(0, QUICK_SPACES);
  const quick = first.includes(pinned) ? first : first.with(-1, pinned);
  const hasMore = isOnTop || spaces.length > QUICK_SPACES;

  const choosing = (act: () => unknown) => () => {
    focusWhenUsable(menuButton.current);
    setSpacesPopoverOpen(false);
    act();
  };

  return (
    <>
      <div className="rail-heading">
        <span id="sidebar-spaces-label">Spaces</span>
        <button
          type="button"
          id="sidebar-space-create"
          className="ui-icon-button"
          aria-label="Create Space"
          data-tooltip="Create Space"
          data-tooltip-always="true"
          onClick={() => handlers.createSpace()}
        >
          <Plus size={16} aria-hidden="true" />
        </button>
      </div>
      <div id="sidebar-spaces-controls">
        <fieldset className="sidebar-spaces-quick" aria-label="Quick switch Spaces">
          {quick.map((space) => (
            <button
              key={space.id}
              type="button"
              className={classNames(
                'sidebar-space-quick-button',
                space === current && 'is-active',
                space.id === arrivingSpaceId && 'is-arriving',
              )}
              style={accentOf(space)}
              aria-label={`${space === current ? 'Current Space' : 'Switch to'} ${space.name}`}
              aria-current={space === current ? 'page' : undefined}
              data-open-space={space.id}
              {...drops.propsFor(space)}
              data-tooltip={space.name}
              data-tooltip-always={space !== current}
              onClick={() => handlers.openSpace(space.id)}
              onAnimationEnd={() =>
                space.id === arrivingSpaceId && spaceList.patch({ arrivingSpaceId: null })
              }
            >
              <SpaceColorBadge space={space} />
              {space === current && <span className="rail-label">{space.name}</span>}
            </button>
          ))}
        </fieldset>
        <button
          ref={menuButton}
          type="button"
          id="sidebar-spaces-compact"
          className="ui-icon-button sidebar-spaces-menu-button"
          aria-label={`Show all Spaces. Current Space: ${current.name}.`}
          aria-haspopup="dialog"
          aria-expanded={isOpen}
          aria-controls="sidebar-spaces-popover"
          data-tooltip={`Show all Spaces · Current: ${current.name}`}
          data-tooltip-always="true"
          onClick={() => setSpacesPopoverOpen(!isOpen)}
          onDragEnter={() => hasMore && drops.isDragging() && setSpacesPopoverOpen(true)}
        >
          {isOnTop ? <SpaceColorBadge space={current} /> : <ChevronsUpDown size={14} aria-hidden="true" />}
        </button>
      </div>
      <span className="visually-hidden" aria-live="polite" aria-atomic="true">
        {current.name}
      </span>
      <Popover
        id="sidebar-spaces-popover"
        role="dialog"
        aria-label="Switch Space"
        open={isOpen}
        anchor={menuButton}
        placement={isOnTop ? 'bottom-start' : 'right-start'}
        gap={isOnTop ? 8 : 20}
        onShown={() =>
          rowButtons()
            .find((row) => row.ariaChecked === 'true')
            ?.focus()
        }
        onDismiss={() => setSpacesPopoverOpen(false)}
      >
        <div className="rail-menu-row">
          <div className="rail-menu-title">Spaces</div>
          <Button
            variant="quiet"
            size="compact"
            title="Create Space"
            data-create-space=""
            onClick={choosing(handlers.createSpace)}
          >
            <Plus size={14} aria-hidden="true" />
            New space
          </Button>
        </div>
        <div
          id="sidebar-spaces-popover-list"
          role="menu"
          aria-label="Choose a Space"
          onKeyDown={moveBetweenRows}
        >
          {spaces.map((space) => (
            <div key={space.id} className="rail-menu-row">
              <button
                type="button"
                role="menuitemradio"
                className="ui-menu-item"
                aria-checked={space === current}
                data-open-space={space.id}
                {...drops.propsFor(space)}
                onClick={choosing(() => handlers.openSpace(space.id))}
              >
                <SpaceColorBadge space={space} />
                <span className="rail-label">{space.name}</span>
                {space === current && <Check size={16} aria-hidden="true" />}
              </button>
              <button
                type="button"
                role="menuitem"
                className="ui-icon-button"
                aria-label={`Edit ${space.name} name and color`}
                title={`Edit ${space.name}`}
                data-manage-space={space.id}
                onClick={choosing(() => handlers.manageSpace(space.id))}
              >
                <Pencil size={14} aria-hidden="true" />
              </button>
            </div>
          ))}
        </div>
      </Popover>
    </>
  );
}

const accentOf = ({ color }: Space) => ({ '--workspace-accent': spaceColor(color) });
const rowButtons = () => [
  ...document.querySelectorAll<HTMLElement>('#sidebar-spaces-popover [data-open-space]'),
];

function SpaceColorBadge({ space }: { readonly space: Space }) {
  return (
    <span
      className="space-badge"
      style={accentOf(space)}
      data-drawn-text={spaceInitial(space.name)}
      aria-hidden="true"
    />
  );
}

/** The arrows go from Space to Space; Tab reaches the edit buttons. */
function moveBetweenRows(event: KeyboardEvent): void {
  const rows = rowButtons();
  const place = rows.findIndex((row) => row.parentElement?.contains(event.target as Node));
  const wanted = { ArrowDown: (place + 1) % rows.length, ArrowUp: place - 1, Home: 0, End: -1 }[event.key];
  if (wanted === undefined) return;
  event.preventDefault();
  rows.at(wanted)?.focus();
}
