/** Where this runtime takes back a sign-in at a connected service. */
const CALLBACK_HOSTS = ['127.0.0.1', 'localhost'];

/** Whether the text is the address of a sign-in under way, which lets in whoever opens it. */
export function isAuthorizationAddress(text: string): boolean {
  const url = URL.parse(text);
  if (!url) return false;
  const { hostname, pathname, searchParams: query } = url;
  if (hostname === 'accounts.google.com' && pathname.toLowerCase().includes('oauth')) return true;
  if (CALLBACK_HOSTS.includes(hostname) && pathname.startsWith('/api/connections/')) {
    return query.has('code') || query.has('state');
  }
  return query.get('response_type') === 'code' && query.has('client_id') && query.has('state');
}
