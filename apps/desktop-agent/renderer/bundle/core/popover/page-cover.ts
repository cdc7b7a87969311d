import type { PageOpening } from '#shared/tabs/surface.ts';
import type { CoverClaim, PageCoverFeature, PageHiding } from '../../../contracts/core/page-cover.ts';

/**
 * Why something that floats was closed. `outside`: a press beside it. `focus`: the keyboard went elsewhere. `left`: the
 * person writes in the web page around it; what they have not used yet may stay.
 */
export type DismissReason = 'escape' | 'outside' | 'focus' | 'replaced' | 'left';

export interface OpenPopover {
  readonly element: HTMLElement;
  /** It has the keyboard, and the page goes on around it. */
  readonly isBesidePage: boolean;
  dismiss(reason: DismissReason): void;
}

/** The open popovers that the user can dismiss, the topmost last. */
export const openPopovers = new Set<OpenPopover>();

const claims = new Set<CoverClaim>();
const listeners = new Set<() => void>();
const notify = () => {
  for (const listener of listeners) listener();
};
let hiding: PageHiding | undefined;
/** Whether the page had the keyboard when the first of what is open was opened. */
let isKeyboardOfPage = false;

export const pageCover: PageCoverFeature = Object.freeze({
  claim() {
    const hidden = Promise.withResolvers<void>();
    const claim: CoverClaim = {
      ready: hidden.promise,
      release(options = {}) {
        if (claims.delete(claim) && claims.size === 0) hiding?.show(options);
        notify();
      },
    };
    pageCover.noteKeyboard();
    claims.add(claim);
    notify();
    Promise.resolve(hiding?.hide()).then(() => hidden.resolve(), hidden.reject);
    return claim;
  },
  isClaimed: () => claims.size > 0,
  noteKeyboard() {
    if (claims.size === 0) isKeyboardOfPage = hiding?.hasKeyboard() === true;
  },
  leaveToPage() {
    if (!isKeyboardOfPage) return false;
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    if (claims.size === 0) hiding?.giveKeyboard();
    return true;
  },
  openAt(element: HTMLElement) {
    if (!openings.has(element)) {
      openings.set(element, '');
      element.dataset.inPage = '';
      sizes?.observe(element);
    }
    tellOpenings();
  },
  closeAt(element: HTMLElement) {
    if (!openings.delete(element)) return;
    delete element.dataset.inPage;
    sizes?.unobserve(element);
    hiding?.open([...openings.keys()].map(openingOf));
  },
  subscribe(listener: () => void) {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },
  dismissPopovers() {
    for (const popover of [...openPopovers].reverse()) popover.dismiss('replaced');
  },
  leavePopovers() {
    for (const popover of [...openPopovers].reverse()) popover.dismiss('left');
  },
  pageTookKeyboard() {
    for (const popover of [...openPopovers]) if (popover.isBesidePage) popover.dismiss('left');
  },
  configure(given: PageHiding) {
    hiding = given;
  },
});

/** What is seen through the page, each with its opening as it was told last. */
const openings = new Map<HTMLElement, string>();
const sizes = typeof ResizeObserver === 'function' ? new ResizeObserver(tellOpenings) : undefined;
globalThis.addEventListener?.('resize', tellOpenings);

function tellOpenings(): void {
  const now = [...openings.keys()].map((element) => [element, openingOf(element)] as const);
  const isNews = now.some(([element, opening]) => openings.get(element) !== JSON.stringify(opening));
  if (!isNews) return;
  for (const [element, opening] of now) openings.set(element, JSON.stringify(opening));
  hiding?.open(now.map(([, opening]) => opening));
}

/** Where it comes to rest: while it fades in it is a little smaller. */
function openingOf(element: HTMLElement): PageOpening {
  const { offsetLeft: x, offsetTop: y, offsetWidth: width, offsetHeight: height } = element;
  const radius = Number.parseFloat(getComputedStyle(element).borderTopLeftRadius) || 0;
  return { x, y, width, height, radius };
}
