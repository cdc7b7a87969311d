import type { CoverClaim, PageCoverFeature, PageHiding } from '../../../contracts/core/page-cover.ts';

export type DismissReason = 'escape' | 'outside' | 'replaced';

export interface OpenPopover {
  readonly element: HTMLElement;
  dismiss(reason: DismissReason): void;
}

/** Those that the user can dismiss, the topmost last. */
export const openPopovers = new Set<OpenPopover>();

const claims = new Set<CoverClaim>();
const listeners = new Set<() => void>();
const notify = () => {
  for (const listener of listeners) listener();
};
let hiding: PageHiding | undefined;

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
    claims.add(claim);
    notify();
    Promise.resolve(hiding?.hide()).then(() => hidden.resolve(), hidden.reject);
    return claim;
  },
  isClaimed: () => claims.size > 0,
  subscribe(listener: () => void) {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },
  dismissPopovers() {
    for (const popover of [...openPopovers].reverse()) popover.dismiss('replaced');
  },
  configure(given: PageHiding) {
    hiding = given;
  },
});
