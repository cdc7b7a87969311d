const PROTECTED_HOSTS = [
  'accounts.google.com',
  'login.microsoftonline.com',
  'login.live.com',
  'appleid.apple.com',
  'idmsa.apple.com',
];

/** Whether an address is on the sign-in host of a large identity provider, where nothing of ours may listen. */
export function isProtectedAuthenticationUrl(value: unknown): boolean {
  const host = URL.parse(String(value ?? ''))?.hostname ?? '';
  return PROTECTED_HOSTS.includes(host.toLowerCase().replace(/\.$/, ''));
}
