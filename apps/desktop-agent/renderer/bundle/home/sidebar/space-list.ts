import { isGeneralSpace, nativeSpaceId, type Space } from '#shared/home/contract.ts';
import { createSequence } from '#shared/sequence.ts';
import type { SpaceListFeature, SpaceListState } from '../../../contracts/home/sidebar.ts';
import { createObservableStore, useObservableStore } from '../../core/observable-store.ts';
import { currentView, useWorkspaceView } from '../../core/workspace-view.ts';

const store = createObservableStore<SpaceListState>({
  spaces: [],
  arrivingSpaceId: null,
  landingSpaceId: null,
});
const inTurn = createSequence();
const id = encodeURIComponent;

const available = () => store.snapshot().spaces.filter((space) => isGeneralSpace(space) || !space.archivedAt);
const active = () =>
  available().find((space) => nativeSpaceId(space) === (currentView().activeSpaceId ?? null)) ?? null;

/** Loads take turns: whoever has waited for one plans with the store, so none may be dropped for a later one. */
function load() {
  return inTurn(async () => {
    const listing = await window.OrvanApi.json('/api/spaces?includeArchived=1');
    if (!listing.generalSpace) throw new Error('Could not load Spaces.');
    store.patch({ spaces: [listing.generalSpace, ...listing.spaces], arrivingSpaceId: null });
    return listing;
  });
}

export const spaceList: SpaceListFeature = {
  ...store,
  available,
  active,
  load,
  async addResource(spaceId, body) {
    return (await window.OrvanApi.json(`/api/spaces/${id(spaceId)}/resources`, { method: 'POST', body }))
      .resource;
  },
  async removeResources(spaceId, resourceIds) {
    const removals = await Promise.allSettled(
      resourceIds.map((resourceId) =>
        window.OrvanApi.json(`/api/spaces/${id(spaceId)}/resources/${id(resourceId)}`, { method: 'DELETE' }),
      ),
    );
    await load();
    return removals.every(({ status }) => status === 'fulfilled');
  },
  async hideInGeneral(body) {
    return (await window.OrvanApi.json('/api/spaces/__general__/hidden', { method: 'POST', body })).hidden;
  },
  async showInGeneral(entryId) {
    await window.OrvanApi.json(`/api/spaces/__general__/hidden/${id(entryId)}`, { method: 'DELETE' });
  },
};

/** Draws the component anew when the Spaces change, or another becomes active. */
export function useActiveSpace(): Space | null {
  useObservableStore(store);
  useWorkspaceView();
  return active();
}
