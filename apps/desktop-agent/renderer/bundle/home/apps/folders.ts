// The folders of all Spaces. A change shows at once, and is taken back when the runtime refuses it.
import type { AppFolder, SidebarRowRef } from '#shared/home/contract.ts';
import { createSequence } from '#shared/sequence.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { askPerson } from '../../settings/contract.ts';
import { announce, tellFailure } from '../notices.ts';
import { tellOtherWindows } from '../other-windows.ts';

/**
 * A filing is never altered in place: changes return new arrays and maps, which lets the confirmed
 * state and the one on screen share their unchanged parts.
 */
export interface Filing {
  readonly folders: readonly AppFolder[];
  /** By Space, then by row. */
  readonly assignments: ReadonlyMap<string, ReadonlyMap<string, string>>;
  /**
   * By Space. Rows are named by kind and id together, as `isSameRow` compares both.
   */
  readonly orders: ReadonlyMap<string, readonly SidebarRowRef[]>;
}

/**
 * Must work only from the filing it is given and have no side effects: it runs again each time the
 * view is rebuilt, and once more when the runtime accepts it.
 */
type Change = (filing: Filing) => Partial<Filing>;

const FOLDER_DIALOG = { variant: 'folder', compactForm: true } as const;

/**
 * Replaced only by a reload or an accepted write, never by a change that is still waiting.
 */
let confirmed: Filing = { folders: [], assignments: new Map(), orders: new Map() };
/**
 * A set keeps the order of insertion, so changes are laid over the confirmed state in the order
 * they were made.
 */
const unconfirmed = new Set<Change>();
/** Loads and writes take turns, so no answer is older than one before it. */
const inTurn = createSequence();

/** What the runtime has confirmed, with the changes that are still on their way laid over it. */
export const filing = createObservableStore(confirmed);

const applied = (state: Filing, change: Change): Filing => ({ ...state, ...change(state) });
/**
 * Rebuilds from the confirmed state each time, so a refused change disappears just by being left
 * out, while the others stay in place.
 */
const show = () => filing.replace([...unconfirmed].reduce(applied, confirmed));

async function reload(): Promise<void> {
  const listing = await window.OrvanApi.json('/api/app-folders').catch(() => null);
  // If the listing cannot be had, the confirmed state stays as it was, so a failed load does not
  // empty the sidebar.
  if (!listing?.folders) return;
  // The answer holds plain objects; they become maps at both levels, by Space and then by row.
  const assignments = Object.entries(listing.assignments).map(
    ([spaceId, filed]) => [spaceId, new Map(Object.entries(filed))] as const,
  );
  confirmed = {
    folders: listing.folders,
    assignments: new Map(assignments),
    orders: new Map(Object.entries(listing.orders)),
  };
}

export const loadFolders = () => inTurn(() => reload().then(show));

/**
 * Resolves to whether the request succeeded, and only after the view has been settled; a refused
 * request is reported here and does not reject. The default change alters nothing, for writes
 * whose result only the runtime can know.
 */
function write(request: () => Promise<unknown>, change: Change = () => ({})): Promise<boolean> {
  // Done before the write waits its turn, so the change is visible at once even behind slower
  // requests.
  unconfirmed.add(change);
  show();
  return inTurn(async () => {
    try {
      await request();
      // The change enters the confirmed state before it leaves the waiting ones, and nothing is
      // drawn in between, so it does not flicker.
      confirmed = applied(confirmed, change);
      tellOtherWindows();
      return true;
    } catch (failure) {
      tellFailure(failure, 'Could not update folders.');
      return false;
    } finally {
      unconfirmed.delete(change);
      // Reloads only when no other change is waiting: with two writes queued, the first skips it
      // and the second does it. This runs after a refusal too.
      if (unconfirmed.size === 0) await reload();
      show();
    }
  });
}

const folderPath = ({ id }: AppFolder) => `/api/app-folders/${encodeURIComponent(id)}` as const;

async function askName(
  title: string,
  confirmLabel: string,
  more: Parameters<typeof askPerson>[0],
): Promise<string> {
  const answer = await askPerson({
    ...FOLDER_DIALOG,
    title,
    confirmLabel,
    inputLabel: 'Folder name',
    inputRequired: true,
    ...more,
  });
  // Cancelling and entering only spaces both give an empty string, which the callers take as "do
  // nothing".
  return answer?.value.trim() ?? '';
}

/** Asks for a name, and adds the folder to the Space that is on screen then: a new one may just be coming. */
export async function createFolder(activeSpaceId: () => string): Promise<void> {
  const name = await askName('Add folder', 'Add folder', {
    detail: 'Organize related apps in a folder.',
    inputPlaceholder: 'e.g., Banking or Travel',
  });
  // The Space is asked for when the request's turn comes, not when the dialog opens. No change is
  // laid over, as the id of the folder comes from the runtime; it appears with a later reload.
  if (name)
    await write(() =>
      window.OrvanApi.json('/api/app-folders', { method: 'POST', body: { spaceId: activeSpaceId(), name } }),
    );
}

/**
 * The same `body` is sent and merged into the known folder, so the view shows just the fields that
 * were requested.
 */
function updateFolder(folder: AppFolder, body: { name?: string; collapsed?: boolean }): Promise<boolean> {
  return write(
    () => window.OrvanApi.json(folderPath(folder), { method: 'PATCH', body }),
    ({ folders }) => ({
      folders: folders.map((known) => (known.id === folder.id ? { ...known, ...body } : known)),
    }),
  );
}

export const toggleFolder = (folder: AppFolder) => updateFolder(folder, { collapsed: !folder.collapsed });

export async function renameFolder(folder: AppFolder): Promise<void> {
  const name = await askName('Rename folder', 'Rename', { inputValue: folder.name });
  // A blank or unchanged name sends no request.
  if (name && name !== folder.name) await updateFolder(folder, { name });
}

export async function deleteFolder(folder: AppFolder): Promise<void> {
  const isConfirmed = await askPerson({
    ...FOLDER_DIALOG,
    title: `Delete “${folder.name}”?`,
    detail: 'The apps inside stay saved and return to the list.',
    confirmLabel: 'Delete folder',
  });
  if (!isConfirmed) return;
  // Only the folder is taken out of the view here; the assignments of its apps are replaced by the
  // reload.
  const isDeleted = await write(
    () => window.OrvanApi.json(folderPath(folder), { method: 'DELETE' }),
    ({ folders }) => ({ folders: folders.filter(({ id }) => id !== folder.id) }),
  );
  if (isDeleted) announce(`Folder “${folder.name}” deleted. Its apps are still saved.`);
}

function filed({ assignments }: Filing, spaceId: string, rowId: string, folderId: string | null) {
  // Copied before the edit, since the original map may belong to the confirmed state. A Space
  // without assignments starts with an empty map.
  const ofSpace = new Map(assignments.get(spaceId));
  if (folderId) ofSpace.set(rowId, folderId);
  else ofSpace.delete(rowId);
  return { assignments: new Map(assignments).set(spaceId, ofSpace) };
}

export function moveAppToFolder(spaceId: string, appId: string, folderId: string | null): Promise<boolean> {
  return write(
    () =>
      window.OrvanApi.json('/api/app-folders/assignment', {
        method: 'PUT',
        body: { spaceId, appId, folderId },
      }),
    (state) => filed(state, spaceId, appId, folderId),
  );
}

/** Puts the rows of a Space in this order. `ungroupAppId` leaves its folder with the same request. */
export function reorderRows(
  spaceId: string,
  rows: readonly SidebarRowRef[],
  ungroupAppId?: string,
): Promise<boolean> {
  // Reduces each row to the two fields of a reference, so callers can pass full rows without
  // sending the rest.
  const order = rows.map(({ kind, id }) => ({ kind, id }));
  return write(
    () =>
      window.OrvanApi.json('/api/app-folders/order', {
        method: 'PUT',
        body: { spaceId, order, ungroupAppId },
      }),
    (state) => {
      // Rows that the new order does not name keep their places relative to each other and go to
      // the end: with A, B, C known, the order C, A gives C, A, B.
      const others = (state.orders.get(spaceId) ?? []).filter(
        (row) => !order.some((named) => isSameRow(row, named)),
      );
      const orders = new Map(state.orders).set(spaceId, [...order, ...others]);
      // Spreading undefined adds nothing, so the assignments are touched only when an app leaves
      // its folder.
      return { orders, ...(ungroupAppId && filed(state, spaceId, ungroupAppId, null)) };
    },
  );
}

export function isSameRow(a: SidebarRowRef | null | undefined, b: SidebarRowRef): boolean {
  // With a missing `a`, the kinds already differ and `a.id` is not read, so the result is false.
  return a?.kind === b.kind && a.id === b.id;
}
