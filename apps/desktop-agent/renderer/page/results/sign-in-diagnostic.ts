/*
 * Recognises text that was scraped from a sign-in page and replaces it with a request to sign in.
 * Detection needs either a provider's sign-in key or a page title together with a known host; the
 * service found then fills the request, and other text is only trimmed.
 */
import { textOf } from '#shared/checks.ts';
import { brandText } from '../utilities/brand-text.ts';

export type SignInService = 'Google' | 'Microsoft' | 'Atlassian' | '';

const GOOGLE = 'accounts.google.com';
const MICROSOFT_WORK = 'login.microsoftonline.com';
const MICROSOFT_PERSONAL = 'login.live.com';
const ATLASSIAN = 'id.atlassian.com';

/**
 * Both patterns are written in lower case without the i flag, so they rely on the text being
 * lowered before the search.
 */
const SIGN_IN_KEY = /\b(\w+_sign_in_(?:url|available))\s*:/g;
const PROVIDER = /google|gmail|microsoft|jira|atlassian/;
const PAGE_TITLE = /\bpage_title\s*:/;

/** The service whose sign-in page was read as if it were the answer, or the empty text for everything else. */
export function authenticationDiagnosticService(value: unknown): SignInService {
  const text = textOf(value).trim().toLowerCase();
  const names = (...hosts: string[]) => hosts.some((host) => text.includes(host));
  const isKeyed = [...text.matchAll(SIGN_IN_KEY)].some(([, key]) => PROVIDER.test(textOf(key)));
  // The personal Microsoft host is left out here. It cannot make a page count by itself, but it
  // helps to name the service once something else has.
  const isSignInPage = PAGE_TITLE.test(text) && names(GOOGLE, MICROSOFT_WORK, ATLASSIAN);
  if (!isKeyed && !isSignInPage) return '';
  // The order settles texts that name several hosts: Microsoft comes before Atlassian, and Google
  // is what remains.
  if (names(MICROSOFT_WORK, MICROSOFT_PERSONAL)) return 'Microsoft';
  return names(ATLASSIAN) ? 'Atlassian' : 'Google';
}

export function userFacingAssistantMessage(value: unknown): string {
  const service = authenticationDiagnosticService(value);
  return service ? signInRequest(service) : textOf(value).trim();
}

export function signInRequest(service: string): string {
  return brandText(`Sign in to ${service} in the open browser, then tell {{BRAND_NAME}} to continue.`);
}
