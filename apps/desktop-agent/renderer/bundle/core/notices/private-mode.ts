import type { PrivacySwitch } from '../../../contracts/core/home-activity.ts';
import { createObservableStore } from '../observable-store.ts';

export function createPrivacySwitch(): PrivacySwitch {
  const store = createObservableStore({ enabled: false });
  const set = (value: unknown) => store.patch({ enabled: Boolean(value) }).enabled;
  return Object.freeze({
    subscribe: store.subscribe,
    snapshot: store.snapshot,
    set,
    toggle: () => set(!store.snapshot().enabled),
    isEnabled: () => store.snapshot().enabled,
  });
}

/** The page's own switch. */
export const privateMode = createPrivacySwitch();
