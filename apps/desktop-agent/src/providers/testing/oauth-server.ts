import { generateKeyPairSync } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import Provider, { errors } from 'oidc-provider';
import { CookieJar } from 'tough-cookie';

import type { TestInternet } from './test-internet.ts';

export const SCOPE = 'notes';
/** What a server may ask for later. */
export const WIDER_SCOPE = 'notes.write';

export type OAuthServer = ReturnType<typeof serveOAuth>;

/** A real, strict authorisation server: dynamic registration, PKCE, and refresh tokens that work once. */
export function serveOAuth(
  internet: TestInternet,
  { host = 'login.example.com', refusesLoopback = false } = {},
) {
  const issuer = `https://${host}`;
  const key = generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey.export({ format: 'jwk' });
  const provider = new Provider(issuer, {
    jwks: { keys: [key] },
    cookies: { keys: ['test'] },
    clientDefaults: { id_token_signed_response_alg: 'ES256' },
    scopes: ['openid', 'offline_access', SCOPE, WIDER_SCOPE],
    features: {
      devInteractions: { enabled: false },
      registration: { enabled: true },
      resourceIndicators: {
        enabled: true,
        getResourceServerInfo: () => ({ scope: `${SCOPE} ${WIDER_SCOPE}` }),
      },
    },
    extraClientMetadata: {
      properties: ['policy'],
      validator(_context, _name, _value, { redirect_uris = [] }) {
        if (refusesLoopback && redirect_uris.some((uri) => uri.startsWith('http:')))
          throw new errors.InvalidClientMetadata('HTTPS only');
      },
    },
    findAccount: (_context, accountId) => ({ accountId, claims: () => ({ sub: accountId }) }),
    issueRefreshToken: () => true,
    rotateRefreshToken: true,
    ttl: { AccessToken: 3600, RefreshToken: 3600, Grant: 3600, Interaction: 3600, Session: 3600 },
  });
  provider.proxy = true;

  const grantIds: string[] = [];
  const accessTokens = new Set<string>();
  /** Every token that it has given out. */
  const secrets: string[] = [];
  /** The `grant_type` of each token request that it granted. */
  const granted: string[] = [];
  provider.on('grant.success', ({ body, oidc }) => {
    const { access_token, refresh_token } = body as { access_token: string; refresh_token: string };
    accessTokens.add(access_token);
    secrets.push(access_token, refresh_token);
    granted.push(String(oidc.params?.grant_type));
  });

  async function decide(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.url?.endsWith('?deny'))
      return provider.interactionFinished(request, response, { error: 'access_denied' });
    const { params } = await provider.interactionDetails(request, response);
    const grant = new provider.Grant({ accountId: 'ada', clientId: String(params.client_id) });
    grant.addOIDCScope(String(params.scope));
    grant.addResourceScope(String(params.resource), String(params.scope));
    const grantId = await grant.save();
    grantIds.push(grantId);
    await provider.interactionFinished(request, response, {
      login: { accountId: 'ada' },
      consent: { grantId },
    });
  }

  const answer = provider.callback();
  internet.serve(host, (request, response) =>
    request.url?.startsWith('/interaction/') ? decide(request, response) : answer(request, response),
  );

  return {
    issuer,
    secrets,
    granted,
    accepts: (token: string) => accessTokens.has(token),
    expireAccessTokens: () => accessTokens.clear(),
    /** As when the user withdraws the access at the provider. */
    async revoke() {
      accessTokens.clear();
      for (const id of grantIds.splice(0)) await (await provider.Grant.find(id))?.destroy();
    },
    /** Goes through a sign-in as a browser would, and gives the callback that it is sent to without asking it. */
    async signIn(authorizationUrl: unknown, decision: 'allow' | 'deny' = 'allow'): Promise<URL> {
      const jar = new CookieJar();
      let url = new URL(String(authorizationUrl));
      while (url.host === host) {
        if (url.pathname.startsWith('/interaction/')) url.search = decision;
        const response = await fetch(url, {
          redirect: 'manual',
          headers: { cookie: await jar.getCookieString(url.href) },
        });
        for (const cookie of response.headers.getSetCookie()) await jar.setCookie(cookie, url.href);
        const text = await response.text();
        const location = response.headers.get('location');
        if (!location) throw new Error(`The sign-in ended with ${response.status}: ${text}`);
        url = new URL(location, url);
      }
      return url;
    },
  };
}
