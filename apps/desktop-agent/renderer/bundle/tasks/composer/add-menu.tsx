import { HatGlasses, Paperclip, PenLine, Workflow } from 'lucide-preact';
import { render } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import type {
  ComposerAddAction,
  ComposerAddMenuFeature,
} from '../../../contracts/tasks/composer/composer-add-menu.ts';
import { menuItemByKey, menuItems } from '../../core/controls/menu-items.ts';
import { flushSync } from '../../core/flush-sync.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { type AddMenuController, createAddMenuController } from './add-menu-controller.ts';
import './add-menu.css';

interface Item {
  readonly action: ComposerAddAction;
  readonly Icon: typeof Paperclip;
  readonly title: string;
  readonly detail: string;
  readonly isOffered?: (composer: HTMLElement | null) => boolean;
}

const ITEMS: readonly Item[] = [
  {
    action: 'attach',
    Icon: Paperclip,
    title: 'Attach files',
    detail: 'PDF, document, image, or data file',
  },
  {
    action: 'actions',
    Icon: Workflow,
    title: 'Actions',
    detail: 'Agents, workflows, and connected tools',
  },
  {
    action: 'writing',
    Icon: PenLine,
    title: 'AI Write',
    detail: 'Fix or improve your question',
    isOffered: () => typeof window.orvanBrowser?.openWritingComposer === 'function',
  },
  {
    action: 'private',
    Icon: HatGlasses,
    title: 'Private task',
    detail: 'Temporary private browser session',
    isOffered: (composer) => composer?.id === 'start-command',
  },
];

/** Draws the menu in place of its static element. The holder may move into a window of the Ask panel. */
export function mountComposerAddMenu(page: Document): ComposerAddMenuFeature {
  const controller = createAddMenuController();
  const holder = page.createElement('div');
  holder.dataset.askFloatingCompanion = 'true';
  page.getElementById('composer-add-menu')?.replaceWith(holder);
  flushSync(() => render(<AddMenu controller={controller} />, holder));

  const menu = () => holder.firstElementChild;

  function handleOutsidePointer({ target }: PointerEvent): void {
    if (!controller.isOpen() || controller.owns(target)) return;
    if (!menu()?.contains(target as Node | null)) controller.close();
  }

  function follow(): void {
    const size = menu()?.getBoundingClientRect();
    if (controller.isOpen() && size) controller.position(size);
  }

  const listening = new AbortController();
  const { signal } = listening;
  page.addEventListener('pointerdown', handleOutsidePointer, { capture: true, signal });
  page.addEventListener('scroll', follow, { capture: true, signal });
  page.defaultView?.addEventListener('resize', follow, { signal });

  return {
    ...controller,
    hasItems: (composer) => offeredItems(controller, composer).length > 0,
    handleOutsidePointer,
    dispose() {
      if (signal.aborted) return;
      listening.abort();
      controller.dispose();
      render(null, holder);
    },
  };
}

function AddMenu({ controller }: { readonly controller: AddMenuController }) {
  const { open, left, top, owner, composer } = useObservableStore(controller);
  const menu = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const element = menu.current;
    if (!open || !element) return;
    // The menu may be in the window of the floating Ask panel, which has frames of its own.
    const view = element.ownerDocument.defaultView ?? window;
    const sizes = new view.ResizeObserver(() => {
      controller.position(element.getBoundingClientRect());
      explainCutDetails(element);
    });
    sizes.observe(element);
    if (owner) sizes.observe(owner);
    menuItems(element)[0]?.focus({ preventScroll: true });
    return () => sizes.disconnect();
  }, [open, owner]);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key === 'Escape') {
      event.preventDefault();
      event.stopPropagation();
      controller.close({ restoreFocus: true });
      return;
    }
    // It goes on from the button that opened the menu.
    if (event.key === 'Tab') controller.close({ restoreFocus: true });
    const next = menu.current && menuItemByKey(menu.current, event.key);
    if (!next) return;
    event.preventDefault();
    next.focus();
  }

  return (
    <div
      ref={menu}
      id="composer-add-menu"
      className="composer-add-menu ui-popover"
      role="menu"
      aria-label="Add to prompt"
      tabIndex={-1}
      hidden={!open}
      style={open ? { left: `${left}px`, top: `${top}px` } : undefined}
      onKeyDown={onKeyDown}
    >
      {offeredItems(controller, composer).map(({ action, Icon, title, detail }) => (
        <button
          key={action}
          type="button"
          role="menuitem"
          className="ui-menu-item"
          data-private-option={action === 'private' ? 'true' : undefined}
          onClick={() => controller.select(action)}
        >
          <span className="composer-add-menu-icon">
            <Icon size={18} aria-hidden="true" />
          </span>
          <span className="composer-add-menu-text">
            <strong>{title}</strong>
            <small>{detail}</small>
          </span>
        </button>
      ))}
    </div>
  );
}

function offeredItems(controller: AddMenuController, composer: HTMLElement | null): readonly Item[] {
  return ITEMS.filter(
    ({ action, isOffered = () => true }) => controller.handles(action) && isOffered(composer),
  );
}

/** A detail that does not fit can be read as a tooltip. */
function explainCutDetails(menu: Element): void {
  for (const item of menuItems(menu)) {
    const detail = item.querySelector('small');
    item.title = detail && detail.scrollWidth > detail.clientWidth ? (detail.textContent ?? '') : '';
  }
}
