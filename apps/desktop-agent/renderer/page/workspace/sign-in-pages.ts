// What an address and a title say about signing in.
import { isWebUrl } from '#shared/tabs/addresses.ts';

const SIGN_IN_HOST = /^(?:accounts|login|auth|oauth|signin)(?:\.|$)/i;
const SIGN_IN_WORD = /(?:^|[/_?#-])(?:oauth|authenticate|authentication|(?:sign|log)[/_-]?in)(?:$|[/_?#=-])/i;
const SIGN_IN_TITLE = /\b(?:sign in|log ?in|authentication)\b/i;

const SERVICES: readonly (readonly [name: string, host: RegExp])[] = [
  ['Google', /(?:^|\.)google\.com$/],
  ['Microsoft', /(?:^|\.)microsoft\.com$|\.microsoftonline\.com$/],
  ['Atlassian', /(?:^|\.)atlassian\.com$/],
];

/** Whether the user may still be signing in. What is no web page counts, too: nothing says that they are done. */
export function browserPageLooksLikeAuthentication(address: string, title = ''): boolean {
  const url = isWebUrl(address.trim()) ? URL.parse(address) : null;
  if (!url) return true;
  const { hostname, pathname, search, hash } = url;
  return (
    SIGN_IN_HOST.test(hostname) ||
    SIGN_IN_WORD.test(hostname + pathname + search + hash) ||
    SIGN_IN_TITLE.test(title)
  );
}

export function authenticationServiceForBrowserUrl(address: string): string {
  const host = URL.parse(address)?.hostname ?? '';
  return SERVICES.find(([, pattern]) => pattern.test(host))?.[0] ?? 'the site';
}
