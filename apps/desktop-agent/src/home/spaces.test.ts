/*
 * These tests drive Spaces and app folders on three levels: through the routes of a running test
 * runtime, directly on the stores of a test profile, and against a runtime that is crashed and
 * restarted. The direct tests get both stores and the deletion from one helper, so all of them
 * work on the same profile folder. Some tests write a store's file by hand, to see how old or
 * damaged contents are read. Within a test the steps build on each other, so their order matters.
 */
import { watch } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

import type { AppFolderListing } from '#shared/home/contract.ts';
import { dispatchDesktopRequest } from '../runtime/dispatch.ts';
import { openTestRuntime } from '../testing/open-test-runtime.ts';
import { startTestRuntime } from '../testing/start-test-runtime.ts';
import { createAppFolders } from './app-folders.ts';
import { createSpacesRouteHandler } from './library-routes.ts';
import { openTestProfile } from './open-test-profile.ts';
import { createSpaceDeletion } from './space-deletion.ts';
import { createSpaces } from './spaces.ts';

/**
 * The key of the General Space, whose default name is Work. The other id is that of the default
 * Space Personal, so both can be used in a fresh profile without being created.
 */
const WORK = '__general__';
const PERSONAL = 'space-personal';

/**
 * Both stores get the same root folder, and the deletion gets these very stores, so a change made
 * through one is seen by the others.
 */
async function open() {
  const profile = await openTestProfile();
  const spaces = createSpaces(profile.rootDir);
  const folders = createAppFolders(profile.rootDir);
  const addFolder = async (spaceId: string, name: string) =>
    (await folders.createAppFolder({ spaceId, name })).id;
  return { ...profile, spaces, folders, addFolder, deletion: createSpaceDeletion(spaces, folders) };
}

/**
 * Gives one Space id for each folder, in listing order. Two folders in one Space would give its id
 * twice.
 */
const places = ({ folders }: Pick<AppFolderListing, 'folders'>) => folders.map(({ spaceId }) => spaceId);

test('Spaces are made, filled, archived and restored through their routes', async () => {
  const { call, get, post, remove } = await openTestRuntime();
  expect((await get('/api/spaces')).body).toMatchObject({
    activeSpaceId: null,
    generalSpace: { name: 'Work' },
    spaces: [{ id: PERSONAL, color: 'green' }],
  });
  // The name loses its outer and doubled spaces, the color becomes lower case, and the icon falls
  // back to "folder" because a token can hold no space.
  const made = await post('/api/spaces', { name: '  My   clients ', color: '#A1B2C3', icon: 'no good' });
  expect(made).toMatchObject({
    status: 201,
    body: { space: { name: 'My clients', color: '#a1b2c3', icon: 'folder' } },
  });
  const { id } = made.body.space as { id: string };
  // No Space was active before, so the new one became active by being created.
  expect((await get('/api/spaces')).body.activeSpaceId).toBe(id);

  const entry = { kind: 'saved_app', refId: 'app-1' };
  const { resource } = (await post(`/api/spaces/${id}/resources`, entry)).body as {
    resource: { id: string };
  };
  // The kind and the reference decide what is a duplicate. The fresh random id of the second
  // attempt doesn't make it another resource.
  expect((await post(`/api/spaces/${id}/resources`, entry)).body.error).toBe(
    'That resource is already in this Space.',
  );
  expect((await remove(`/api/spaces/${id}/resources/${resource.id}`)).body.removed).toEqual(resource);
  // Hiding twice is no error, unlike adding a resource twice: the second call gives the first
  // entry with its id.
  const { hidden } = (await post(`/api/spaces/${WORK}/hidden`, entry)).body as { hidden: { id: string } };
  expect((await post(`/api/spaces/${WORK}/hidden`, entry)).body.hidden).toEqual(hidden);
  expect((await remove(`/api/spaces/${WORK}/hidden/${hidden.id}`)).body.removed).toEqual(hidden);
  // The General Space has no icon, so one that is sent along is ignored and not stored.
  expect(
    (await call('PATCH', `/api/spaces/${WORK}`, { name: 'Office', icon: 'x' })).body.space,
  ).not.toHaveProperty('icon');

  // Archiving the active Space also clears the active id. The Space leaves the plain listing but
  // still counts when archived ones are asked for, which makes two with Personal.
  await post(`/api/spaces/${id}/archive`);
  expect((await get('/api/spaces')).body).toMatchObject({ activeSpaceId: null, spaces: [{ id: PERSONAL }] });
  expect((await get('/api/spaces?includeArchived=1')).body.spaces).toHaveLength(2);
  expect(await post('/api/spaces/active', { spaceId: id })).toMatchObject({ status: 400 });
  await post(`/api/spaces/${id}/restore`);
  expect((await post('/api/spaces/active', { spaceId: id })).body.activeSpaceId).toBe(id);
  // A single Space can be changed and deleted at this address but not fetched.
  expect(await get(`/api/spaces/${id}`)).toMatchObject({
    status: 404,
    body: { error: 'Space route was not found.' },
  });
});

test('a first-version file is upgraded, and one bad record costs no other Space', async () => {
  const { spaces, write, read } = await open();
  // The old default name becomes Work. "PERSONAL" matches the default Space whatever its case, so
  // no second one is added and the list keeps one entry.
  await write('spaces', {
    version: 1,
    generalSpace: { name: 'General' },
    spaces: [{ id: 'a', name: 'PERSONAL' }],
  });
  expect(await spaces.listSpaces()).toMatchObject({ generalSpace: { name: 'Work' }, spaces: [{ id: 'a' }] });
  // Listing has written the upgrade back, not only shown it.
  expect(await read('spaces')).toMatchObject({ version: 2, defaultsInitialized: true });

  // In a file of the second version a dangling active id is dropped and a blank name is replaced.
  // Personal isn't added here, since its absence may be the user's choice.
  await write('spaces', {
    version: 2,
    activeSpaceId: 'gone',
    spaces: [
      { id: 'a', name: ' ' },
      { id: 'b', name: 'B' },
    ],
  });
  expect(await spaces.listSpaces()).toMatchObject({
    activeSpaceId: null,
    spaces: [{ name: 'Space' }, { name: 'B' }],
  });
});

test('folders have names of their own, and rows keep their order', async () => {
  const { folders, addFolder } = await open();
  // This id and the app id "constructor" below are names that plain JavaScript objects already
  // inherit. They must end up as ordinary keys of their own, which is why the results are compared
  // through Object.entries.
  const spaceId = '__proto__';
  const folder = { kind: 'folder', id: await addFolder(spaceId, 'work tools') };
  // The same name is free in another Space. Within one Space, case and doubled spaces don't make a
  // name different.
  const foreign = { kind: 'folder', id: await addFolder(WORK, 'Work Tools') };
  await expect(addFolder(spaceId, 'Work  Tools')).rejects.toThrow(
    'A folder named Work Tools already exists.',
  );
  // A folder doesn't clash with itself when only the case of its name changes.
  await folders.updateAppFolder(folder.id, { name: 'Work tools' });

  const [a, b] = [
    { kind: 'app', id: 'constructor' },
    { kind: 'app', id: 'b' },
  ];
  for (const { id } of [a, b]) await folders.assignAppToFolder({ spaceId, appId: id, folderId: folder.id });
  await folders.reorderAppFolderRows({ spaceId, order: [folder, a, b] });
  // App b leaves the folder and goes first. The order sent leaves the folder out, yet its row is
  // kept behind the named ones: b, a, folder.
  const listing = await folders.reorderAppFolderRows({ spaceId, order: [b, a], ungroupAppId: 'b' });
  expect(Object.entries(listing.orders)).toEqual([[spaceId, [b, a, folder]]]);
  expect(Object.entries(listing.assignments)).toEqual([[spaceId, { constructor: folder.id }]]);
  await expect(folders.reorderAppFolderRows({ spaceId, order: [foreign] })).rejects.toThrow('in this Space');
  await expect(folders.reorderAppFolderRows({ spaceId, order: [a, a] })).rejects.toThrow('duplicated');

  // With the folder go its row and its assignments, and no empty entry for the Space stays behind.
  await folders.deleteAppFolder(folder.id);
  const { assignments, orders } = await folders.listAppFolders();
  expect([Object.values(assignments), Object.values(orders)]).toEqual([[], [[b, a]]]);
});

test('the folders of a deleted Space merge into the destination, whose own filing wins', async () => {
  const { folders, addFolder, deletion } = await open();
  const [projects, fun, own] = [
    await addFolder(PERSONAL, 'Projects'),
    await addFolder(PERSONAL, 'Fun'),
    await addFolder(WORK, 'projects'),
  ];
  await folders.assignAppToFolder({ spaceId: PERSONAL, appId: 'space-web:1', folderId: projects });
  await folders.assignAppToFolder({ spaceId: PERSONAL, appId: 'y', folderId: fun });
  await folders.assignAppToFolder({ spaceId: WORK, appId: 'y', folderId: own });
  await folders.reorderAppFolderRows({
    spaceId: PERSONAL,
    order: [fun, projects].map((id) => ({ kind: 'folder', id })),
  });

  // A refused deletion must leave the folders as they were, whether the destination is unknown or
  // the Space is the General one.
  const before = await folders.listAppFolders();
  await expect(deletion.deleteSpace(PERSONAL, { folderDestinationId: 'none' })).rejects.toThrow(
    'destination',
  );
  await expect(deletion.deleteSpace(WORK, { folderDestinationId: PERSONAL })).rejects.toThrow(
    'Space was not found.',
  );
  expect(await deletion.listLivingFolders()).toEqual(before);

  // The app ids map renames "space-web:1" to "x" on the way.
  await deletion.deleteSpace(PERSONAL, { folderDestinationId: WORK, appIds: { 'space-web:1': 'x' } });
  const after = await folders.listAppFolders();
  // "Projects" merges into the existing "projects", so x lands there, while "Fun" moves over as a
  // folder. App y was filed in both Spaces and stays where the destination had it. The row order
  // of the deleted Space survives, with the merged folder in the place of "Projects".
  expect(after.folders.map(({ name }) => name)).toEqual(['Fun', 'projects']);
  expect(after.assignments).toEqual({ [WORK]: { x: own, y: own } });
  expect(after.orders).toEqual({ [WORK]: [fun, own].map((id) => ({ kind: 'folder', id })) });
});

test('a deletion whose body would be overlooked is refused', async () => {
  const { spaces, deletion } = await open();
  const handle = createSpacesRouteHandler(spaces, deletion);
  // If this body were passed over, the Space would be deleted without the destination that was
  // asked for its folders.
  const body = JSON.stringify({ folderDestinationId: WORK });
  const headers = { 'content-type': 'text/plain', 'content-length': String(body.length) };
  const request = { method: 'DELETE', url: `/api/spaces/${PERSONAL}`, headers, body };
  const reply = await dispatchDesktopRequest(async (...call) => void (await handle(...call)), request);
  expect(reply.status).toBe(415);
  expect((await spaces.listSpaces()).spaces).toHaveLength(1);
});

test('folders of unknown Spaces are cleared away, but not after the Spaces were lost', async () => {
  const { spaces, addFolder, deletion, write } = await open();
  const { id } = await spaces.createSpace({ name: 'Clients' });
  for (const spaceId of [id, 'unknown']) await addFolder(spaceId, 'Folder');
  expect(places(await deletion.listLivingFolders())).toEqual([id]);

  // Spaces that can't be read must not make the folder of "Clients" look like an orphan.
  await write('spaces', '{ damaged');
  expect(places(await deletion.listLivingFolders())).toEqual([id]);
  // Creating a Space changes the store again after the damage. Even then the folder must stay.
  await spaces.createSpace({ name: 'New start' });
  expect(places(await deletion.listLivingFolders())).toEqual([id]);
});

// The two files mark the two stages of a deletion: first the plan for the folders is noted, then
// the Space is removed.
test.each(['app-folders', 'spaces'])(
  'a runtime killed when it has written %s deletes a Space whole or not at all',
  async (store) => {
    const runtime = await startTestRuntime();
    await runtime.call('POST', '/api/app-folders', { spaceId: PERSONAL, name: 'Travel' });
    // Resolving with the promise of the crash makes the wait below last until the crash is
    // complete.
    const killed = Promise.withResolvers<void>();
    const watcher = watch(join(runtime.profileFolder, 'data'), (_event, name) => {
      if (name === `${store}.local.json`) killed.resolve(runtime.crash());
    });
    // The reply isn't awaited, because the runtime may die before it sends one.
    void runtime.call('DELETE', `/api/spaces/${PERSONAL}`, { folderDestinationId: WORK });
    await killed.promise.finally(() => watcher.close());

    const next = await runtime.restart();
    const { spaces } = (await next.call('GET', '/api/spaces')).body as { spaces: unknown[] };
    const listing = (await next.call('GET', '/api/app-folders')).body as unknown as AppFolderListing;
    // Either Personal is still there and has its folder, or it is gone and the folder lies in the
    // General Space. A folder lost or left with a deleted Space would fail here.
    expect(places(listing)).toEqual([spaces.length > 0 ? PERSONAL : WORK]);
  },
);
