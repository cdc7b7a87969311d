/*
 * Checks the list of connected providers and defines how provider names and OAuth scopes are
 * compared or accepted. For each provider, id and aliases are claimed first, in sets that last for
 * the whole list, and then come access, OAuth and the financial flag. The checks throw at the
 * first fault and change nothing in the entries.
 */
import { isOneOf, isRecord, membersOf } from '../../checks.ts';
import { requireRecord, requireText, requireTextList, safeHttpsUrl } from './field-rules.ts';

const OAUTH_ADAPTERS = ['github', 'google_workspace', 'google_cloud'] as const;
export type OAuthAdapter = (typeof OAUTH_ADAPTERS)[number];

/** A reviewed connection to a provider's tool server. */
export interface ConnectedProvider {
  readonly id: string;
  readonly label: string;
  readonly aliases: readonly string[];
  readonly endpoint: string;
  readonly websiteUrl: string;
  /** Read and write unless it says otherwise. */
  readonly accessMode?: 'read_write' | 'read_only' | '' | null;
  /**
   * Must be present but may be empty, so a provider without such tools has to say so.
   */
  readonly readOnlyTools: readonly string[];
  readonly approvalRequiredTools?: readonly string[];
  readonly oauth?: {
    readonly adapter: OAuthAdapter;
    readonly scopes: readonly string[];
    readonly externalAuthorization: boolean;
  };
  /** Where the user creates the OAuth client that this provider wants of them. */
  readonly oauthClientSetup?: { readonly url: string };
  readonly financial: boolean;

  /** The members below come as the service wrote them: whoever reads one checks it. */
  readonly setupTool?: unknown;
  readonly queryCostGuard?: {
    readonly tool?: unknown;
    readonly dryRunArgument?: unknown;
    readonly maxEstimatedBytes?: unknown;
  };
  readonly api?: { readonly adapter: string; readonly aliases: readonly string[] };
}

export function requireConnectedProviders(
  providers: readonly unknown[],
): asserts providers is ConnectedProvider[] {
  const ids = new Set<string>();
  // One set for the whole list: an alias may not recur within a provider or in another one. Ids
  // and labels are not entered here.
  const aliases = new Set<string>();

  for (const provider of providers) {
    const members = membersOf(provider);
    requireText(members.id, 'connected provider id');
    // The trimmed id serves comparison and messages, so “ tracker ” collides with “tracker”; the
    // entry keeps its own spelling.
    const id = members.id.trim();
    if (ids.has(id)) throw new Error(`Duplicate connected provider id: ${id}`);
    ids.add(id);

    requireText(members.label, `connected provider ${id} label`);
    requireTextList(members.aliases, `connected provider ${id} aliases`);
    for (const alias of members.aliases) claimAlias(alias, aliases);
    requireAccess(members, id);
    requireOAuth(members, id);
    if (typeof members.financial !== 'boolean') {
      throw new Error(`Connected provider ${id} financial must be boolean.`);
    }
  }
}

/** Users type a provider's name as they like: names that differ only in case and punctuation are one. */
export function providerIdentity(name: string): string {
  // Lowercasing comes first, since the pattern would otherwise drop capitals. “Issue tracker” and
  // “issue-TRACKER” both become “issuetracker”. Letters outside a to z are dropped too, so a name
  // without any ASCII letter or digit becomes empty.
  return name.toLowerCase().replace(/[^a-z0-9]+/g, '');
}

function claimAlias(alias: string, taken: Set<string>): void {
  const identity = providerIdentity(alias);
  // An empty identity is refused, because all names made up of punctuation would otherwise be the
  // same one.
  if (!identity || taken.has(identity)) {
    throw new Error(`Duplicate or invalid connected provider alias: ${alias}`);
  }
  taken.add(identity);
}

function requireAccess(provider: Record<string, unknown>, id: string): void {
  safeHttpsUrl(provider.endpoint, `connected provider ${id} endpoint`);
  safeHttpsUrl(provider.websiteUrl, `connected provider ${id} websiteUrl`);
  // An empty text or `null` skips this check and leaves the default of read and write, as the type
  // allows.
  if (provider.accessMode && !isOneOf(provider.accessMode, ['read_write', 'read_only'])) {
    throw new Error(`Connected provider ${id} accessMode must be read_write or read_only.`);
  }
  requireTextList(provider.readOnlyTools, `connected provider ${id} readOnlyTools`, { mayBeEmpty: true });
  if (provider.approvalRequiredTools === undefined) return;
  requireTextList(provider.approvalRequiredTools, `connected provider ${id} approvalRequiredTools`, {
    mayBeEmpty: true,
  });
}

/**
 * A provider has either `oauth`, or oauthClientSetup for a client that the user creates, or
 * neither. Having both is an error.
 */
function requireOAuth({ oauth, oauthClientSetup }: Record<string, unknown>, id: string): void {
  if (oauth !== undefined) {
    requireRecord(oauth, `Connected provider ${id} oauth must be an object.`);
    if (!isOneOf(oauth.adapter, OAUTH_ADAPTERS)) throw new Error('Unsupported local OAuth adapter.');
    requireTextList(oauth.scopes, `connected provider ${id} oauth scopes`);
    // Checked one by one, because a scope with a space in it would read as two scopes once the
    // list is joined.
    if (!oauth.scopes.every(isOAuthScopeToken)) {
      throw new Error(
        `Execution policy connected provider ${id} oauth scope must use OAuth scope-token syntax.`,
      );
    }
    if (typeof oauth.externalAuthorization !== 'boolean') {
      throw new Error(`Connected provider ${id} oauth externalAuthorization must be boolean.`);
    }
  }

  if (oauthClientSetup === undefined) return;
  if (oauth !== undefined) throw new Error(`Connected provider ${id} cannot mix OAuth setup modes.`);
  // Anything but an object gives `undefined` here, so the URL check deals with a malformed setup
  // and a missing address alike.
  const url = isRecord(oauthClientSetup) ? oauthClientSetup.url : undefined;
  safeHttpsUrl(url, `connected provider ${id} OAuth setup URL`);
}

/** Whether a text may stand in the space-separated scope list of an OAuth request. */
export function isOAuthScopeToken(value: unknown): value is string {
  // The ranges cover printable ASCII except space (20), double quote (22) and backslash (5c), and
  // the `+` demands at least one character.
  return typeof value === 'string' && /^[\x21\x23-\x5b\x5d-\x7e]+$/.test(value);
}
