// Deleting a Space. It is emptied first, so whatever fails before the runtime's one write leaves it standing.
import {
  GENERAL_SPACE_KEY,
  isGeneralSpace,
  isSavedAccountResourceOf,
  isSavedAppResourceOf,
  libraryCleanupAfterSpaceRemoval,
  nativeSpaceId,
  type SavedApp,
  type Space,
  type SpaceResource,
  savedAppAccountForUrl,
  savedAppRowId,
  spaceHiddenResources,
  spaceWebRowId,
  type UserSpace,
} from '#shared/home/contract.ts';
import { pluralize } from '#shared/text/pluralize.ts';
import type { DangerAction, DangerOption } from '../../../contracts/core/orvan-dialog.ts';
import type { SpaceDeletionChoice, SpaceTabs } from '../../../contracts/home/spaces.ts';
import { loadFolders } from '../apps/folders.ts';
import {
  createSavedApp,
  deleteSavedAppAccount,
  library,
  loadSavedApps,
  removeSavedAppFromRail,
  savedPlaceOf,
} from '../apps/library.ts';
import { hideSavedAppInWork, showSavedAppInWork } from '../apps/removal.ts';
import { tellOtherWindows } from '../other-windows.ts';
import { spaceList } from '../sidebar/space-list.ts';
import { resourceFor } from './placing.ts';

const FINAL = "This can't be undone.";
const TABS_MOVED = 'Some tabs moved; check them before trying again.';

const work = () => spaceList.available().find(isGeneralSpace);
const workName = () => work()?.name ?? 'Work';
const isWeb = ({ kind }: SpaceResource) => kind === 'web';
const succeeds = (attempt: Promise<unknown>) =>
  attempt.then(
    () => true,
    () => false,
  );
/** A count in words, as in "2 apps deleted", or nothing for none. */
const some = (count: number, noun: string, fate = '') =>
  count > 0 ? `${pluralize(count, noun)}${fate}` : '';
const both = (...parts: string[]) => parts.filter(Boolean).join(' and ');

export function spaceDeleteConfirmation(space: UserSpace, tabCount: number): DangerAction {
  const { name, resources } = space;
  const tabs = some(tabCount, 'open tab');
  const action = { label: 'Delete Space', confirmTitle: `Delete ${name}?`, confirmLabel: 'Delete Space' };
  if (resources.length === 0) {
    const summary = tabs
      ? `${tabs} ${tabCount === 1 ? 'moves' : 'move'} to ${workName()}.`
      : `${name} has no apps or open tabs.`;
    return { ...action, confirmDetail: `${summary} Folders in ${name} are removed. ${FINAL}` };
  }

  const choices = spaceList
    .available()
    .filter(({ id }) => id !== space.id)
    .map((other) => ({ value: other.id, label: other.name }));
  const move: DangerOption = {
    value: 'move',
    label: 'Move apps and folders to another Space',
    note: tabs && 'Open tabs move there too.',
    select: { label: 'Move to', defaultValue: GENERAL_SPACE_KEY, choices },
  };
  const onlyHere = spaceDeletionRemovals(space).length + resources.filter(isWeb).length;
  const removes = `Removes ${pluralize(onlyHere, 'app')} that only ${onlyHere === 1 ? 'lives' : 'live'} here.`;
  const remove: DangerOption = {
    value: 'delete',
    label: 'Delete apps and folders',
    note: `${removes} Their folders are removed.${tabs && ` Open tabs move to ${workName()}.`}`,
  };
  return {
    ...action,
    confirmDetail: `${name} has ${both(pluralize(resources.length, 'app'), tabs)}. ${FINAL}`,
    confirmOptions: {
      label: 'What should happen to the apps and folders?',
      defaultValue: 'move',
      options: onlyHere > 0 ? [move, remove] : [move],
    },
  };
}

/** The apps and accounts that would be in no Space without this one. */
function spaceDeletionRemovals(space: UserSpace) {
  const others = spaceList.snapshot().spaces.filter(({ id }) => id !== space.id);
  return library.snapshot().apps.flatMap((app) => {
    const { deleteApp, deleteAccountIds } = libraryCleanupAfterSpaceRemoval(app, space.resources, others);
    const accounts = deleteApp ? [null] : app.accounts.filter(({ id }) => deleteAccountIds.includes(id));
    return accounts.map((account) => ({ app, account }));
  });
}

export async function deleteSpaceWithContents(
  { id, name, resources }: UserSpace,
  { mode, destinationId }: SpaceDeletionChoice,
  tabs: SpaceTabs,
): Promise<string> {
  // The dialog may have been open for long, and an app that is overlooked ends up in no Space.
  const [hasSpaces, hasApps] = await Promise.all([succeeds(spaceList.load()), loadSavedApps()]);
  const space = findUserSpace(id);
  const destination =
    mode === 'move' ? spaceList.available().find((one) => one.id === destinationId) : work();
  // The person was told that it has no apps.
  const isChanged = mode === 'delete' && resources.length === 0 && space?.resources.length !== 0;
  if (!hasSpaces || !hasApps || !space || !destination || destination === space || isChanged)
    return `Could not delete ${name}. Try again.`;

  const movedTabs: string[] = [];
  async function giveUp(whole: string, halfway: string): Promise<string> {
    let isRestored = true;
    for (const tabId of movedTabs.toReversed()) isRestored = (await tabs.move(tabId, id)) && isRestored;
    await succeeds(spaceList.load());
    tellOtherWindows();
    return isRestored ? `${whole} Try again.` : `${halfway} ${TABS_MOVED}`;
  }

  let appIds = {};
  try {
    if (mode === 'move') appIds = await moveApps(space, destination);
    for (const tabId of tabs.idsIn(id)) {
      if (!(await tabs.move(tabId, nativeSpaceId(destination)))) throw new Error('A tab did not move.');
      movedTabs.push(tabId);
    }
  } catch {
    const whole = `Could not move everything out of ${name}, so ${name} was not deleted.`;
    return giveUp(whole, `Could not finish deleting ${name}.`);
  }

  const body = mode === 'move' ? { folderDestinationId: destination.id, appIds } : {};
  const path = `/api/spaces/${encodeURIComponent(id)}` as const;
  const answer = await window.OrvanApi.json(path, { method: 'DELETE', body }).catch(() => null);
  if (!answer) return giveUp(`Could not delete ${name}.`, `Could not delete ${name}.`);

  // As it was at its very end: another window may have saved an app into it meanwhile.
  const deleted = 'resources' in answer.removed ? answer.removed : space;
  const departure = { spaceId: id, destinationId: nativeSpaceId(destination) };
  await tabs.leave(departure);
  await Promise.all([succeeds(spaceList.load()), loadSavedApps()]);
  const tabsMoved = some(movedTabs.length, 'open tab');
  const outcome =
    mode === 'move'
      ? await finishMove(space, deleted, destination, tabsMoved)
      : await deleteApps(deleted, tabsMoved && `${tabsMoved} moved to ${destination.name}`);
  await Promise.all([succeeds(spaceList.load()), loadFolders()]);
  tellOtherWindows(departure);
  return `${name} deleted${outcome}`;
}

const NOT_RESTORED = ', but some saved apps could not be restored to Work. Check Apps before trying again.';

function findUserSpace(spaceId: string): UserSpace | undefined {
  const space = spaceList.available().find(({ id }) => id === spaceId);
  return space && !isGeneralSpace(space) ? space : undefined;
}

async function finishMove(seen: UserSpace, deleted: UserSpace, destination: Space, tabsMoved: string) {
  const late = deleted.resources.filter(({ id }) => !seen.resources.some((known) => known.id === id));
  if (!(await succeeds(moveApps({ ...deleted, resources: late }, destination)))) return NOT_RESTORED;
  const moved = both(some(deleted.resources.length, 'app'), tabsMoved);
  return moved ? `. ${moved} moved to ${destination.name}.` : '.';
}

/** Gives the new row of each bare address, which becomes a saved app on its way. Fails at the first refusal. */
async function moveApps({ resources }: UserSpace, destination: Space): Promise<Record<string, string>> {
  const held = resources.filter((resource) => !isWeb(resource));
  if (isGeneralSpace(destination)) for (const app of library.snapshot().apps) await showHeldInWork(app, held);
  else for (const resource of held) await addOnce(destination.id, resource);

  const rows: Record<string, string> = {};
  for (const { id, refId: url, label: title } of resources.filter(isWeb)) {
    const before = savedPlaceOf({ url, incognito: false });
    const app = await createSavedApp({ url, title });
    const account = savedAppAccountForUrl(app, url);
    rows[spaceWebRowId(id)] = savedAppRowId(app, account);
    if (isGeneralSpace(destination)) await showSavedAppInWork(app, account ? [account] : []);
    else {
      await addOnce(destination.id, resourceFor(app, account));
      if (!(account ? before.account : before.app)) await hideSavedAppInWork(app, account);
    }
    await spaceList.load();
  }
  return rows;
}

async function showHeldInWork(app: SavedApp, held: readonly SpaceResource[]): Promise<void> {
  const isWhole = held.some((resource) => isSavedAppResourceOf(resource, app));
  const accounts = app.accounts.filter(
    (account) => isWhole || held.some((resource) => isSavedAccountResourceOf(resource, account)),
  );
  if (!isWhole && accounts.length === 0) return;
  await showSavedAppInWork(app, accounts);
  await spaceList.load();
}

async function addOnce(spaceId: string, { kind, refId, label }: Omit<SpaceResource, 'id'>): Promise<void> {
  if (findUserSpace(spaceId)?.resources.some((held) => held.kind === kind && held.refId === refId)) return;
  await spaceList.addResource(spaceId, { kind, refId, label });
}

/** Deletes what only lived in the Space. What can't be deleted shows in Work again. */
async function deleteApps(space: UserSpace, tabsMoved: string): Promise<string> {
  const removals = spaceDeletionRemovals(space);
  let remaining = 0;
  let isRestored = true;
  for (const { app, account } of removals) {
    const removal = account ? deleteSavedAppAccount(app.id, account.id) : removeSavedAppFromRail(app.id);
    const isRemoved = await succeeds(removal);
    const left = library.snapshot().apps.find(({ id }) => id === app.id);
    const general = work();
    if (!isRemoved) {
      remaining += 1;
      isRestored = (await succeeds(showSavedAppInWork(left ?? app, account ? [account] : []))) && isRestored;
    } else if (general) {
      // An entry for the whole app still hides its other accounts.
      const stale = spaceHiddenResources(general, app, account).filter(
        ({ kind }) => !left || kind === 'saved_account',
      );
      for (const { id } of stale) await succeeds(spaceList.showInGeneral(id));
    }
    await succeeds(spaceList.load());
  }
  if (!isRestored) return NOT_RESTORED;
  if (remaining > 0) {
    const what = remaining === 1 ? 'app or account remains' : 'apps or accounts remain';
    return `. ${remaining} ${what} saved in Work because removal failed.`;
  }
  const done = both(
    some(removals.length + space.resources.filter(isWeb).length, 'app', ' deleted'),
    tabsMoved,
  );
  return done ? `. ${done}.` : '.';
}
