import { isFilledText, textOf } from '#shared/checks.ts';
import type { ProviderDirectory } from '../types.ts';
import type { OAuthRecords } from './oauth-records.ts';

export type McpOAuthClientSetup = ReturnType<typeof createMcpOAuthClientSetup>;

/** Sets up an OAuth client that the user has registered with a reviewed provider which accepts no other. */
export function createMcpOAuthClientSetup({
  redirectUrl,
  records,
  directory,
}: {
  readonly redirectUrl: string;
  readonly records: OAuthRecords;
  readonly directory: Pick<ProviderDirectory, 'bundledProviderConnectionForEndpoint'>;
}) {
  function providerAt(endpoint: string) {
    const connection = directory.bundledProviderConnectionForEndpoint(endpoint);
    if (!connection?.oauthClientSetup)
      throw new Error('This provider does not offer registered OAuth client setup.');
    return { connection, setupUrl: connection.oauthClientSetup.url };
  }

  return Object.freeze({
    /** Whether a client is set up. One that was registered for another port's callback does not count. */
    async status(endpoint: string) {
      const { connection, setupUrl } = providerAt(endpoint);
      const { clientInformation: client, clientInformationRedirectUrl } = await records.read(connection);
      const configured =
        Boolean(client?.client_id && client.client_secret) && clientInformationRedirectUrl === redirectUrl;
      return { configured, redirectUrl, setupUrl };
    },

    async save(endpoint: string, clientId: unknown, clientSecret: unknown) {
      const { connection } = providerAt(endpoint);
      const clientInformation = {
        client_id: textOf(clientId).trim(),
        client_secret: textOf(clientSecret).trim(),
        token_endpoint_auth_method: 'client_secret_post',
      };
      if (
        !isFilledText(clientInformation.client_id, 2048) ||
        !isFilledText(clientInformation.client_secret, 4096)
      ) {
        throw new Error('Enter the OAuth client ID and secret from the provider.');
      }
      await records.update(connection, {
        clientInformation,
        clientInformationRedirectUrl: redirectUrl,
        tokens: undefined,
        state: undefined,
        codeVerifier: undefined,
        discoveryState: undefined,
      });
      return { configured: true } as const;
    },
  });
}
