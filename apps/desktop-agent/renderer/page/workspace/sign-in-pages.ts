// Signing in on a website's own pages.
import { isOneOf } from '#shared/checks.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';

const SIGN_IN_HOST = /^(?:accounts|login|auth|oauth|signin)(?:\.|$)/i;
const SIGN_IN_WORD = /(?:^|[/_?#-])(?:oauth|authenticate|authentication|(?:sign|log)[/_-]?in)(?:$|[/_?#=-])/i;
const SIGN_IN_TITLE = /\b(?:sign in|log ?in|authentication)\b/i;

const SERVICES: readonly (readonly [name: string, host: RegExp])[] = [
  ['Google', /(?:^|\.)google\.com$/],
  ['Microsoft', /(?:^|\.)microsoft\.com$|\.microsoftonline\.com$/],
  ['Atlassian', /(?:^|\.)atlassian\.com$/],
];

/** Whether a task waits until the user has signed in to a website, and not for leave to use an account. */
export function isPageSignIn(execution: Partial<TaskExecution> | null | undefined): boolean {
  return isOneOf(execution?.reason, ['browser_login_required', 'jira_login_required']);
}

/** The task waits for leave to use a connected app, which its answer's own button asks for. */
export function isAppSignIn(execution: Partial<TaskExecution> | null | undefined): boolean {
  return isOneOf(execution?.reason, ['provider_login_required', 'provider_authentication_required']);
}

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
