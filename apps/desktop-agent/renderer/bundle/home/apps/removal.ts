// Removing apps and accounts from one place, by the plans of `shared/home/saved-app-removal.ts`.
import {
  generalRemovalPlan,
  generalVisibilityChange,
  isGeneralSpace,
  isHeldElsewhere,
  type LibraryCleanup,
  libraryCleanupAfterSpaceRemoval,
  type SavedAccount,
  type SavedApp,
  type Space,
  savedAppProfileNoun,
  savedAppSpaceRemovalPlan,
  type UserSpace,
} from '#shared/home/contract.ts';
import { askPerson } from '../../settings/contract.ts';
import { tellFailure } from '../notices.ts';
import { tellOtherWindows } from '../other-windows.ts';
import { spaceList } from '../sidebar/space-list.ts';
import { deleteSavedAppAccount, library, loadSavedApps, removeSavedAppFromRail } from './library.ts';
import type { SavedAppRailItem } from './rail-items.ts';

const allSpaces = () => spaceList.snapshot().spaces;

function failWith(message: string): () => never {
  return () => {
    throw new Error(message);
  };
}

/** Lets Work show an app again: all of it, or only these accounts. */
export async function showSavedAppInWork(app: SavedApp, accounts: readonly SavedAccount[]): Promise<void> {
  const refuse = failWith('Could not show this page in Work. Try again.');
  const general = allSpaces().find(isGeneralSpace) ?? refuse();
  const { hideAccounts, showEntryIds } = generalVisibilityChange(general, app, accounts);
  for (const entry of hideAccounts) await spaceList.hideInGeneral(entry).catch(refuse);
  for (const entryId of showEntryIds) await spaceList.showInGeneral(entryId).catch(refuse);
}

export async function hideSavedAppInWork(
  app: SavedApp,
  account?: Pick<SavedAccount, 'id'> | null,
): Promise<void> {
  await spaceList.hideInGeneral(
    account ? { kind: 'saved_account', refId: account.id } : { kind: 'saved_app', refId: app.id },
  );
}

/** Asks, and then removes a row from the Space that shows it. */
export async function removeSavedAppRow(item: SavedAppRailItem, { id, name }: Space): Promise<void> {
  if (item.savedAppId && item.currentAccount) {
    return removeSavedAppAccountFromRail(item, item.currentAccount.id, item.title, id);
  }
  const isConfirmed = await askPerson({
    title: `Remove ${item.title} from ${name}?`,
    detail: 'This removes the saved app from this Space. Your sign-in and website data are not changed.',
    confirmLabel: 'Remove app',
    tone: 'danger',
  });
  if (!isConfirmed) return;
  try {
    const { space, app } = await lookAgain(id, item);
    if (!isGeneralSpace(space)) await removeResources(space, item.resourceIds, app);
    else if (app) await removeFromWork(app);
  } catch (failure) {
    tellFailure(failure, 'Could not remove the app.');
  }
  tellOtherWindows();
}

export async function removeSavedAppAccountFromRail(
  item: SavedAppRailItem,
  accountId: string,
  label: string,
  spaceId: string,
): Promise<void> {
  if (!item.app) return;
  const noun = savedAppProfileNoun(item.app, 1);
  const isConfirmed = await askPerson({
    title: `Remove ${label || `this ${noun}`}?`,
    detail: `This removes only this saved ${item.app.title} ${noun}. Its data and sign-in are not changed.`,
    confirmLabel: `Remove ${noun}`,
    tone: 'danger',
  });
  if (!isConfirmed) return;
  try {
    const { space, app } = await lookAgain(spaceId, item);
    const account = app?.accounts.find(({ id }) => id === accountId);
    if (!app || !account) return;
    if (!isGeneralSpace(space)) await removeResources(space, await separateAccount(space, app, account), app);
    else if (isHeldElsewhere(allSpaces(), app, account))
      await hideSavedAppInWork(app, account).then(spaceList.load);
    else await deleteSavedAppAccount(app.id, accountId);
  } catch (failure) {
    tellFailure(failure, 'Could not remove the account from Apps.');
  }
  tellOtherWindows();
}

/**
 * Looks again before an app is deleted: another window may have put it into a Space meanwhile, and a plan that
 * overlooks this deletes it.
 */
async function lookAgain(spaceId: string, item: SavedAppRailItem) {
  const [, hasApps] = await Promise.all([spaceList.load(), loadSavedApps()]);
  if (!hasApps) throw new Error('Could not update Apps.');
  const space = allSpaces().find(({ id }) => id === spaceId) ?? failWith('Space was not found.')();
  return { space, app: library.snapshot().apps.find(({ id }) => id === item.app?.id) };
}

async function removeFromWork(app: SavedApp): Promise<void> {
  const plan = generalRemovalPlan(app, allSpaces());
  try {
    if (plan.hideApp) await hideSavedAppInWork(app);
    for (const id of plan.hideAccountIds) await hideSavedAppInWork(app, { id });
    await cleanLibrary(app, plan);
  } finally {
    await spaceList.load();
  }
}

async function cleanLibrary(app: SavedApp, { deleteApp, deleteAccountIds }: LibraryCleanup): Promise<void> {
  for (const id of deleteAccountIds) await deleteSavedAppAccount(app.id, id);
  if (deleteApp) await removeSavedAppFromRail(app.id);
}

/** Gives the resources with which only this account leaves the Space, after the others have got their own. */
export async function separateAccount(
  space: UserSpace,
  app: SavedApp,
  account: SavedAccount,
): Promise<string[]> {
  const { keepAccounts, removeResourceIds } = savedAppSpaceRemovalPlan(space, app, account);
  for (const { id, label } of keepAccounts) {
    await spaceList
      .addResource(space.id, { kind: 'saved_account', refId: id, label })
      .catch(failWith('Could not keep the other accounts in this Space, so nothing was removed.'));
  }
  return removeResourceIds;
}

async function removeResources(
  space: UserSpace,
  resourceIds: readonly string[],
  app?: SavedApp,
): Promise<void> {
  const isWhole = await spaceList.removeResources(space.id, resourceIds);
  const left = allSpaces().flatMap((other) =>
    isGeneralSpace(other) ? [] : other.resources.map(({ id }) => id),
  );
  const removed = space.resources.filter(({ id }) => !left.includes(id));
  const plan = app && libraryCleanupAfterSpaceRemoval(app, removed, allSpaces());

  async function giveUp(message: string): Promise<never> {
    if (app && plan) await restoreInWork(app.id, plan);
    throw new Error(message);
  }

  if (!isWhole) await giveUp('Could not remove every Space assignment. The app remains saved; try again.');
  if (!app || !plan) return;
  await cleanLibrary(app, plan).catch(() =>
    giveUp(
      'The app left this Space, but could not be fully removed. It is available in Work; try again there.',
    ),
  );
}

/** Shows in Work what was to be deleted and is still saved: it must show somewhere. */
async function restoreInWork(appId: string, { deleteApp, deleteAccountIds }: LibraryCleanup): Promise<void> {
  const app = library.snapshot().apps.find(({ id }) => id === appId);
  if (!app) return;
  for (const account of deleteApp ? [null] : app.accounts.filter(({ id }) => deleteAccountIds.includes(id))) {
    await showSavedAppInWork(app, account ? [account] : []);
    await spaceList.load();
  }
}
