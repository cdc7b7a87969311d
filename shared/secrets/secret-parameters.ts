// What counts as a secret in a web address.

/** Whoever has one of these is signed in. */
const SIGN_IN_TOKENS = ['access_token', 'id_token', 'refresh_token'];
/** The address of a page that somebody shared may have one of these too, and leads nowhere without it. */
const SECRETS = [...SIGN_IN_TOKENS, 'auth', 'code', 'otp', 'password', 'secret', 'token'];

/** Takes the secrets out of the query and the fragment. `toReturn` leaves what it takes to open the page again. */
export function removeSecretParameters(url: URL, { toReturn = false } = {}): void {
  const secrets = toReturn ? SIGN_IN_TOKENS : SECRETS;
  const isSecret = (key: string) => secrets.includes(key.toLowerCase());
  for (const key of [...url.searchParams.keys()]) if (isSecret(key)) url.searchParams.delete(key);
  if (url.hash) url.hash = withoutSecretPairs(url.hash.slice(1), isSecret);
}

/** A fragment may be a list of pairs, or a path with such a list behind it. A bare word is only a place on the page. */
function withoutSecretPairs(fragment: string, isSecret: (key: string) => boolean): string {
  const holdsSecret = (pair: string) =>
    pair.includes('=') && [...new URLSearchParams(pair).keys()].some(isSecret);
  const [, path = '', list = ''] = /^([^?=]*\?)?(.*)$/s.exec(fragment) ?? [];
  const pairs = list.split('&');
  const kept = pairs.filter((pair) => !holdsSecret(pair));
  if (kept.length === pairs.length) return fragment;
  return kept.length > 0 ? `${path}${kept.join('&')}` : path.slice(0, -1);
}
