// Putting an app into a Space: by saving a page, by dropping its row there, or when another Space is deleted.
import {
  isGeneralSpace,
  type SavedAccount,
  type SavedApp,
  type Space,
  type SpaceResource,
  spaceShowsSavedApp,
} from '#shared/home/contract.ts';
import { library } from '../apps/library.ts';
import { type SavedAppRailItem, savedAccountDisplayIdentity } from '../apps/rail-items.ts';
import { separateAccount, showSavedAppInWork } from '../apps/removal.ts';
import { announce, tellFailure } from '../notices.ts';
import { tellOtherWindows } from '../other-windows.ts';
import { spaceList } from '../sidebar/space-list.ts';

/** The resource by which a Space holds an app, or only one account of it. */
export function resourceFor(app: SavedApp, account?: SavedAccount | null): Omit<SpaceResource, 'id'> {
  if (!account) return { kind: 'saved_app', refId: app.id, label: app.title || app.domain || 'App' };
  const { label } = savedAccountDisplayIdentity(app, account, library.snapshot().pages);
  return { kind: 'saved_account', refId: account.id, label };
}

/** What dropping a row of the active Space on `target` would do. Empty when it can't go there. */
export function appDropLabel(item: SavedAppRailItem, target: Space): string {
  const source = spaceList.active();
  // Work lists only saved apps, no bare addresses.
  if (!source || source.id === target.id || (!item.app && isGeneralSpace(target))) return '';
  return isGeneralSpace(source) ? 'Add app' : 'Move app';
}

/** Adds a row of Work to the target, or moves one of another Space there. False when the user was told why not. */
export async function dropAppOnSpace(item: SavedAppRailItem, target: Space): Promise<boolean> {
  const source = spaceList.active();
  if (!source) return false;
  const added: SpaceResource[] = [];
  try {
    await addRow(item, target, added);
    if (!(await takeRowOut(item, source)))
      throw new Error(`Could not move ${item.title} from ${source.name}.`);
    announce(`${item.title} ${isGeneralSpace(source) ? 'added' : 'moved'} to ${target.name}.`);
    return true;
  } catch (failure) {
    tellFailure(failure, 'Could not move the app to this Space.');
    const addedIds = added.map(({ id }) => id);
    await spaceList.removeResources(target.id, addedIds).catch(() => false);
    return false;
  } finally {
    await spaceList.load().catch(() => null);
    tellOtherWindows();
  }
}

async function addRow(item: SavedAppRailItem, target: Space, added: SpaceResource[]): Promise<void> {
  const { app } = item;
  if (!app) {
    added.push(await spaceList.addResource(target.id, { kind: 'web', refId: item.url, label: item.title }));
    return;
  }
  const accounts = app.accounts.filter(({ id }) => item.accounts.some((shown) => shown.id === id));
  // Work may hide it, and then it would be nowhere.
  if (isGeneralSpace(target)) return showSavedAppInWork(app, accounts);
  const isWholeApp = !item.savedAppId && accounts.length === app.accounts.length;
  const missing = (isWholeApp ? [null] : accounts).filter((one) => !spaceShowsSavedApp(target, app, one));
  if (missing.length === 0) throw new Error(`${item.title} is already in this Space.`);
  for (const account of missing)
    added.push(await spaceList.addResource(target.id, resourceFor(app, account)));
}

async function takeRowOut({ app, savedAppId, currentAccount, resourceIds }: SavedAppRailItem, source: Space) {
  if (isGeneralSpace(source)) return true;
  const account = savedAppId && app?.accounts.find(({ id }) => id === currentAccount?.id);
  const leaving = app && account ? await separateAccount(source, app, account) : resourceIds;
  return spaceList.removeResources(source.id, leaving);
}
