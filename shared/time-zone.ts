/**
 * Whether a name can mean only one time zone: "Europe/London", or UTC. Platforms also take abbreviations and settle on
 * one of their meanings: for them "BST" is Bangladesh, whatever a person in London meant.
 */
export function isTimeZoneName(name: string): boolean {
  if (!/\/|^(?:UTC|GMT)$/i.test(name)) return false;
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone: name }));
  } catch {
    return false;
  }
}
