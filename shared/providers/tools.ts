// What listing and calling a provider's tools gives, after it was cleaned.
import type { JsonRecord } from '../checks.ts';

/** Stands in a tool's arguments for the content that goes into the app, or with `.member` for a part of it. */
export const SOURCE = '$source';

export interface ProviderToolDescriptor {
  readonly name: string;
  readonly title: string | null;
  readonly description: string;
  readonly inputSchema: JsonRecord;
  readonly outputSchema?: JsonRecord;
  /** What the server claims. Empty when it said nothing. */
  readonly annotations: {
    readonly readOnlyHint?: boolean;
    readonly destructiveHint?: boolean;
    readonly idempotentHint?: boolean;
    readonly openWorldHint?: boolean;
  };
}

export interface McpToolResult {
  readonly isError: boolean;
  readonly content: readonly McpContent[];
  readonly structuredContent: JsonRecord | null;
  /** Kept for the person to see. Its content only says that there is one. */
  readonly picture?: KeptPicture;
}

export interface KeptPicture {
  readonly assetId: string;
  readonly width: number;
  readonly height: number;
}

export type McpContent =
  | { readonly type: 'text'; readonly text: string }
  | {
      readonly type: 'resource_link';
      readonly name: string;
      readonly description?: string;
      /** Of any scheme: many servers name what they hold by one of their own. */
      readonly uri: string;
    };

/** A sign-in that the user has yet to go through. */
export interface SignInLink {
  readonly authorizationUrl?: string | null;
  /** In a tab of ours, or in the system's browser. */
  readonly authorizationMode?: 'browser' | 'external';
  /** What the user types at the provider to let this device in. */
  readonly userCode?: string;
  readonly authorizationExpiresAt?: number;
}

/**
 * The outcome of a listing, a call or the start of a sign-in. Read it in this order: `reconnectRequired` or
 * `unauthorized`, then `authorizationUrl`, then `result` or `tools`.
 */
export interface ProviderToolResult extends SignInLink {
  /** There is no usable grant. */
  readonly unauthorized?: boolean;
  /** There was one, and it no longer works. */
  readonly reconnectRequired?: boolean;
  /** No sign-in is needed. */
  readonly authorized?: boolean;
  readonly result?: McpToolResult;
  readonly tools?: readonly ProviderToolDescriptor[];
  readonly server?: { readonly name: string; readonly version: string } | null;
  /** What the server itself says of its tools, such as the unit of its prices. Data, and no rule of ours. */
  readonly aboutApp?: string;

  // Of Google's servers only, which share the one Google grant.
  readonly ok?: boolean;
  readonly unavailable?: boolean;
  readonly reason?: string;
  readonly message?: string;
  readonly needsLogin?: boolean;
  readonly needsUserInput?: boolean;
  readonly permissions?: readonly string[];
  readonly accountEmail?: string | null;
}

export interface ProviderPreferences {
  readonly projectId?: string;
  readonly datasetId?: string;
}

export interface ProviderConnectionStatus {
  readonly ok: true;
  /** Its label. */
  readonly provider: string;
  readonly configured: boolean;
  readonly connected: boolean;
  readonly preferences: ProviderPreferences;
  readonly updatedAt?: string | null;
  readonly sharedConnection?: 'google_workspace';
  readonly email?: string | null;
  readonly permissions?: unknown;
}

export type ProviderDisconnection =
  | {
      readonly ok: true;
      readonly provider: string;
      readonly connected: false;
      /** Where the user can also withdraw the access at the provider. */
      readonly revokeUrl?: string;
    }
  | { readonly ok: false; readonly needsUserInput: true; readonly message: string };

/** What the user may pick for an input of a tool. */
export interface InputChoices {
  readonly field: string;
  readonly choices: readonly InputChoice[];
}

export interface InputChoice {
  readonly value: string;
  readonly label: string;
  readonly description: string;
}
