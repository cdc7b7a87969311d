import type {
  ComposerAddAction,
  ComposerAddMenuFeature,
  ComposerAddMenuHandlers,
  ComposerAddMenuState,
} from '../../../contracts/tasks/composer/composer-add-menu.ts';
import { focusWhenUsable } from '../../core/keep-focus.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { patchElement } from '../../core/patch-element.ts';

const UNMEASURED = { width: 276, height: 118 };
/** The space between menu and composer, and between menu and the edge of the window. */
const GAP = 8;
const MARGIN = 12;

const CLOSED: ComposerAddMenuState = { open: false, left: 0, top: 0, owner: null, composer: null };

const HANDLERS = {
  attach: 'onAttach',
  actions: 'onActions',
  writing: 'onWriting',
  private: 'onPrivate',
} as const satisfies Record<ComposerAddAction, keyof ComposerAddMenuHandlers>;

export interface AddMenuController extends Omit<ComposerAddMenuFeature, 'hasItems' | 'handleOutsidePointer'> {
  /** Whether a choice would do anything. */
  handles(action: ComposerAddAction): boolean;
}

/** The one add menu: which button opened it, where it stands, and what is done with a choice. */
export function createAddMenuController(): AddMenuController {
  const store = createObservableStore(CLOSED);
  const handlers = createObservableStore<ComposerAddMenuHandlers>({});
  let isDisposed = false;

  function open(owner: HTMLElement | null, composer: HTMLElement | null): void {
    if (isDisposed || !owner) return;
    handlers.snapshot().onBeforeOpen?.(composer);
    markExpanded(store.snapshot().owner, false);
    markExpanded(owner, true);
    store.replace({ ...CLOSED, open: true, owner, composer });
    position();
  }

  function close({ restoreFocus = false } = {}): void {
    const { owner } = store.snapshot();
    if (isDisposed || !owner) return;
    markExpanded(owner, false);
    store.replace(CLOSED);
    if (restoreFocus) focusWhenUsable(owner);
  }

  function position({ width = UNMEASURED.width, height = UNMEASURED.height } = {}): void {
    const { owner } = store.snapshot();
    const page = owner?.ownerDocument.defaultView;
    if (!owner || !page) return;
    // Another tab has taken its place.
    if (owner.getClientRects().length === 0) {
      close();
      return;
    }
    const form = (owner.closest('form') ?? owner).getBoundingClientRect();
    const fitsAbove = form.top >= height + GAP + MARGIN;
    const top = fitsAbove ? form.top - height - GAP : form.bottom + GAP;
    const rightmost = Math.max(MARGIN, page.innerWidth - width - MARGIN);
    const left = Math.min(Math.max(owner.getBoundingClientRect().left, MARGIN), rightmost);
    store.patch({ left, top: Math.max(MARGIN, top) });
  }

  return {
    // The handlers decide which items there are, and may come while the menu is open.
    subscribe(listener) {
      const ends = [store.subscribe(listener), handlers.subscribe(listener)];
      return () => {
        for (const end of ends) end();
      };
    },
    snapshot: store.snapshot,
    configure(given) {
      if (!isDisposed) handlers.patch(given);
    },
    open,
    close,
    toggle(owner, composer) {
      if (store.snapshot().open && store.snapshot().owner === owner) close({ restoreFocus: true });
      else open(owner, composer);
    },
    select(action) {
      const { composer } = store.snapshot();
      close();
      handlers.snapshot()[HANDLERS[action]]?.(composer);
    },
    handles: (action) => handlers.snapshot()[HANDLERS[action]] !== undefined,
    position,
    isOpen: () => store.snapshot().open,
    owns: (element) => element instanceof Node && store.snapshot().owner?.contains(element) === true,
    dispose() {
      close();
      handlers.replace({});
      isDisposed = true;
    },
  };
}

function markExpanded(owner: HTMLElement | null, isExpanded: boolean): void {
  if (owner) patchElement(owner, 'aria-expanded', String(isExpanded));
}
