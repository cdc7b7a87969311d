import type { WrittenConnectionState } from '#shared/providers/connection.ts';
import type { SiteMcpConnectionStatus } from '#shared/providers/site-access.ts';
import type { AuthorizationNavigation } from '#shared/tabs/pages.ts';
import type { TurnOwner } from '#shared/turns/execution.ts';
import type { ConnectionSelection } from '#shared/turns/request.ts';
import type { AutocompleteItem } from '../tasks/composer/composer-autocomplete.ts';
import type { PendingIntegrationWorkflow } from './connection-workflow.ts';

/** Names one server of one site. */
export interface ServerKey {
  readonly origin: string;
  readonly serverId: string;
}

/** A status of the runtime, or one that the page shows until the runtime has answered. */
export type ShownConnection = Partial<Omit<SiteMcpConnectionStatus, 'state'>> & {
  readonly state: WrittenConnectionState | 'disconnecting';
};

export interface ConnectContext extends ServerKey {
  readonly label: string;
  /** False for a server that was never connected before. */
  readonly reconnected?: boolean;
  /** For "connect-direct". */
  readonly endpoint?: string;
}

export type ConnectAction = 'start' | 'restart-authorization' | 'continue-authorization' | 'connect-direct';

/** The conversation whose last answer asked for the sign-in. */
export interface ConversationOwner {
  /** Tells it that the connection works. False when it has moved on. */
  complete(message: string): boolean;
}

/** A sign-in page to show. `pageId` is the tab of an earlier try, which is loaded anew only when `isStale`. */
export interface AuthorizationPage {
  readonly url: string;
  readonly label: string;
  readonly mode?: 'browser' | 'external';
  /** What the page will ask for. */
  readonly userCode?: string;
  readonly pageId?: string;
  readonly isStale?: boolean;
}

export interface AuthorizationSources {
  request(
    action: ConnectAction | 'status' | 'authorization-failed',
    body: ServerKey & { readonly attemptId?: string | null; readonly endpoint?: string },
    signal: AbortSignal,
  ): Promise<SiteMcpConnectionStatus>;
  capture(context: ServerKey, attemptId: string): ConversationOwner | null;
  /** Null when it could not be shown. Outside the application it has no `pageId`. */
  openAuthorization(page: AuthorizationPage): Promise<{ readonly pageId?: string } | null>;
}

/** Takes a server through its sign-in, and announces every state on the way. */
export interface AuthorizationCoordinator {
  /** The first reply. Null when a newer attempt has taken its place, or its page has failed already. */
  connect(context: ConnectContext, action: ConnectAction): Promise<SiteMcpConnectionStatus | null>;
  pending(key: ServerKey): boolean;
  cancel(key: ServerKey): void;
  /** Asks at once how every attempt stands. */
  refresh(): void;
  observePage(pageId: string, navigation: AuthorizationNavigation): void;
  dispose(): void;
}

export interface McpConnectionFlowFeature extends AuthorizationCoordinator {
  configureAuthorization(sources: AuthorizationSources): void;
}

/** The connections of the site beside which the user chats. */
export interface SiteConnectionsFeature {
  /** Follows the page. Nothing is looked up for an empty address. */
  update(url: string): void;
  /** Whether the panel stands in the task's conversation instead of Ask's. */
  project(isInTask: boolean): void;
  /** Changes with the site on screen and its connections. */
  contextKey(): string | undefined;
  /** "browser" where the user prefers the website to its connection. */
  routeChoiceFor(url: string): 'browser' | undefined;
  openSetup(url: string, method: 'mcp' | 'api'): void;
  /** The connected servers of that site and their tools, for a composer. */
  autocompleteItems(field: HTMLElement): readonly AutocompleteItem[] | undefined;
  dispose(): void;
}

/** A request that stopped for a connection, and goes on once there is one. */
export interface InterruptedRequest {
  readonly owner: TurnOwner;
  readonly command: string;
  /** The page beside which it was asked, unless it is a task's. */
  readonly viewId?: string;
  readonly selection?: ConnectionSelection;
}

export interface ConnectionSetupHost {
  /** Whether the surface shows the owner's conversation, and that can go on. */
  isCurrent(owner: Partial<TurnOwner>, surface: string): boolean;
  resume(owner: TurnOwner, command: string, surface: string, selection?: ConnectionSelection): unknown;
}

export interface ConnectionsPageHost {
  /** Opens the address that the signed configuration has for a service. Fails with words to show. */
  openService(target: SignInTarget): Promise<unknown>;
  createJiraApiToken(): Promise<unknown>;
  requestApp(): unknown;
  restoreAccountAccess(): unknown;
}

export type SignInTarget = 'jira' | 'atlassianAdmin' | 'stripe' | 'youtubeMusic';

export interface ConnectionsPageFeature {
  configure(host: ConnectionsPageHost): void;
  setShown(isShown: boolean): void;
}

export interface ConnectionOperations {
  /** Shows the Connections page. False when it could not be shown. */
  openIntegrations(pending?: Partial<PendingIntegrationWorkflow>): Promise<boolean>;
  /** Starts the agent that finds and connects an MCP server, in a task of its own unless one is given. */
  beginMcpConnectionTask(options?: ConnectionTaskOptions): Promise<void>;
  /** Whether the task's agent waits for the server of an app. What is typed meanwhile is for that app. */
  isConnecting(taskId: string): boolean;
}

export interface ConnectionTaskOptions {
  readonly provider?: string;
  /** The address of its server, which leaves nothing to search for. */
  readonly endpoint?: string;
  /** The agent as the catalog describes it. */
  readonly agent?: unknown;
  readonly taskId?: string;
  /** That task is a saved one, which goes on where it stopped. */
  readonly isRestored?: boolean;
  readonly originalAsk?: InterruptedRequest;
  /** Hears that the task is there, or won't be. The agent may talk for long from then on. */
  readonly onBegun?: () => void;
}
