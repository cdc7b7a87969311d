import type { WrittenConnectionState } from './connection.ts';

/** One grant of access to an account, or the memory of one that was removed. It holds no secret. */
export interface ConnectedAppRecord {
  /** The type, a colon and the connection id. */
  readonly id: string;
  readonly type: 'mcp' | 'provider' | 'api' | 'wordpress' | 'workspace' | 'credential';
  readonly connectionId: string;
  readonly name: string;
  readonly accountLabel: string | null;
  readonly origin: string | null;
  /** The records of one app share it. */
  readonly appId: string;
  readonly status: 'connected' | 'disconnected';
  readonly connectionState?: WrittenConnectionState;
  /** Why it could not be connected, said to the user. */
  readonly problem?: string;
  /** Among the records of one app, the one to reconnect. */
  readonly preferredReconnect?: boolean;
  /** Reconnecting needs the hosted service's list of providers. */
  readonly requiresProviderConfiguration?: boolean;
  readonly reconnect: Reconnect;
}

/** How an app is connected again. */
export type Reconnect =
  | { readonly kind: 'mcp'; readonly origin: string; readonly serverId: string; readonly endpoint?: string }
  | {
      readonly kind: 'api';
      readonly id: string;
      readonly origin: string;
      readonly label: string;
      readonly baseUrl: string;
      readonly pathPrefixes: readonly string[];
    }
  | {
      readonly kind: 'setup';
      readonly target: 'tools' | 'wordpress' | 'workspace' | 'jira';
      readonly hosting?: string;
      readonly label?: string;
      readonly siteUrl?: string | null;
      readonly siteId?: string | null;
    };
