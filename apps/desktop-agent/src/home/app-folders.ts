import { randomUUID } from 'node:crypto';
import type { Found } from '#common/storage/versioned-store.ts';
import {
  type EveryMember,
  hasRepeats,
  isFilledText,
  isOneOf,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
} from '#shared/checks.ts';
import type { AppFolder, AppFolderListing, SidebarRowRef } from '#shared/home/contract.ts';
import { oneLine } from '#shared/text/one-line.ts';
import type { BodyOf } from '../runtime/body-readers.ts';
import { readId } from './spaces.ts';
import { type Draft, firstOfEach, now, openStore, refuse, storedTime, takeOut } from './store.ts';

/** What is to become of the folders of a Space that is being deleted. */
export interface Departure {
  readonly spaceId: string;
  /** Empty when they go with the Space. */
  readonly destinationId: string;
  readonly appIds: JsonRecord;
}

/** The store while it is worked on. Its keys come from outside, so they are kept in maps. */
interface Filing {
  folders: Draft<AppFolder>[];
  assignments: Map<string, Map<string, string>>;
  orders: Map<string, SidebarRowRef[]>;
  departure: Departure | null;
}

type StoredFolders = AppFolderListing & { readonly departure?: Departure };

export type AppFolders = ReturnType<typeof createAppFolders>;

const MOST_ROWS = 5000;

/** Each Space's folders, which rows are filed in them, and the order of its rows. */
export function createAppFolders(rootDir: string) {
  const store = openStore<StoredFolders>(rootDir, 'app-folders.local.json', {
    version: 2,
    holds: 'folders',
    keepsCopy: true,
    createDefault: () => documentOf(readFiling({})),
    migrate: (stored) => documentOf(readFiling(stored)),
  });

  function change<Result>(edit: (filing: Filing) => Result): Promise<Result> {
    return store.change((stored) => {
      const filing = readFiling({ ...stored });
      const result = edit(filing);
      Object.assign(stored, documentOf(filing));
      return result;
    });
  }

  async function listAppFolders(): Promise<AppFolderListing> {
    const { folders, assignments, orders } = await store.read();
    return { folders, assignments, orders };
  }

  return Object.freeze({
    listAppFolders,

    createAppFolder: (input: BodyOf<'POST /api/app-folders'>): Promise<AppFolder> =>
      change((filing) => {
        const spaceId = requireSpace(input.spaceId);
        const name = requireFreeName(foldersOf(filing, spaceId), input.name);
        const folder = { id: `folder-${randomUUID()}`, spaceId, name, collapsed: false, createdAt: now() };
        filing.folders.push(folder);
        return folder;
      }),

    updateAppFolder: (id: string, input: BodyOf<'PATCH /api/app-folders/:id'>): Promise<AppFolder> =>
      change((filing) => {
        const folder = findFolder(filing.folders, id);
        const others = foldersOf(filing, folder.spaceId).filter((other) => other !== folder);
        if (input.name !== undefined) folder.name = requireFreeName(others, input.name);
        if (input.collapsed !== undefined) folder.collapsed = input.collapsed === true;
        return folder;
      }),

    deleteAppFolder: (id: string): Promise<AppFolder> =>
      change(({ folders }) => takeOut(folders, findFolder(folders, id))),

    assignAppToFolder: (input: BodyOf<'PUT /api/app-folders/assignment'>) =>
      change((filing) => {
        const spaceId = requireSpace(input.spaceId);
        const appId = requireApp(input.appId);
        const isUnfiled = input.folderId === undefined || input.folderId === null;
        const folderId = isUnfiled ? null : findFolder(foldersOf(filing, spaceId), textOf(input.folderId)).id;
        if (folderId) assignmentsOf(filing, spaceId).set(appId, folderId);
        else assignmentsOf(filing, spaceId).delete(appId);
        return { spaceId, appId, folderId };
      }),

    /**
     * Puts the rows of a Space into another order. Those that `order` doesn't name follow as they were.
     * `ungroupAppId` leaves its folder.
     */
    async reorderAppFolderRows({
      order,
      ungroupAppId,
      ...input
    }: BodyOf<'PUT /api/app-folders/order'>): Promise<AppFolderListing> {
      const spaceId = requireSpace(input.spaceId);
      if (!Array.isArray(order) || order.length > MOST_ROWS) refuse('A valid sidebar order is required.');
      const rows = order.map((row) => readRow(row) ?? refuse('A valid sidebar item is required.'));
      if (hasRepeats(rows.map(rowKey))) refuse('Sidebar items must not be duplicated.');
      const leaving = ungroupAppId === undefined || ungroupAppId === null ? '' : requireApp(ungroupAppId);
      await change((filing) => {
        if (!rows.every(isRowOf(filing, spaceId))) refuse('Folder was not found in this Space.');
        filing.orders.set(spaceId, firstOfEach([...rows, ...(filing.orders.get(spaceId) ?? [])], rowKey));
        assignmentsOf(filing, spaceId).delete(leaving);
      });
      return listAppFolders();
    },

    async moveFoldersToSpace(fromSpaceId: unknown, toSpaceId: unknown, appIds: unknown) {
      const [from, to] = [requireSpace(fromSpaceId), requireSpace(toSpaceId)];
      return from === to ? { moved: 0, merged: 0 } : change((filing) => move(filing, from, to, appIds));
    },

    deleteFoldersForSpace: (spaceId: string): Promise<void> => change((filing) => forget(filing, spaceId)),

    /** Notes a departure and changes nothing else. */
    planDeparture: (departure: Departure): Promise<unknown> =>
      change((filing) => Object.assign(filing, { departure })),

    plannedDeparture: async (): Promise<Departure | null> => (await store.read()).departure ?? null,

    /** Carries the noted departure out, or calls it off. */
    settleDeparture: (isSpaceGone: boolean): Promise<void> =>
      change((filing) => {
        const { departure } = filing;
        filing.departure = null;
        if (!departure || !isSpaceGone) return;
        if (departure.destinationId)
          move(filing, departure.spaceId, departure.destinationId, departure.appIds);
        else forget(filing, departure.spaceId);
      }),
  });
}

/**
 * Moves the folders of one Space to another. Those of one name merge, and what the destination has filed and
 * ordered keeps its place.
 */
function move(filing: Filing, from: string, to: string, appIds: unknown) {
  const byName = new Map(foldersOf(filing, to).map((folder) => [folder.name.toLowerCase(), folder.id]));
  const mergedInto = new Map<string, string>();
  const leaving = foldersOf(filing, from);
  for (const folder of leaving) {
    const namesake = byName.get(folder.name.toLowerCase());
    if (namesake) mergedInto.set(folder.id, namesake);
    else byName.set(folder.name.toLowerCase(), Object.assign(folder, { spaceId: to }).id);
  }

  const renamed = new Map(Object.entries(membersOf(appIds)));
  const newAppId = (id: string) => readId(renamed.get(id)) || id;
  const newFolderId = (id: string) => mergedInto.get(id) ?? id;
  const filed = assignmentsOf(filing, to);
  for (const [appId, folderId] of assignmentsOf(filing, from)) {
    if (!filed.has(newAppId(appId))) filed.set(newAppId(appId), newFolderId(folderId));
  }
  const rows = filing.orders.get(from)?.map(({ kind, id }) => ({
    kind,
    id: kind === 'app' ? newAppId(id) : newFolderId(id),
  }));
  if (rows) filing.orders.set(to, firstOfEach([...(filing.orders.get(to) ?? []), ...rows], rowKey));
  forget(filing, from);
  return { moved: leaving.length - mergedInto.size, merged: mergedInto.size };
}

function forget(filing: Filing, spaceId: string): void {
  filing.folders = filing.folders.filter((folder) => folder.spaceId !== spaceId);
  filing.assignments.delete(spaceId);
  filing.orders.delete(spaceId);
}

const requireSpace = (id: unknown) => readId(id) || refuse('A Space is required.');
const requireApp = (id: unknown) => readId(id) || refuse('An app is required.');
const readName = (value: unknown) => oneLine(value, 60).trim();
const rowKey = ({ kind, id }: SidebarRowRef) => `${kind} ${id}`;
const foldersOf = ({ folders }: Filing, spaceId: string) =>
  folders.filter((folder) => folder.spaceId === spaceId);

function findFolder(folders: Draft<AppFolder>[], id: string): Draft<AppFolder> {
  return folders.find((folder) => folder.id === id) ?? refuse('Folder was not found.');
}

function assignmentsOf({ assignments }: Filing, spaceId: string): Map<string, string> {
  const filed = assignments.get(spaceId) ?? new Map<string, string>();
  assignments.set(spaceId, filed);
  return filed;
}

function requireFreeName(others: readonly AppFolder[], value: unknown): string {
  const name = readName(value) || refuse('A folder name is required.');
  const isTaken = others.some((other) => other.name.toLowerCase() === name.toLowerCase());
  return isTaken ? refuse(`A folder named ${name} already exists.`) : name;
}

/** Tells whether a row may stand in this Space: any app may, but only its own folders. */
function isRowOf(filing: Filing, spaceId: string): (row: SidebarRowRef) => boolean {
  const own = new Set(foldersOf(filing, spaceId).map(({ id }) => id));
  return ({ kind, id }) => kind === 'app' || own.has(id);
}

function readRow(value: unknown): SidebarRowRef | null {
  const { kind, id } = membersOf(value);
  return isOneOf(kind, ['folder', 'app'] as const) && isFilledText(id, 120) ? { kind, id } : null;
}

function readFiling(stored: Found<StoredFolders>): Filing {
  const folders = listOf(stored.folders)
    .map(membersOf)
    .map(
      (folder) =>
        ({
          id: readId(folder.id),
          spaceId: readId(folder.spaceId),
          name: readName(folder.name),
          collapsed: folder.collapsed === true,
          createdAt: storedTime(folder.createdAt) ?? null,
        }) satisfies EveryMember<AppFolder>,
    )
    .filter(({ id, spaceId, name }) => id && spaceId && name);
  const { spaceId, destinationId, appIds } = membersOf(stored.departure);
  return {
    folders: firstOfEach(folders, ({ id }) => id),
    assignments: mapOf(stored.assignments, (filed) => mapOf(filed, textOf)),
    orders: mapOf(stored.orders, (rows) =>
      firstOfEach(
        listOf(rows).flatMap((row) => readRow(row) ?? []),
        rowKey,
      ),
    ),
    departure: spaceId
      ? { spaceId: readId(spaceId), destinationId: readId(destinationId), appIds: membersOf(appIds) }
      : null,
  };
}

function mapOf<Value>(record: unknown, read: (value: unknown) => Value): Map<string, Value> {
  const entries = Object.entries(membersOf(record)).filter(([key]) => key.trim());
  return new Map(entries.map(([key, value]) => [key, read(value)]));
}

/** Leaves out whatever names a folder that its Space doesn't have. */
function documentOf(filing: Filing): StoredFolders {
  const assignments = [...filing.assignments].flatMap(([spaceId, filed]) => {
    const isOwn = isRowOf(filing, spaceId);
    const kept = [...filed].filter(([, id]) => isOwn({ kind: 'folder', id }));
    return kept.length > 0 ? [[spaceId, Object.fromEntries(kept)] as const] : [];
  });
  const orders = [...filing.orders].map(([spaceId, rows]) => [
    spaceId,
    rows.filter(isRowOf(filing, spaceId)),
  ]);
  return {
    folders: filing.folders,
    assignments: Object.fromEntries(assignments),
    orders: Object.fromEntries(orders),
    departure: filing.departure ?? undefined,
  };
}
