// What removing a saved app from one place means for the others. No plan leaves an app saved but shown nowhere.
import type { SavedAccount, SavedApp } from './saved-apps.ts';
import {
  isGeneralSpace,
  isSavedAccountResourceOf,
  isSavedAppResourceOf,
  type Space,
  type SpaceResource,
  spaceHiddenResources,
  spaceResourcesForSavedApp,
  spaceShowsSavedApp,
} from './spaces.ts';

export interface LibraryCleanup {
  readonly deleteApp: boolean;
  readonly deleteAccountIds: readonly string[];
}

const idsOf = (records: readonly { readonly id: string }[]) => records.map(({ id }) => id);

/** Whether a user Space holds the app, or the account by itself or with its app. */
export function isHeldElsewhere(spaces: readonly Space[], app: SavedApp, account?: SavedAccount): boolean {
  return spaces.some((space) => !isGeneralSpace(space) && spaceShowsSavedApp(space, app, account));
}

function isHiddenInWork(spaces: readonly Space[], app: SavedApp, account?: SavedAccount): boolean {
  return spaces.some((space) => spaceHiddenResources(space, app, account).length > 0);
}

/**
 * What to do when an app or account leaves a Space. If that holds the whole app, the other accounts need
 * resources of their own.
 */
export function savedAppSpaceRemovalPlan(space: Space, app: SavedApp, account?: SavedAccount | null) {
  const resources = spaceResourcesForSavedApp(space, app, account);
  const holdsWholeApp = resources.some((resource) => isSavedAppResourceOf(resource, app));
  const hasOwnResource = (other: SavedAccount) =>
    spaceResourcesForSavedApp(space, app, other).some((resource) =>
      isSavedAccountResourceOf(resource, other),
    );
  return {
    removeResourceIds: idsOf(resources),
    keepAccounts:
      account && holdsWholeApp
        ? app.accounts.filter((other) => other.id !== account.id && !hasOwnResource(other))
        : [],
  };
}

/** What has lost its last place with these resources. `spaces` are those after the removal. */
export function libraryCleanupAfterSpaceRemoval(
  app: SavedApp,
  removed: readonly SpaceResource[],
  spaces: readonly Space[],
): LibraryCleanup {
  const wasRemoved = (account?: SavedAccount) =>
    removed.some(
      (gone) => isSavedAppResourceOf(gone, app) || (account && isSavedAccountResourceOf(gone, account)),
    );
  const isLost = (account?: SavedAccount) =>
    wasRemoved(account) && !isHeldElsewhere(spaces, app, account) && isHiddenInWork(spaces, app, account);
  return {
    deleteApp: app.accounts.length === 0 && isLost(),
    deleteAccountIds: idsOf(app.accounts.filter(isLost)),
  };
}

/**
 * What to do when an app or account is removed from Work. That hides what another Space holds, and deletes
 * the rest.
 */
export function generalRemovalPlan(app: SavedApp, spaces: readonly Space[]) {
  const isHeld = (account?: SavedAccount) => isHeldElsewhere(spaces, app, account);
  const visible = app.accounts.filter((account) => !isHiddenInWork(spaces, app, account));
  const deleteApp = !isHeld() && !app.accounts.some(isHeld) && visible.length === app.accounts.length;
  return {
    deleteApp,
    hideApp: !deleteApp && app.accounts.length === 0,
    deleteAccountIds: deleteApp ? [] : idsOf(visible.filter((account) => !isHeld(account))),
    hideAccountIds: idsOf(visible.filter(isHeld)),
  };
}

/** How Work comes to show the app, or only these accounts of it. */
export function generalVisibilityChange(
  general: Space,
  app: SavedApp,
  accounts: readonly SavedAccount[] = [],
) {
  const entries = new Set(
    [undefined, ...accounts].flatMap((account) => spaceHiddenResources(general, app, account)),
  );
  const wasHiddenWhole = spaceHiddenResources(general, app).length > 0;
  const needsOwnEntry = (other: SavedAccount) =>
    !idsOf(accounts).includes(other.id) &&
    !spaceHiddenResources(general, app, other).some((entry) => isSavedAccountResourceOf(entry, other));
  const others = accounts.length > 0 && wasHiddenWhole ? app.accounts.filter(needsOwnEntry) : [];
  return {
    showEntryIds: idsOf([...entries]),
    hideAccounts: others.map(({ id }) => ({ kind: 'saved_account' as const, refId: id })),
  };
}
