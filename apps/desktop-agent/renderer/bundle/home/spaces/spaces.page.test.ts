import { afterEach, expect, test, vi } from 'vitest';

import type { HiddenEntry, SavedApp, SpaceResource, UserSpace } from '#shared/home/contract.ts';
import { registerFeature } from '../../core/registry.ts';
import { library, loadSavedApps } from '../apps/library.ts';
import { readInvitation } from '../invite-friends.tsx';
import { spaceList } from '../sidebar/space-list.ts';
import { deleteSpaceWithContents, spaceDeleteConfirmation } from './deletion.ts';
import { createSavedAppSaveFlow } from './saving.ts';

const toast = { show: vi.fn() };
registerFeature('announcements', { announce() {} } as never);
registerFeature('toast', toast as never);
afterEach(() => void vi.unstubAllGlobals());

const appOf = (id: string) =>
  ({ id, title: id, url: `https://${id}/`, serviceKey: `domain:${id}`, accounts: [] }) as unknown as SavedApp;
const entry = (refId: string, kind = 'saved_app') =>
  ({ id: refId, kind, refId, label: '' }) as SpaceResource & HiddenEntry;

/** A runtime whose Space "Trip" holds `only`, which Work hides, and `both`. It refuses the calls that match. */
async function openRuntime(refused: { calls: RegExp }, ...more: SpaceResource[]) {
  const trip = { id: 'trip', name: 'Trip', resources: [entry('only'), entry('both'), ...more] };
  const home = { id: 'home', name: 'Home', resources: [entry('both')] };
  const kept = { apps: [appOf('only'), appOf('both')], hidden: [entry('only')], spaces: [trip, home] };
  const without = <Item extends { id: string }>(list: Item[], id?: string) =>
    list.filter((one) => one.id !== id);

  function answer(method: string, path: string, body: SpaceResource & { url: string }) {
    const [, , store, id, , innerId] = path.split('/');
    const space = kept.spaces.find((one) => one.id === id);
    if (store === 'saved-apps' && method === 'PUT') {
      const app = kept.apps.find((one) => one.id === id)!;
      return { app: Object.assign(app, { lastVisitedUrl: body.url }) };
    }
    if (store === 'saved-apps') {
      const app = method === 'POST' ? appOf(new URL(body.url).host) : undefined;
      kept.apps = app ? [...kept.apps, app] : without(kept.apps, id);
      return { app, apps: kept.apps };
    }
    if (method === 'GET')
      return { generalSpace: { id: '__general__', name: 'Work', hidden: kept.hidden }, spaces: kept.spaces };
    if (!space) kept.hidden = innerId ? without(kept.hidden, innerId) : [...kept.hidden, entry(body.refId)];
    else if (method === 'POST') space.resources.push(entry(body.refId));
    else if (innerId) space.resources = without(space.resources, innerId);
    else kept.spaces = without(kept.spaces, id);
    return { removed: space, resource: entry(body?.refId) };
  }

  const { calls } = refused;
  refused.calls = /^$/;
  vi.stubGlobal('OrvanApi', {
    async json(path: string, { method = 'GET', body }: { method?: string; body?: never } = {}) {
      if (refused.calls.test(`${method} ${path}`)) throw new Error('Refused.');
      return structuredClone(answer(method, path, body!));
    },
  });
  await Promise.all([spaceList.load(), loadSavedApps()]);
  refused.calls = calls;

  const placesOf = (id: string) => [
    ...(kept.hidden.some(({ refId }) => refId === id) ? [] : ['Work']),
    ...kept.spaces
      .filter(({ resources }) => resources.some(({ refId }) => refId === id))
      .map(({ name }) => name),
  ];
  const places = () => kept.apps.map(({ id }) => `${id}: ${placesOf(id).join(' ')}`).join(', ');
  return { trip: trip as unknown as UserSpace, places };
}

const UNTOUCHED = 'only: Trip, both: Work Trip Home';

test.each([
  [
    'move',
    'home',
    /^$/,
    'Trip deleted. 2 apps and 2 open tabs moved to Home.',
    'only: Home, both: Work Home',
    'home',
  ],
  [
    'move',
    '__general__',
    /^$/,
    'Trip deleted. 2 apps and 2 open tabs moved to Work.',
    'only: Work, both: Work Home',
    null,
  ],
  [
    'delete',
    'home',
    /^$/,
    'Trip deleted. 1 app deleted and 2 open tabs moved to Work.',
    'both: Work Home',
    null,
  ],
  [
    'delete',
    '',
    /DELETE .*saved-apps/,
    'Trip deleted. 1 app or account remains saved in Work because removal failed.',
    'only: Work, both: Work Home',
    null,
  ],
  ['delete', '', /DELETE .*trip/, 'Could not delete Trip. Try again.', UNTOUCHED, 'trip'],
  ['delete', '', /GET .*saved-apps/, 'Could not delete Trip. Try again.', UNTOUCHED, 'trip'],
  [
    'move',
    'home',
    /resources/,
    'Could not move everything out of Trip, so Trip was not deleted. Try again.',
    UNTOUCHED,
    'trip',
  ],
] as const)('deleting: %s to "%s", refusing %s', async (mode, destinationId, calls, said, left, tabsIn) => {
  const { trip, places } = await openRuntime({ calls });
  const spaceOf = new Map<string, string | null>([
    ['a', 'trip'],
    ['b', 'trip'],
  ]);
  const tabs = {
    idsIn: () => [...spaceOf.keys()],
    move: async (id: string, spaceId: string | null) => Boolean(spaceOf.set(id, spaceId)),
    leave: async () => undefined,
  };
  expect(await deleteSpaceWithContents(trip, { mode, destinationId }, tabs)).toBe(said);
  expect(places()).toBe(left);
  expect([...spaceOf.values()]).toEqual([tabsIn, tabsIn]);
});

test('a bare address counts as an app that only lives there, and moves as a saved one', async () => {
  const { trip, places } = await openRuntime({ calls: /^$/ }, entry('https://map/', 'web'));
  const { confirmDetail, confirmOptions } = spaceDeleteConfirmation(trip, 1);
  expect(confirmDetail).toBe("Trip has 3 apps and 1 open tab. This can't be undone.");
  expect(confirmOptions?.options?.[1]?.note).toMatch(/^Removes 2 apps that only live here/);
  const tabs = { idsIn: () => [], move: async () => true, leave: async () => undefined };
  await deleteSpaceWithContents(trip, { mode: 'move', destinationId: 'home' }, tabs);
  expect(places()).toContain('map: Home');
});

test('a new site that Work refuses to hide stays in Work, and the next save finishes the job', async () => {
  const refused = { calls: /hidden/ };
  const { places } = await openRuntime(refused);
  const page = { id: 'tab', url: 'https://new.example/', incognito: false, title: 'New', faviconUrl: '' };
  const { saveCurrentPageToApps } = createSavedAppSaveFlow(() => page);
  await expect(saveCurrentPageToApps({ spaceId: 'home' })).rejects.toThrow('Refused.');
  expect(places()).toMatch(/new.example: Work$/);
  refused.calls = /^$/;
  await saveCurrentPageToApps({ spaceId: 'home' });
  expect(places()).toMatch(/new.example: Home$/);
  await saveCurrentPageToApps({ spaceId: '__general__' });
  await saveCurrentPageToApps({ spaceId: 'trip' });
  expect(places()).toMatch(/new.example: Work Trip Home$/);
  expect(toast.show).not.toHaveBeenCalled();
  await saveCurrentPageToApps({ spaceId: 'trip' });
  expect(toast.show.mock.calls).toEqual([['new.example is already in Trip.']]);
});

test('a site that another Space has saved opens the page from which it is saved here', async () => {
  const { places } = await openRuntime({ calls: /^$/ });
  const page = { id: 'tab', url: 'https://new.example/', incognito: false, title: 'New', faviconUrl: '' };
  const { saveCurrentPageToApps } = createSavedAppSaveFlow(() => page);
  await saveCurrentPageToApps({ spaceId: 'home' });
  page.url = 'https://new.example/offers';
  await saveCurrentPageToApps({ spaceId: 'trip' });
  expect(places()).toMatch(/new.example: Trip Home$/);
  expect(library.snapshot().apps.at(-1)).toMatchObject({ lastVisitedUrl: page.url });
});

test.each([
  { code: 'a.b' },
  { code: 'a'.repeat(513) },
  { code: 'ab', url: 'https://evil.example/invite/?ref=ab' },
])('an invitation that is not ours is refused: %#', (referral) =>
  expect(() => readInvitation(referral)).toThrow('Could not create an invitation link.'),
);
