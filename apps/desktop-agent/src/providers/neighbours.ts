// What connections need of other areas. `area.ts` joins each; a `no…` stands in until that area offers it.
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { NativeAction } from '#shared/providers/site-access.ts';
import type { ProviderToolResult } from '#shared/providers/tools.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import type { ProviderCallOptions } from './types.ts';

/** An outcome as Google's server gave it: the client cleans its tools and its result. */
export interface UncleanedToolResult extends Omit<ProviderToolResult, 'tools' | 'result'> {
  readonly tools?: readonly unknown[];
  readonly result?: unknown;
}

/** Google's own servers, which all use the one grant that the `integrations` area keeps. */
export interface GoogleProviderAccess {
  isGoogleWorkspaceMcpConnection(connection: ProviderConnection): boolean;
  /** Null for any other connection. */
  prepareGoogleWorkspaceMcpAuthorization(
    connection: ProviderConnection,
    tool: string | null,
    options: ProviderCallOptions & { readonly forceAuthorization?: boolean },
  ): Promise<(ProviderToolResult & { readonly token?: string }) | null>;
  listGoogleWorkspaceMcpTools(
    connection: ProviderConnection,
    options: ProviderCallOptions,
  ): Promise<UncleanedToolResult>;
  /** Keeps the journal of writes itself. */
  callGoogleWorkspaceMcpTool(
    connection: ProviderConnection,
    tool: string,
    args: unknown,
    options: ProviderCallOptions,
  ): Promise<UncleanedToolResult>;
  listGoogleDriveTools(options: ProviderCallOptions): Promise<ProviderToolResult>;
  callGoogleDriveTool(tool: string, args: unknown, options: ProviderCallOptions): Promise<ProviderToolResult>;
  googleCalendarApiStatus(): Promise<{
    readonly configured: boolean;
    readonly connected: boolean;
    readonly email?: string | null;
    readonly permissions?: unknown;
  }>;
  disconnectGoogleWorkspaceConnection(): Promise<{ readonly ok: boolean }>;
}

/** What the `skills` area has from the signed catalog. */
export interface ProviderCatalog {
  ensureCatalogProvider(
    service: string,
    options?: { readonly installedOnly?: boolean },
  ): Promise<ProviderConnection | null>;
  listDownloadedProviderConnections(): Promise<readonly ProviderConnection[]>;
  /** The usable skills, in the registry's order. */
  loadSkills(): Promise<readonly SkillManifest[]>;
}

/** The blogs that the `publishing` area keeps. */
export interface WordpressBlogs {
  listWordpressConnections(): Promise<readonly WordpressBlog[]>;
  deleteWordpressConnection(id: string): Promise<unknown>;
}

export interface WordpressBlog {
  readonly id: string;
  readonly label: string;
  readonly hosting: string;
  readonly siteUrl?: string | null;
  readonly siteId?: string | null;
}

/** Adapters of our own that serve a service in place of a connection: Codex, and publishing to WordPress. */
export type NativeAdapters = {
  readonly [Action in NativeAction]?: (task: PlannedTask) => Promise<TaskExecution>;
};

export const noWordpressBlogs: WordpressBlogs = Object.freeze({
  listWordpressConnections: async () => [],
  deleteWordpressConnection: async () => {},
});

export const noNativeAdapters: NativeAdapters = Object.freeze({});
