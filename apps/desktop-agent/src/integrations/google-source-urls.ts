import { SITE_URL_HOSTS } from '#shared/policy/site-url-contract.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';

/** Whether the address is one of the mailbox in the browser. */
export function isGmailSourceUrl(value: unknown): boolean {
  const url = parseSecureUrl(value);
  return url?.hostname === SITE_URL_HOSTS.gmailInbox && url.pathname.startsWith('/mail/');
}
