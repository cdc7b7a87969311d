import type { SavedLogin } from '../records.ts';

/** The saved logins as a file that other password managers import, and this one too. */
export function passwordCsv(logins: readonly SavedLogin[]): string {
  const quoted = (text: string) => `"${text.replaceAll('"', '""')}"`;
  const rows = logins.map(({ origin, username, password }) =>
    [new URL(origin).host, origin, username, password].map(quoted).join(','),
  );
  return ['name,url,username,password', ...rows].join('\r\n');
}
