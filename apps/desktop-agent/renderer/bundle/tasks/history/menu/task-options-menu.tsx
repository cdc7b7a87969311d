import { render } from 'preact';
import type {
  TaskHistoryMenuFeature,
  TaskOptionsHandlers,
} from '../../../../contracts/tasks/conversation/task-history-menu.ts';
import { menuItemByKey, menuItems } from '../../../core/controls/menu-items.ts';
import { flushSync } from '../../../core/flush-sync.ts';
import { registry } from '../../../core/registry.ts';
import { besideTrigger, type Position, withinPage } from './menu-position.ts';
import './task-options-menu.css';

interface OpenMenu {
  readonly id: string;
  readonly trigger: HTMLElement;
  /** Where it was asked for on a saved task; null for the task on screen, whose button it stands at. */
  readonly pointer: Position | null;
}

interface MenuItem {
  readonly id?: string;
  readonly label: string;
  readonly select: () => void;
}

type Menu = Pick<TaskHistoryMenuFeature, 'configure' | 'open' | 'close' | 'isOpen' | 'dispose'>;

const SAVED_TASK = '[data-task-history-id]';
const CORNER: Position = { left: 8, top: 8 };

/** One menu for the task on screen and, by right click, for every saved task that the page lists. */
export function createTaskOptionsMenu(page: Document): Menu {
  const holder = page.createElement('div');
  holder.style.display = 'contents';
  const listening = new AbortController();
  let handlers: TaskOptionsHandlers | null = null;
  let opened: OpenMenu | null = null;
  let position = CORNER;

  function draw(): void {
    const menu = (
      <div
        id="task-history-context-menu"
        className="task-history-context-menu browser-action-popover ui-popover"
        role="menu"
        aria-label="Task options"
        hidden={!opened}
        style={{ left: `${position.left}px`, top: `${position.top}px` }}
      >
        {(opened ? itemsOf(opened) : []).map(({ id, label, select }) => (
          <button key={label} id={id} type="button" role="menuitem" className="ui-menu-item" onClick={select}>
            {label}
          </button>
        ))}
      </div>
    );
    flushSync(() => render(menu, holder));
  }

  function itemsOf({ id, trigger, pointer }: OpenMenu): readonly MenuItem[] {
    const { onOpenNewTab, onFeedback } = handlers ?? {};
    const timings = registry.getFeature('debugTimings');
    // The list may have drawn another task in its place.
    const isStillThere = () => trigger.isConnected && (!pointer || trigger.dataset.taskHistoryId === id);
    const items: (MenuItem | false | undefined)[] = [
      pointer && onOpenNewTab
        ? {
            id: 'task-history-open-new-tab',
            label: 'Open in new tab',
            select() {
              close();
              if (isStillThere()) onOpenNewTab(id);
            },
          }
        : undefined,
      onFeedback && {
        label: 'Give task feedback',
        select() {
          close({ restoreFocus: true });
          if (isStillThere()) onFeedback(id);
        },
      },
      !pointer &&
        timings?.isEnabled() === true && {
          label: 'Debug timings',
          select() {
            close({ restoreFocus: true });
            timings.open();
          },
        },
    ];
    return items.filter((item) => item !== undefined && item !== false);
  }

  function show(next: OpenMenu): void {
    if (itemsOf(next).length === 0) return;
    opened = next;
    position = CORNER;
    draw();
    place(next);
    handlers?.onCurrentMenuChange?.(!next.pointer);
  }

  function place({ trigger, pointer }: OpenMenu): void {
    const menu = holder.firstElementChild?.getBoundingClientRect();
    const view = page.defaultView;
    if (!menu || !view) return;
    const size = { width: view.innerWidth, height: view.innerHeight };
    const wanted = pointer ?? besideTrigger(trigger.getBoundingClientRect(), menu, size);
    position = withinPage(wanted, menu, size);
    draw();
    menuItems(holder)[0]?.focus({ preventScroll: true });
  }

  function close({ restoreFocus = false } = {}): void {
    if (!opened) return;
    const { trigger } = opened;
    opened = null;
    draw();
    handlers?.onCurrentMenuChange?.(false);
    if (restoreFocus && trigger.isConnected) trigger.focus({ preventScroll: true });
  }

  function openByRightClick(event: MouseEvent): void {
    const trigger = (event.target as Element | null)?.closest<HTMLElement>(SAVED_TASK);
    const id = trigger?.dataset.taskHistoryId;
    if (!trigger || !id) {
      close();
      return;
    }
    event.preventDefault();
    show({ id, trigger, pointer: { left: event.clientX, top: event.clientY } });
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (!opened) return;
    if (event.key === 'Tab') {
      // It goes on from the button that opened the menu.
      close({ restoreFocus: true });
      return;
    }
    const next = menuItemByKey(holder, event.key);
    if (!next && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (next) next.focus();
    else close({ restoreFocus: true });
  }

  function closeFromOutside({ target }: Event): void {
    const isInside = target instanceof Node && (holder.contains(target) || opened?.trigger.contains(target));
    if (!isInside) close();
  }

  function start(): void {
    (page.querySelector('main') ?? page.body).append(holder);
    const { signal } = listening;
    const capture = { capture: true, signal };
    page.addEventListener('contextmenu', openByRightClick, { signal });
    page.addEventListener('keydown', onKeyDown, capture);
    page.addEventListener('click', closeFromOutside, capture);
    page.addEventListener('scroll', closeFromOutside, capture);
    page.defaultView?.addEventListener('resize', () => close(), { signal });
    page.defaultView?.addEventListener('blur', () => close(), { signal });
  }

  return {
    configure(given) {
      if (listening.signal.aborted) return;
      if (!handlers) start();
      handlers = given;
      draw();
    },
    open({ id, trigger }) {
      if (!handlers || !id || !(trigger instanceof HTMLElement) || !trigger.isConnected) return;
      if (opened?.id === id && !opened.pointer) close({ restoreFocus: true });
      else show({ id, trigger, pointer: null });
    },
    close: () => close(),
    isOpen: () => opened !== null,
    dispose() {
      if (listening.signal.aborted) return;
      close();
      listening.abort();
      handlers = null;
      render(null, holder);
      holder.remove();
    },
  };
}
