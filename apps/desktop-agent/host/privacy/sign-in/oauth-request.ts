import { hasUserInfo, parseWebUrl } from '#shared/web/web-url.ts';

const RESPONSE_TYPES = ['code', 'token', 'id_token'];

/** Where a sign-in returns to. */
export interface ReturnLocation {
  readonly origin: string;
  readonly pathname: string;
  readonly query: readonly (readonly [key: string, value: string])[];
}

export interface OauthRequest {
  readonly origin: string;
  readonly callback: ReturnLocation;
  readonly state: string | undefined;
}

/** Addresses that may take part in a sign-in: of the web, and without a login of their own. */
export function webUrl(value: string): URL | undefined {
  const url = parseWebUrl(value);
  return url && !hasUserInfo(url) ? url : undefined;
}

/** Recognises the address by which a site asks a provider to sign the person in. */
export function oauthRequest(value: string): OauthRequest | undefined {
  const url = webUrl(value);
  const query = url?.searchParams;
  const callback = webUrl(query?.get('redirect_uri') ?? '');
  const types = (query?.get('response_type') ?? '').split(' ');
  if (!url || !query?.get('client_id') || !callback || !types.every((type) => RESPONSE_TYPES.includes(type)))
    return undefined;
  const { origin, pathname, searchParams } = callback;
  return {
    origin: url.origin,
    callback: { origin, pathname, query: [...searchParams] },
    state: query.get('state') ?? undefined,
  };
}

export function isReturnLocation(callback: ReturnLocation | undefined, value: string): boolean {
  const url = webUrl(value);
  return (
    url !== undefined &&
    url.origin === callback?.origin &&
    url.pathname === callback.pathname &&
    callback.query.every(([key, expected]) => url.searchParams.get(key) === expected)
  );
}

/** Whether the provider has sent the person back, with the state that it was given. */
export function isCallbackReached(
  callback: ReturnLocation | undefined,
  expectedState: string | undefined,
  value: string,
): boolean {
  if (!isReturnLocation(callback, value)) return false;
  if (expectedState === undefined) return true;
  const { searchParams, hash } = new URL(value);
  const state = searchParams.get('state') ?? new URLSearchParams(hash.slice(1)).get('state');
  return state === expectedState;
}
