import type { TaskResult } from '../tasks/task-turn.ts';
import type { SpaceDeparture } from './spaces.ts';

/**
 * The user's to-dos, as far as the page itself works on them: of all other turns the runtime keeps them true. Tasks that
 * work on none can be told of, too.
 */
export interface TodoOperations {
  openTasksPage(): Promise<void>;
  taskBegan(taskId: string, todoId?: string): Promise<void>;
  taskEnded(taskId: string, result: TaskResult): Promise<void>;
}

/** What moves to Home and back must tell the sidebar. */
export interface SidebarOperations {
  isCollapsed(): boolean;
  /** Whether something else than the user has collapsed it for now. */
  hasAutoCollapseReason(reason: string): boolean;
  /** Makes it the user's own choice. */
  keepCollapsed(): void;
  releaseFromAssistant(): void;
  setAutoCollapse(reason: 'recent-tasks' | 'browser-assistant', active: boolean): void;
  /** Whether a saved app or a utility of the sidebar keeps the page of this address loaded. */
  backgroundRetentionFor(url: string): 'saved-app' | 'utility' | undefined;
}

/** What the user does with Spaces, each named by the id of its record. */
export interface SpaceOperations {
  /** Loads the Spaces. Tabs of one that is gone come to Work. */
  load(): Promise<unknown>;
  /** Settles when the last load has ended, however it did. */
  whenLoaded(): Promise<unknown>;
  /** A window made for a tab begins in the Space of that tab, and not in the one used last. */
  beginIn(spaceId: string | null): Promise<unknown>;
  /** Takes this window and its tabs out of a Space that was deleted. */
  leave(departure: SpaceDeparture): Promise<void>;
  activate(spaceId: string): Promise<unknown>;
  createNew(): Promise<unknown>;
  manage(spaceId: string): Promise<unknown>;
  /** Opens a tab whose site is then saved as an app of this Space and folder. */
  chooseApps(spaceId: string, folderId?: string, folderName?: string): Promise<unknown>;
  draggedTab(): { readonly canMove: boolean } | null;
  dropTab(spaceId: string): Promise<unknown>;
}

/** Tells the Connections page which of the services that are used through their websites are ready. */
export interface ConnectionReadiness {
  refreshBrowserConnectionReadiness(): Promise<void>;
  setGoogleSessionReady(isReady: boolean): void;
}
