/*
 * Keeps the user's Spaces in one versioned file, and makes every change by editing the document in
 * place inside a store change, so that a refusal halfway leaves the file as it was. What comes
 * from the file goes through tolerant readers that mend or drop single records, while names and
 * references sent by a caller are refused when they are unusable. The General Space lies beside
 * the list of the others and is never archived or deleted here. The active id names a listed Space
 * that isn't archived, or is null for the General Space; archiving, deleting and reading all
 * uphold this.
 */
import { randomUUID } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { Found } from '#common/storage/versioned-store.ts';
import {
  type EveryMember,
  isOneOf,
  listOf,
  membersOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import {
  GENERAL_SPACE_KEY,
  type GeneralSpace,
  type HiddenEntry,
  type Space,
  type SpaceListing,
  type SpaceResource,
  type UserSpace,
} from '#shared/home/contract.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { LONGEST_ADDRESS } from '#shared/web/web-url.ts';
import type { BodyOf } from '../runtime/body-readers.ts';
import {
  type Draft,
  derivedId,
  firstOfEach,
  now,
  openStore,
  refuse,
  storedTime,
  takeOut,
  trimmed,
} from './store.ts';

/**
 * The document as the file holds it. The listing given to callers leaves the extra flag out.
 */
interface StoredSpaces extends Draft<SpaceListing> {
  /** False for a file of the first version, until a listing has written what the upgrade added. */
  defaultsInitialized: boolean;
}

export type Spaces = ReturnType<typeof createSpaces>;

const FILE_NAME = 'spaces.local.json';
/**
 * Web addresses can be resources of a Space but can't be hidden in the General Space, so they are
 * added only to the second list.
 */
const HIDDEN_KINDS = ['saved_app', 'saved_account'] as const;
const RESOURCE_KINDS = [...HIDDEN_KINDS, 'web'] as const;
/**
 * Fits icon names and named colors: 1 to 32 lower-case letters, digits, underscores or hyphens.
 * Callers lower the case first.
 */
const TOKEN = /^[a-z0-9_-]{1,32}$/;
/**
 * Stands in for a missing creation time. A fixed time keeps repeated reads of the same file equal,
 * which the current time wouldn't.
 */
const EPOCH = new Date(0).toISOString();

/** The user's Spaces, what each holds, and which is active. */
export function createSpaces(rootDir: string) {
  const store = openStore<StoredSpaces>(rootDir, FILE_NAME, {
    version: 2,
    holds: 'spaces',
    keepsCopy: true,
    // Version 0 makes the reader add Personal as for an old file. The flag is then set to true, so
    // listing the defaults doesn't cause a write.
    createDefault: () => ({ ...readSpaces({}, 0), defaultsInitialized: true }),
    migrate: readSpaces,
  });

  // Stamps the Space before the edit runs. That does no harm when the edit refuses, since the
  // store then writes nothing.
  function changeSpace<Result>(id: string, edit: (space: Draft<UserSpace>, stored: StoredSpaces) => Result) {
    return store.change((stored) => {
      const space = findSpace(stored, id);
      space.updatedAt = now();
      return edit(space, stored);
    });
  }

  return Object.freeze({
    async listSpaces({ includeArchived = false } = {}): Promise<SpaceListing> {
      let stored = await store.read();
      if (!stored.defaultsInitialized) {
        // Reading alone doesn't save an upgrade. This writes it once, and the flag keeps later
        // listings from writing again.
        stored = await store.change((upgraded) => Object.assign(upgraded, { defaultsInitialized: true }));
      }
      const { activeSpaceId, generalSpace, spaces } = stored;
      return {
        activeSpaceId,
        generalSpace,
        spaces: spaces.filter((space) => includeArchived || !space.archivedAt),
      };
    },

    /** False when the listing may be the defaults that took the place of a lost or damaged file. */
    async isListingComplete(): Promise<boolean> {
      // Both checks are needed: a missing file means defaults, and a damaged file set aside still
      // counts after a new one has been written. The folder cleanup asks this before it deletes
      // folders of unknown Spaces.
      const names = await readdir(dirname(store.file));
      return names.includes(FILE_NAME) && !names.some((name) => name.startsWith(`${FILE_NAME}.corrupt-`));
    },

    createSpace: (input: BodyOf<'POST /api/spaces'>): Promise<UserSpace> =>
      store.change((stored) => {
        const createdAt = now();
        const space = {
          id: `space-${randomUUID()}`,
          name: requireName(input.name),
          icon: readIcon(input.icon, 'folder'),
          color: readColor(input.color, 'indigo'),
          resources: [],
          createdAt,
          updatedAt: createdAt,
          archivedAt: null,
        };
        stored.spaces.push(space);
        // Only takes effect when no Space is active; otherwise the current one stays active.
        stored.activeSpaceId ??= space.id;
        return space;
      }),

    updateSpace: (id: string, input: BodyOf<'PATCH /api/spaces/:id'>): Promise<Space> =>
      store.change((stored) => {
        const space = id === GENERAL_SPACE_KEY ? stored.generalSpace : findSpace(stored, id);
        // A name left out is kept, but a blank one is refused. Icon and color are milder: with the
        // present value as fallback, an unusable one changes nothing.
        if (input.name !== undefined) space.name = requireName(input.name);
        // The General Space has no icon member and mustn't gain one.
        if ('icon' in space) space.icon = readIcon(input.icon, space.icon);
        space.color = readColor(input.color, space.color);
        space.updatedAt = now();
        return space;
      }),

    /** Notes which Space is active. Without an id, it is the General Space. */
    setActiveSpace: (id: unknown): Promise<string | null> =>
      store.change((stored) => {
        const space = readId(id) ? findSpace(stored, id) : null;
        if (space?.archivedAt) refuse('An archived Space cannot be active.');
        stored.activeSpaceId = space?.id ?? null;
        return stored.activeSpaceId;
      }),

    setSpaceArchived: (id: string, archived: boolean): Promise<UserSpace> =>
      changeSpace(id, (space, stored) => {
        // Must happen with the archiving, as an archived Space can't be active. Restoring doesn't
        // make it active again.
        if (archived) leave(stored, space);
        return Object.assign(space, { archivedAt: archived ? now() : null });
      }),

    // Removes only the record in this file. The Space's folders lie in another one, so
    // createSpaceDeletion plans their fate before this call and settles it afterwards.
    deleteSpace: (id: string): Promise<UserSpace> =>
      store.change((stored) => {
        const space = findSpace(stored, id);
        leave(stored, space);
        return takeOut(stored.spaces, space);
      }),

    addSpaceResource: (id: string, input: BodyOf<'POST /api/spaces/:id/resources'>): Promise<SpaceResource> =>
      changeSpace(id, ({ resources }) => {
        // Uses the same reader as the file does. The new id comes last in the object, so an id in
        // the input can't replace it.
        const resource =
          readResource({ ...input, id: `resource-${randomUUID()}` }) ??
          refuse('A Space resource kind and reference are required.');
        // The reader cuts a reference at the longest address. A difference from the uncut text
        // shows that this happened, and a cut address would lead elsewhere.
        if (resource.refId !== trimmed(input.refId)) refuse('That address is too long to save.');
        if (resources.some((held) => referenceOf(held) === referenceOf(resource))) {
          refuse('That resource is already in this Space.');
        }
        resources.push(resource);
        return resource;
      }),

    removeSpaceResource: (id: string, resourceId: string): Promise<SpaceResource> =>
      changeSpace(id, ({ resources }) =>
        takeOut(
          resources,
          resources.find((held) => held.id === resourceId) ?? refuse('Space resource was not found.'),
        ),
      ),

    hideInGeneral: (input: BodyOf<'POST /api/spaces/__general__/hidden'>): Promise<HiddenEntry> =>
      store.change(({ generalSpace }) => {
        // Checked apart from the reference, so that a null from the reader below can only mean an
        // empty reference and the message fits.
        if (!isOneOf(input.kind, HIDDEN_KINDS))
          refuse('A hidden entry kind must be saved_app or saved_account.');
        const entry =
          readHiddenEntry({ ...input, id: `hidden-${randomUUID()}` }) ??
          refuse('A hidden entry reference is required.');
        // Hiding the same thing again gives the entry that is there, with its id, and leaves the
        // update time alone.
        const known = generalSpace.hidden.find((hidden) => referenceOf(hidden) === referenceOf(entry));
        if (known) return known;
        generalSpace.hidden.push(entry);
        generalSpace.updatedAt = now();
        return entry;
      }),

    showInGeneral: (entryId: string): Promise<HiddenEntry> =>
      store.change(({ generalSpace }) => {
        const entry =
          generalSpace.hidden.find(({ id }) => id === entryId) ?? refuse('Hidden entry was not found.');
        generalSpace.updatedAt = now();
        return takeOut(generalSpace.hidden, entry);
      }),
  });
}

/**
 * Ids are trimmed and cut to 120 characters both when stored ones are read and when one is looked
 * up, so the two sides compare alike.
 */
export const readId = (value: unknown) => trimmed(value, 120);

/**
 * Finds archived Spaces too, without which none could be restored, renamed or deleted.
 */
function findSpace({ spaces }: StoredSpaces, id: unknown): Draft<UserSpace> {
  return spaces.find((space) => space.id === readId(id)) ?? refuse('Space was not found.');
}

/**
 * Clears the active id only if it is this Space's, so archiving or deleting another Space doesn't
 * change which one is active.
 */
function leave(stored: StoredSpaces, space: UserSpace): void {
  if (stored.activeSpaceId === space.id) stored.activeSpaceId = null;
}

const readName = (value: unknown) => oneLine(value, 80);
const requireName = (value: unknown) => readName(value) || refuse('A Space name is required.');
/**
 * Two entries are the same when this text is the same, as with "saved_app app-1". No kind contains
 * a space, so the first one always ends the kind and different pairs can't give the same text.
 */
const referenceOf = ({ kind, refId }: Pick<SpaceResource, 'kind' | 'refId'>) => `${kind} ${refId}`;

function readIcon(value: unknown, fallback: string): string {
  const token = trimmed(value).toLowerCase();
  return TOKEN.test(token) ? token : fallback;
}

/**
 * Takes a six-digit hex color or a token: "#A1B2C3" becomes "#a1b2c3" and "green" stays. "#abc" is
 * neither, because a token has no "#", so it gives the fallback.
 */
function readColor(value: unknown, fallback: string): string {
  const color = trimmed(value).toLowerCase();
  return /^#[0-9a-f]{6}$/.test(color) ? color : readIcon(color, fallback);
}

/**
 * Reads the Spaces from their file. What is wrong with one record is mended, so that it doesn't cost the user
 * every Space.
 */
function readSpaces(stored: Found<StoredSpaces>, storedVersion: number): StoredSpaces {
  const generalSpace = readGeneralSpace(membersOf(stored.generalSpace as Unread<GeneralSpace>));
  // A record that can't be read gives an empty list here and so drops out alone.
  const spaces = listOf(stored.spaces).flatMap(
    (space) => readSpace(membersOf(space as Unread<UserSpace>)) ?? [],
  );
  // Runs for old files and for the defaults only. In a newer file a missing Personal was removed
  // or renamed, and must not come back with each read.
  if (storedVersion < 2) {
    if (generalSpace.name === 'General') generalSpace.name = 'Work';
    if (!spaces.some(({ name }) => name.toLowerCase() === 'personal')) spaces.push(personalSpace());
  }
  // The stored id is checked against the Spaces just read. If its Space is gone or archived, the
  // General Space is active.
  const active = spaces.find(({ id, archivedAt }) => id === readId(stored.activeSpaceId) && !archivedAt);
  // Only an explicit false counts in a newer file; a missing flag is taken as true.
  const defaultsInitialized = storedVersion >= 2 && stored.defaultsInitialized !== false;
  return { generalSpace, spaces, activeSpaceId: active?.id ?? null, defaultsInitialized };
}

function personalSpace(): Draft<UserSpace> {
  // With a fixed id and no times, each read that adds this Space before it is saved gives the same
  // record.
  const times = { createdAt: null, updatedAt: null, archivedAt: null };
  return { id: 'space-personal', name: 'Personal', icon: 'folder', color: 'green', resources: [], ...times };
}

/**
 * The id is set, not read, and of hidden entries with the same kind and reference the first is
 * kept.
 */
function readGeneralSpace(stored: UnreadMembers<GeneralSpace>): Draft<GeneralSpace> {
  const hidden = listOf(stored.hidden).flatMap((entry) => readHiddenEntry(membersOf(entry)) ?? []);
  return {
    id: GENERAL_SPACE_KEY,
    name: readName(stored.name) || 'Work',
    color: readColor(stored.color, 'indigo'),
    hidden: firstOfEach(hidden, referenceOf),
    updatedAt: storedTime(stored.updatedAt) ?? null,
  } satisfies EveryMember<GeneralSpace>;
}

function readSpace(stored: UnreadMembers<UserSpace>): Draft<UserSpace> | null {
  // Without an id no request could name the Space, so it is dropped. Other flaws are mended: a
  // blank name becomes "Space", and a missing update time takes the creation time.
  const id = readId(stored.id);
  if (!id) return null;
  const createdAt = storedTime(stored.createdAt) ?? EPOCH;
  return {
    id,
    name: readName(stored.name) || 'Space',
    icon: readIcon(stored.icon, 'folder'),
    color: readColor(stored.color, 'indigo'),
    resources: listOf(stored.resources).flatMap((resource) => readResource(membersOf(resource)) ?? []),
    createdAt,
    updatedAt: storedTime(stored.updatedAt) ?? createdAt,
    archivedAt: storedTime(stored.archivedAt) ?? null,
  } satisfies EveryMember<UserSpace>;
}

function readResource(stored: UnreadMembers<SpaceResource>): SpaceResource | null {
  const reference = readReference(stored, RESOURCE_KINDS, 'resource');
  // A null reference passes through as null. The label may be empty and is cut to 120 characters.
  return reference && { ...reference, label: trimmed(stored.label, 120) };
}

const readHiddenEntry = (stored: UnreadMembers<HiddenEntry>) => readReference(stored, HIDDEN_KINDS, 'hidden');

/**
 * Shared by resources and hidden entries, which differ in the kinds allowed and the prefix of
 * derived ids. An unknown kind or an empty reference gives null, and the callers decide whether to
 * drop the record or refuse.
 */
function readReference<Kind extends string>(
  stored: UnreadMembers<HiddenEntry>,
  kinds: readonly Kind[],
  idPrefix: string,
) {
  const { kind } = stored;
  const refId = trimmed(stored.refId, LONGEST_ADDRESS);
  if (!isOneOf(kind, kinds) || !refId) return null;
  // A record without an id gets one made from its kind and reference, so it has the same id at the
  // next read even if nothing was written between. A removal by that id therefore still finds it.
  return { id: readId(stored.id) || derivedId(idPrefix, `${kind} ${refId}`), kind, refId };
}
