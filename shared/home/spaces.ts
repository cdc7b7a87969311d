// Spaces and the folders in them: their records, and how they refer to saved apps.
import type { SavedAccount, SavedApp } from './saved-apps.ts';

/** The id of the Space that every profile has. As the active Space, and on a tab, it is null. */
export const GENERAL_SPACE_KEY = '__general__';

/** The Space that every profile has. It lists every saved app and account but those it hides. */
export interface GeneralSpace {
  readonly id: typeof GENERAL_SPACE_KEY;
  readonly name: string;
  readonly color: string;
  readonly hidden: readonly HiddenEntry[];
  readonly updatedAt: string | null;
}

/** A Space that the user made. It lists only its resources. */
export interface UserSpace {
  readonly id: string;
  readonly name: string;
  readonly icon: string;
  /** The name of a colour, or "#" and six digits. */
  readonly color: string;
  readonly resources: readonly SpaceResource[];
  readonly createdAt: string | null;
  readonly updatedAt: string | null;
  readonly archivedAt: string | null;
}

export type Space = GeneralSpace | UserSpace;

export interface SpaceResource {
  readonly id: string;
  readonly kind: 'saved_app' | 'saved_account' | 'web';
  /** The id of the app or account, or the address of the page. */
  readonly refId: string;
  readonly label: string;
}

export interface HiddenEntry {
  readonly id: string;
  readonly kind: 'saved_app' | 'saved_account';
  readonly refId: string;
}

export interface SpaceListing {
  readonly activeSpaceId: string | null;
  readonly generalSpace: GeneralSpace;
  readonly spaces: readonly UserSpace[];
}

export interface AppFolder {
  readonly id: string;
  readonly spaceId: string;
  readonly name: string;
  readonly collapsed: boolean;
  readonly createdAt: string | null;
}

/** A row of a Space's sidebar. That of an app has the id of `savedAppRowId` or `spaceWebRowId`. */
export interface SidebarRowRef {
  readonly kind: 'folder' | 'app';
  readonly id: string;
}

/** The keys of its records are ids from outside: read them with `Object.entries`. */
export interface AppFolderListing {
  readonly folders: readonly AppFolder[];
  /** By Space, then by row: the folder that the row is filed in. */
  readonly assignments: Readonly<Record<string, Readonly<Record<string, string>>>>;
  /** By Space. */
  readonly orders: Readonly<Record<string, readonly SidebarRowRef[]>>;
}

export function isGeneralSpace(space: Space): space is GeneralSpace {
  return space.id === GENERAL_SPACE_KEY;
}

/** The id by which tabs and the host know a Space. */
export function nativeSpaceId(space: Space): string | null {
  return isGeneralSpace(space) ? null : space.id;
}

/** The row of a page that a Space holds by its address. */
export function spaceWebRowId(resourceId: string): string {
  return `space-web:${resourceId}`;
}

type Reference = Pick<SpaceResource, 'kind' | 'refId'>;

export function isSavedAppResourceOf({ kind, refId }: Reference, app: SavedApp): boolean {
  return kind === 'saved_app' && (refId === app.id || refId === app.serviceKey);
}

export function isSavedAccountResourceOf({ kind, refId }: Reference, account: SavedAccount): boolean {
  return kind === 'saved_account' && (refId === account.id || refId === account.accountKey);
}

function refersTo(entry: Reference, app: SavedApp, account?: SavedAccount | null): boolean {
  return isSavedAppResourceOf(entry, app) || (!!account && isSavedAccountResourceOf(entry, account));
}

/** The resources of a Space that refer to the whole app, or to the account when one is named. */
export function spaceResourcesForSavedApp(
  space: Space,
  app: SavedApp,
  account?: SavedAccount | null,
): SpaceResource[] {
  return isGeneralSpace(space) ? [] : space.resources.filter((entry) => refersTo(entry, app, account));
}

/** What the General Space hides of the app, or of the account when one is named. */
export function spaceHiddenResources(
  space: Space,
  app: SavedApp,
  account?: SavedAccount | null,
): HiddenEntry[] {
  return isGeneralSpace(space) ? space.hidden.filter((entry) => refersTo(entry, app, account)) : [];
}

/** Whether a user Space holds the app or account, or the General Space doesn't hide it. */
export function spaceShowsSavedApp(space: Space, app: SavedApp, account?: SavedAccount | null): boolean {
  return isGeneralSpace(space)
    ? spaceHiddenResources(space, app, account).length === 0
    : spaceResourcesForSavedApp(space, app, account).length > 0;
}

/** The user Spaces that hold the app or account, then the General Space unless it hides it. */
export function spacesHoldingSavedApp(
  spaces: readonly Space[],
  app: SavedApp,
  account?: SavedAccount | null,
): Space[] {
  return spaces
    .filter((space) => spaceShowsSavedApp(space, app, account))
    .sort((a, b) => Number(isGeneralSpace(a)) - Number(isGeneralSpace(b)));
}

const SPACE_COLORS = new Map([
  ['indigo', '#8b3dff'],
  ['green', '#16a34a'],
  ['orange', '#b45309'],
  ['rose', '#dc2626'],
  ['neutral', '#6b7280'],
]);

/** A Space's colour as "#" and six digits. */
export function spaceColor(value: string): string {
  const color = value.trim().toLowerCase();
  return /^#[0-9a-f]{6}$/.test(color) ? color : (SPACE_COLORS.get(color) ?? spaceColor('indigo'));
}

/** The first character of its name as a person sees it, an emoji included. */
export function spaceInitial(name: string): string {
  const [first] = /^[ -~]*$/.test(name) ? name.trim() : graphemes(name.trim());
  return first?.toUpperCase() ?? 'S';
}

/**
 * The characters of a text as a person sees them. Costs some milliseconds the first time, which plain names are spared.
 */
function graphemes(text: string): string[] {
  return Array.from(new Intl.Segmenter().segment(text), ({ segment }) => segment);
}
