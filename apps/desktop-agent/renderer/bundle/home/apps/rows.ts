// The rows of a Space in their folders and their order, and how the user moves them.
import type { AppFolder, SidebarRowRef } from '#shared/home/contract.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { type Filing, isSameRow, moveAppToFolder, reorderRows } from './folders.ts';
import type { SavedAppRailItem } from './rail-items.ts';

export interface AppRow {
  readonly kind: 'app';
  readonly id: string;
  readonly item: SavedAppRailItem;
  readonly folderId: string | null;
}

export interface FolderRow {
  readonly kind: 'folder';
  readonly id: string;
  readonly folder: AppFolder;
  readonly apps: readonly AppRow[];
  readonly folderId: null;
}

export type Row = AppRow | FolderRow;

export interface RowList {
  readonly spaceId: string;
  readonly rows: readonly Row[];
}

export type DropPosition = 'before' | 'after' | 'inside';

/**
 * The rows of a Space in their order. Those that the stored order doesn't name come last, folders before
 * apps.
 */
export function sidebarRowsWithFolders(
  items: readonly SavedAppRailItem[],
  filing: Filing,
  spaceId: string,
): Row[] {
  const folders = filing.folders.filter((folder) => folder.spaceId === spaceId);
  const order = filing.orders.get(spaceId) ?? [];
  const places = new Map(order.map(({ kind, id }, place) => [`${kind} ${id}`, place]));
  const placeOf = ({ kind, id }: SidebarRowRef) => places.get(`${kind} ${id}`) ?? order.length;
  const sorted = <Kind extends Row>(rows: Kind[]) => rows.sort((a, b) => placeOf(a) - placeOf(b));

  const apps = items.map((item): AppRow => {
    const filedIn = filing.assignments.get(spaceId)?.get(item.id);
    return { kind: 'app', id: item.id, item, folderId: folders.find(({ id }) => id === filedIn)?.id ?? null };
  });
  const appsIn = (folderId: string | null) => sorted(apps.filter((app) => app.folderId === folderId));
  const folderRows = folders.map(
    (folder): FolderRow => ({
      kind: 'folder',
      id: folder.id,
      folder,
      apps: appsIn(folder.id),
      folderId: null,
    }),
  );
  return sorted([...folderRows, ...appsIn(null)]);
}

/**
 * Where a dragged row would land on another, by how far along that one the pointer is. "refused" leaves the
 * decision to the folder around it; null is no drop at all.
 */
export function dropPosition(source: Row, target: Row, fraction: number): DropPosition | 'refused' | null {
  if (isSameRow(source, target) || (target.folderId && target.folderId !== source.folderId)) return 'refused';
  const isMiddle = fraction >= 0.25 && fraction <= 0.75;
  if (source.kind === 'app' && target.kind === 'folder' && isMiddle) {
    return source.folderId === target.id ? null : 'inside';
  }
  return fraction < 0.5 ? 'before' : 'after';
}

function siblingsOf({ rows }: RowList, { folderId }: Row): readonly Row[] {
  return rows.find((row): row is FolderRow => row.kind === 'folder' && row.id === folderId)?.apps ?? rows;
}

export function moveRow(list: RowList, source: Row, target: Row, position: DropPosition): void {
  if (position === 'inside') return void moveAppToFolder(list.spaceId, source.id, target.id);
  const others = siblingsOf(list, target).filter((row) => !isSameRow(row, source));
  const place = others.findIndex((row) => isSameRow(row, target));
  if (place < 0) return;
  const order = others.toSpliced(place + Number(position === 'after'), 0, source);
  void reorderRows(list.spaceId, order, source.folderId && !target.folderId ? source.id : undefined);
}

/** Moves a row one place among its siblings. False at their end. */
export function stepRow(list: RowList, row: Row, step: 1 | -1): boolean {
  const siblings = siblingsOf(list, row);
  const neighbour = siblings[siblings.findIndex((sibling) => isSameRow(sibling, row)) + step];
  if (neighbour) moveRow(list, row, neighbour, step > 0 ? 'after' : 'before');
  return neighbour !== undefined;
}

interface RowDrag {
  readonly source: Row | null;
  readonly mark: { readonly target: Row; readonly position: DropPosition } | 'ungroup' | null;
}

export const rowDrag = createObservableStore<RowDrag>({ source: null, mark: null });

export const clearRowDrag = () => void rowDrag.patch({ source: null, mark: null });
