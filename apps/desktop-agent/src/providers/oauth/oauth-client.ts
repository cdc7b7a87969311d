import { randomBytes } from 'node:crypto';
import type { FetchLike, OAuthClientProvider, OAuthDiscoveryState } from '@modelcontextprotocol/client';

import { BRAND_DOMAIN, BRAND_NAME } from '#shared/brand-config.ts';
import { listOf, membersOf, pick } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import { oauthRepairFetch } from '../client/repair-replies.ts';
import type { ConfiguredOAuthClient } from '../types.ts';
import type { OAuthRecords, ProviderOAuthRecord } from './oauth-records.ts';
import { mcpOAuthRegistrationFetch } from './registration-fetch.ts';
import type { DiscoverMcpOAuthRelay, McpOAuthRelay, RelayAttempt } from './relay.ts';

/**
 * A logger that writes nothing. The MCP client's warnings quote what a server answered, which belongs in no
 * log.
 */
export const SILENT_LOGGER = Object.freeze({ debug() {}, info() {}, warn() {}, error() {} });

const FIELDS_BY_SCOPE = {
  tokens: ['tokens'],
  client: ['clientInformation', 'clientInformationRedirectUrl'],
  verifier: ['codeVerifier'],
  discovery: ['discoveryState'],
} as const;

/** Answers the MCP client's OAuth driver for one session or one sign-in. */
export interface ProviderOAuthClient extends OAuthClientProvider {
  /** For every request of the driver. */
  readonly fetch: FetchLike;
  /** Null until the driver asks for a sign-in. */
  readonly authorizationUrl: string | null;
  /** Where the code comes through the hosted relay, and not to the loopback callback. */
  readonly relayAttempt: RelayAttempt | null;
  invalidateCredentials(scope: keyof typeof FIELDS_BY_SCOPE | 'all'): Promise<void>;
  updateRecord(fields: ProviderOAuthRecord): Promise<void>;
  /** Renews the grant if it can, else asks for a sign-in. */
  authorize(): Promise<'AUTHORIZED' | 'REDIRECT'>;
  exchangeCode(code: string, issuer: string | undefined): Promise<void>;
}

export interface OAuthClientOptions {
  readonly connection: ProviderConnection;
  /** The loopback callback of this launch. */
  readonly redirectUrl: string;
  readonly request: FetchLike;
  readonly records: OAuthRecords;
  /** It takes the place of a dynamic registration. */
  readonly configured: ConfiguredOAuthClient | null;
  readonly discoverMcpOAuthRelay: DiscoverMcpOAuthRelay;
  readonly onAuthorization: (state: string) => void;
}

export async function createProviderOAuthClient(options: OAuthClientOptions): Promise<ProviderOAuthClient> {
  const { connection, records, configured, onAuthorization } = options;
  const record = () => records.read(connection);
  const stored = await record();
  const mayUseRelay = connection.source === 'user_connected_site' && Boolean(connection.oauth) && !configured;
  // A client that was registered through the relay keeps that callback. Renewing its grant needs no relay.
  const relayedUrl =
    mayUseRelay && stored.clientInformationRedirectUrl?.startsWith('https://')
      ? stored.clientInformationRedirectUrl
      : null;

  let redirectUrl = relayedUrl ?? options.redirectUrl;
  let discoveryIssuer = stored.discoveryState?.authorizationServerUrl;
  let hostedFallbackAttempted = false;
  let relay: McpOAuthRelay | null = null;
  let relayAttempt: RelayAttempt | null = null;
  let stateValue: string | undefined;
  let codeVerifier: string | undefined;
  /** The client that the sign-in is for. A later sign-in may have registered another one. */
  let signInClient: Pick<ProviderOAuthRecord, 'clientInformation' | 'clientInformationRedirectUrl'> = {};
  let authorizationUrl: string | null = null;
  let completingAuthorization = false;

  /** The relay's callback, for authorisation servers that refuse one on the loopback interface. */
  async function enableHostedCallback(): Promise<string | null> {
    if (hostedFallbackAttempted || completingAuthorization || !mayUseRelay) return null;
    hostedFallbackAttempted = true;
    const found = await options.discoverMcpOAuthRelay();
    if (!found || !discoveryIssuer) return null;
    relay = found;
    redirectUrl = relay.callbackUrlFor(discoveryIssuer);
    return redirectUrl;
  }

  async function state(): Promise<string> {
    if (!stateValue) {
      if (relayedUrl && !relay && (await enableHostedCallback()) !== relayedUrl) {
        throw new Error('The connection service is unavailable. Try connecting again later.');
      }
      relayAttempt = (await relay?.start(redirectUrl)) ?? null;
      stateValue = relayAttempt?.state ?? randomBytes(24).toString('base64url');
    }
    await updateRecord({ state: stateValue });
    return stateValue;
  }

  /**
   * Changes the stored grant. A code that came under one hosted account never becomes a token under another.
   */
  function updateRecord(fields: ProviderOAuthRecord): Promise<void> {
    return records.update(connection, () => {
      relay?.assertCurrent();
      return fields;
    });
  }

  function noteIssuer(discovery: OAuthDiscoveryState | undefined): OAuthDiscoveryState | undefined {
    discoveryIssuer = discovery?.authorizationServerUrl;
    return discovery;
  }

  async function runDriver(exchange?: { authorizationCode: string; iss: string | undefined }) {
    const { auth } = await import('@modelcontextprotocol/client');
    return auth(client, { serverUrl: connection.endpoint, fetchFn: client.fetch, ...exchange }).catch(
      (error: unknown) => {
        const movedTo = otherPath(connection.endpoint, error);
        throw movedTo ? Object.assign(error as Error, { movedTo }) : error;
      },
    );
  }

  const client: ProviderOAuthClient = {
    sdkLogger: SILENT_LOGGER,
    fetch: mcpOAuthRegistrationFetch(oauthRepairFetch(options.request), {
      registrationEndpoint: stored.discoveryState?.authorizationServerMetadata?.registration_endpoint,
      onLoopbackRejected: enableHostedCallback,
    }),
    get authorizationUrl() {
      return authorizationUrl;
    },
    get relayAttempt() {
      return relayAttempt;
    },
    get redirectUrl() {
      return redirectUrl;
    },
    get clientMetadata() {
      const scope = connection.oauth?.scopes?.join(' ');
      return {
        client_name: BRAND_NAME,
        client_uri: `https://${BRAND_DOMAIN}`,
        redirect_uris: [redirectUrl],
        grant_types: ['authorization_code', 'refresh_token'],
        response_types: ['code'],
        token_endpoint_auth_method: configured?.token_endpoint_auth_method ?? 'none',
        ...(scope && { scope }),
      };
    },
    state,
    updateRecord,

    /**
     * The registered client. The loopback port changes between launches. A renewal names no callback, but a
     * sign-in needs a client for it.
     */
    async clientInformation() {
      if (configured) return configured;
      if (completingAuthorization) return signInClient.clientInformation;
      const { clientInformation, clientInformationRedirectUrl, tokens } = await record();
      const callbacks = [clientInformationRedirectUrl, ...listOf(membersOf(clientInformation).redirect_uris)];
      return tokens?.refresh_token || callbacks.includes(redirectUrl) ? clientInformation : undefined;
    },
    async saveClientInformation(clientInformation) {
      if (configured) return;
      const before = await record();
      if (before.tokens?.refresh_token && before.clientInformation?.client_id === clientInformation.client_id)
        return;
      await updateRecord({ clientInformation, clientInformationRedirectUrl: redirectUrl });
    },

    tokens: async () => (await record()).tokens,
    saveTokens: (tokens) =>
      updateRecord({
        tokens,
        authorizationEstablishedAt: new Date().toISOString(),
        ...(completingAuthorization && { ...signInClient, state: undefined }),
      }),

    // Its own goes first: the record has room for only the latest sign-in's.
    codeVerifier: async () => codeVerifier ?? (await record()).codeVerifier ?? '',
    saveCodeVerifier(verifier) {
      codeVerifier = verifier;
      return updateRecord({ codeVerifier });
    },

    discoveryState: async () => noteIssuer((await record()).discoveryState),
    saveDiscoveryState: (discovery) => updateRecord({ discoveryState: noteIssuer(discovery) }),

    invalidateCredentials: (scope) =>
      records.forget(
        connection,
        scope === 'all' ? Object.values(FIELDS_BY_SCOPE).flat() : FIELDS_BY_SCOPE[scope],
      ),

    async redirectToAuthorization(url) {
      if (completingAuthorization) throw new Error('Authorization could not be completed. Connect again.');
      const attemptState = stateValue ?? (await state());
      authorizationUrl = url.href;
      signInClient = pick(await record(), ['clientInformation', 'clientInformationRedirectUrl']);
      onAuthorization(attemptState);
    },

    authorize: () => runDriver(),
    async exchangeCode(authorizationCode, iss) {
      relay?.assertCurrent();
      completingAuthorization = true;
      try {
        await runDriver({ authorizationCode, iss });
      } finally {
        completingAuthorization = false;
      }
    },
  };
  return client;
}

/** The server that a sign-in is for, where the person has typed only its host. */
function otherPath(endpoint: string, error: unknown): string | undefined {
  const resource = /^Protected resource (\S+) does not match/.exec(errorMessage(error))?.[1] ?? '';
  const { origin, href } = new URL(endpoint);
  return href === `${origin}/` && URL.parse(resource)?.origin === origin ? resource : undefined;
}
