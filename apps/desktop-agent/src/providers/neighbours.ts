// What connections need of other areas. `area.ts` joins each.

import type { JsonRecord, UnreadMembers } from '#shared/checks.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { ProviderCall, Transcript } from '#shared/providers/plan.ts';
import type { GenericApiConnection, NativeAction } from '#shared/providers/site-access.ts';
import type { McpToolResult, ProviderToolResult } from '#shared/providers/tools.ts';
import type { ContentImageAsset } from '#shared/publishing/contract.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import type { ApprovalPreview } from '#shared/turns/proposal.ts';
import type { PlannerFeedback, ProviderTurnContext } from './tasks/types.ts';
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

/** The programs that the AI writes for a service's API, of the `programs` area. */
export interface ApiPrograms {
  /** The known API that a service's name means. */
  dynamicApiConnectionMetadata(service: string): { readonly id: string; readonly label: string } | null;
  /** Null when no API applies. */
  executeDynamicApiGoal(
    request: Pick<ProviderTurnContext, 'activeUrl' | 'conversationMessages'> & {
      readonly goal: string;
      readonly service: string;
      readonly effect: string | null;
      readonly source?: unknown;
    },
    options: ApiProgramOptions,
  ): Promise<TaskExecution | null>;
}

export interface ApiProgramOptions extends ProviderTurnContext {
  /** With these the program runs against exactly that saved API. */
  readonly credential?: JsonRecord;
  readonly providerDefinition?: GenericApiConnection;
  /** No sign-in is begun for it. */
  readonly existingAccessOnly?: boolean;
}

export interface JiraProjects {
  listJiraProjects(route: { route: 'mcp'; source: string; provider: 'jira' }): Promise<TaskExecution | null>;
}

type LoadedDocument = Readonly<Record<'id' | 'path' | 'revision' | 'title' | 'body' | 'html', string>>;

/** The saved documents of the `publishing` area. What is gone, or an image that has changed, fails to load. */
export interface ContentDocuments {
  loadContentDocument(id: string): Promise<LoadedDocument>;
  saveContentDocument(input: JsonRecord): Promise<{ readonly id: string }>;
  loadContentImage(asset: UnreadMembers<ContentImageAsset>): Promise<Uint8Array>;
}

export type ContentCall = ProviderCall & { readonly source: unknown; readonly transcript?: Transcript };

/** What is special about a call that publishes a saved document or uploads one of its images. */
export interface ContentPublishing extends ContentDocuments {
  providerMediaContext(connection: ProviderConnection, source: unknown): JsonRecord | null;
  providerPublicationContext(connection: ProviderConnection, transcript: Transcript): JsonRecord | null;
  providerPublishingFeedback(call: ContentCall): PlannerFeedback | null;
  /** The upload that has to come before the call. */
  providerMediaPrerequisite(
    call: ContentCall,
  ): { readonly arguments: JsonRecord; readonly summary: string } | null;
  providerMediaFeedback(call: ContentCall): PlannerFeedback | null;
  providerPublishingReview(call: ContentCall): Pick<ApprovalPreview, 'fields' | 'document'>;
  /** The arguments as the user is shown them. */
  mediaApprovalBody(call: ContentCall): unknown;
  /** The arguments with the bytes of their image. */
  expandApprovedMediaArguments(call: ContentCall): Promise<JsonRecord>;
  /** Null when the call was no upload. */
  sourceAfterMediaUpload(call: ContentCall, result: McpToolResult): Promise<unknown>;
}
