import { BRAND_NAME } from '#shared/brand-config.ts';
import { CREDITS_UNKNOWN, type DefaultBrowserRewardsSnapshot } from '#shared/installation/contract.ts';
import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';
import type { DefaultBrowserRewardsFeature } from '../../contracts/installation/contract.ts';
import { onPageEvent } from '../../page/utilities/page-events.ts';
import { createObservableStore } from '../core/observable-store.ts';

const store = createObservableStore<DefaultBrowserRewardsSnapshot>({
  observerId: '',
  nativeRevision: 0,
  loading: true,
  native: null,
  accessState: 'waiting',
  error: '',
  busy: false,
  actionMessage: '',
  actionError: '',
  homePopup: null,
});

/** Takes over a newer state. A slow answer must not replace one that was pushed meanwhile. */
function apply(next: DefaultBrowserRewardsSnapshot | undefined): void {
  const { observerId, nativeRevision } = store.snapshot();
  if (next && (next.observerId !== observerId || next.nativeRevision >= nativeRevision)) store.replace(next);
}

/** Shows what the host knows of the default browser; the host decides when to look and whom to ask. */
export const defaultBrowserRewards: DefaultBrowserRewardsFeature = {
  subscribe: store.subscribe,
  snapshot: store.snapshot,
  async refresh(force = false) {
    await window.orvanBrowser
      ?.getDefaultBrowserRewards?.({ force })
      .then(apply, () => store.patch({ loading: false, error: CREDITS_UNKNOWN }));
  },
  async makeDefault() {
    const error = `Could not confirm setup. Try again or choose ${BRAND_NAME} in system settings.`;
    await window.orvanBrowser
      ?.activateDefaultBrowserRewards?.({})
      .then(apply, () => store.patch({ busy: false, error }));
  },
  async consumeNotice(id, action, ownerId) {
    const notice = { id, action, ownerId };
    const changed = window.orvanBrowser?.consumeDefaultBrowserRewardNotice?.(notice).catch(() => false);
    return (await changed) ?? false;
  },
};

export function followDefaultBrowser(lifetime: PageLifetime): void {
  const end = window.orvanBrowser?.onDefaultBrowserRewards?.(apply);
  if (!end) return;
  lifetime.add(end);
  const refresh = () => void defaultBrowserRewards.refresh(true);
  lifetime.listen(window, 'online', refresh);
  lifetime.add(onPageEvent('account-changed', refresh));
  void defaultBrowserRewards.refresh();
}
