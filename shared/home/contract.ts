import type { BrowserImportSummary } from '../browser-import/contract.ts';
import type { AreaContract, Ok } from '../contracts/area-contract.ts';
import type { LaunchContext } from '../turns/request.ts';
import type { SavedAccount, SavedApp } from './saved-apps.ts';
import type {
  AppFolder,
  AppFolderListing,
  HiddenEntry,
  SidebarRowRef,
  Space,
  SpaceListing,
  SpaceResource,
  UserSpace,
} from './spaces.ts';
import type { ReportedTodoStatus, TodoActivityEntry, TodoRecord } from './todos.ts';

export * from './saved-app-removal.ts';
export * from './saved-apps.ts';
export * from './spaces.ts';
export * from './todos.ts';

export interface BookmarkRecord {
  /** Made from the address, so it outlasts imports. */
  readonly id: string;
  readonly title: string;
  readonly url: string;
  readonly domain: string;
  /** Where an imported one lay: "Work / Tools". */
  readonly folder: string;
  readonly source: 'manual' | 'chrome_import';
}

/** A quick action of Home. */
export interface HomeCard {
  readonly id?: string;
  readonly label?: string;
  readonly icon?: string;
  readonly title: string;
  readonly detail?: string;
  /** "browser", "mcp", "workflow", "music", "url_context" or "agent_create"; any other card is a prompt. */
  readonly interaction?: string;
  readonly workflowId?: string | null;
  readonly command?: string;
  readonly defaultValue?: string;
  readonly effect?: string | null;
  readonly launchContext?: Pick<LaunchContext, 'id'> | null;
}

export interface HomeShortcut {
  readonly url: string;
  readonly label?: string;
  readonly title?: string;
}

/** How the hosted configuration stands, from which the cards come. */
export interface HomeConfiguration {
  readonly state: 'ready' | 'loading' | 'deferred' | 'unavailable';
  readonly reason?: string;
  readonly secureStorageRecoveryAction?: 'restart' | 'retry';
}

/** Something to try, or a site to open. What its source doesn't know is absent. */
export interface HomeSuggestion {
  readonly type: 'action' | 'shortcut' | 'setup';
  readonly source: 'chrome_import' | 'connected_signal' | 'default';
  readonly label: string;
  readonly title: string;
  readonly detail: string;
  readonly command: string;
  readonly score: number;
  readonly url?: string | null;
  readonly domain?: string | null;
  readonly contextUrl?: string | null;
  readonly interaction?: 'composer' | 'music' | 'workflow' | 'url_context';
  readonly workflowId?: string;
  readonly effect?: 'read' | null;
  readonly defaultValue?: string;
}

/** What the action log says of a connected service. */
export interface ConnectedSignal {
  readonly available?: true;
  readonly lastCheckedAt?: string;
  readonly command?: string;
  readonly needsSetup?: true;
  readonly navigation?: { readonly surface: 'connections' };
  readonly reason?: string;
}

export type HomeSuggestions = Ok<{
  cards?: readonly HomeCard[];
  shortcuts?: readonly HomeShortcut[];
  configuration?: HomeConfiguration;
}>;

export type HomeSuggestionsResult = Ok<{
  generatedAt: string;
  configuration: HomeConfiguration;
  cards: readonly HomeCard[];
  cardsSource: 'hosted' | 'packaged';
  actions: readonly HomeSuggestion[];
  shortcuts: readonly (HomeSuggestion & HomeShortcut)[];
  signals: { readonly [Service in 'calendar' | 'gmail' | 'jira']?: ConnectedSignal | null };
  importSummary: Pick<BrowserImportSummary, 'importedAt' | 'counts' | 'patternSummary'> | null;
}>;

type Apps = readonly SavedApp[];
type BookmarkChange = Ok<{ bookmark: BookmarkRecord; bookmarks: readonly BookmarkRecord[] }>;
type TodoChange = Ok<{ todo: TodoRecord; activity: readonly TodoActivityEntry[] }>;
type SpaceLooks = { name?: string; icon?: string; color?: string };
/** From the id under which a row was filed to the one it has from now on. */
type RenamedRows = Readonly<Record<string, string>>;

export interface HomeContract extends AreaContract {
  events: {
    toggleSidebar: undefined;
    /** The hosted service can now be used, from which comes what Home offers. */
    serviceConnected: undefined;
    /** Somebody has changed a to-do: whichever window, or a task that works on one. */
    todosChanged: undefined;
  };
  routes: {
    'GET /api/saved-apps': { result: Ok<{ apps: Apps; importPending: boolean }> };
    'POST /api/saved-apps': {
      body: { url: string; title?: string; faviconUrl?: string; accountLabel?: string };
      result: Ok<{ app: SavedApp; apps: Apps }>;
    };
    'PUT /api/saved-apps/order': { body: { ids: readonly string[] }; result: Ok<{ apps: Apps }> };
    'PUT /api/saved-apps/:id/last-visited-url': {
      body: { url: string; accountId?: string };
      result: Ok<{ app: SavedApp }>;
    };
    /** `:id/accounts/:accountId/label` */
    'PUT /api/saved-apps/*': { body: { url: string; label: string }; result: Ok<{ app: SavedApp }> };
    /** `:id`, or `:id/accounts/:accountId`. An app goes with its last account. */
    'DELETE /api/saved-apps/*': {
      result: Ok<{
        app: SavedApp | null;
        removedApp?: SavedApp | null;
        removedAccount?: SavedAccount;
        apps: Apps;
      }>;
    };

    'GET /api/bookmarks': { result: Ok<{ bookmarks: readonly BookmarkRecord[] }> };
    'POST /api/bookmarks': { body: { url: string; title?: string; folder?: string }; result: BookmarkChange };
    'DELETE /api/bookmarks/*': { result: BookmarkChange };

    'GET /api/app-folders': { result: Ok<AppFolderListing> };
    'POST /api/app-folders': { body: { spaceId: string; name: string }; result: Ok<{ folder: AppFolder }> };
    'PUT /api/app-folders/order': {
      body: { spaceId: string; order: readonly SidebarRowRef[]; ungroupAppId?: string | null };
      result: Ok<AppFolderListing>;
    };
    'POST /api/app-folders/move-space': {
      body: { fromSpaceId: string; toSpaceId: string; appIds?: RenamedRows };
      result: Ok<{ moved: number; merged: number }>;
    };
    'PUT /api/app-folders/assignment': {
      body: { spaceId: string; appId: string; folderId: string | null };
      result: Ok<{ assignment: { spaceId: string; appId: string; folderId: string | null } }>;
    };
    'PATCH /api/app-folders/:id': {
      body: { name?: string; collapsed?: boolean };
      result: Ok<{ folder: AppFolder }>;
    };
    'DELETE /api/app-folders/:id': { result: Ok<{ folder: AppFolder }> };

    /** The Spaces; `includeArchived=1` adds the archived ones. */
    'GET /api/spaces?': { query: 'includeArchived'; result: Ok<SpaceListing> };
    'POST /api/spaces': { body: SpaceLooks; result: Ok<{ space: UserSpace }> };
    'POST /api/spaces/active': {
      body: { spaceId: string | null };
      result: Ok<{ activeSpaceId: string | null }>;
    };
    'PATCH /api/spaces/:id': { body: SpaceLooks; result: Ok<{ space: Space }> };
    'POST /api/spaces/:id/archive': { result: Ok<{ space: UserSpace }> };
    'POST /api/spaces/:id/restore': { result: Ok<{ space: UserSpace }> };
    'POST /api/spaces/__general__/hidden': {
      body: Omit<HiddenEntry, 'id'>;
      result: Ok<{ hidden: HiddenEntry }>;
    };
    'POST /api/spaces/:id/resources': {
      body: { kind: SpaceResource['kind']; refId: string; label?: string };
      result: Ok<{ resource: SpaceResource }>;
    };
    /** `:id`, whose folders move when the body says where; `:id/resources/:resourceId`; `__general__/hidden/:id`. */
    'DELETE /api/spaces/*': {
      body: { folderDestinationId?: string; appIds?: RenamedRows };
      result: Ok<{ removed: UserSpace | SpaceResource | HiddenEntry; foldersCleanupPending?: boolean }>;
    };

    'GET /api/todos': {
      result: Ok<{ todos: readonly TodoRecord[]; activity: readonly TodoActivityEntry[] }>;
    };
    'POST /api/todos': {
      body: { title: string; notes?: string; dueDate?: string | null; autoPrepare?: boolean };
      result: Ok<{ todo: TodoRecord }>;
    };
    'POST /api/todos/status': {
      body: { id: string; status: ReportedTodoStatus; taskHistoryId?: string | null; error?: string | null };
      result: TodoChange;
    };
    'POST /api/todos/delete': { body: { id: string }; result: TodoChange };

    'GET /api/suggestions': { result: HomeSuggestionsResult };
    /** Tries again to get suggestions. May ask the user for access to the protected storage. */
    'POST /api/suggestions/retry': { result: HomeSuggestionsResult };
    'POST /api/analytics/home-active': { result: Ok<{ recorded: boolean }> };
  };
}
