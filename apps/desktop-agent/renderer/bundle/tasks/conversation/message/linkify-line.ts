const ADDRESS = /https?:\/\/[^\s<>"']+/gi;
const CLOSING_MARKS = /[),.:;!?]+$/;
const LONGEST_LABEL = 52;

export interface MessageLink {
  readonly href: string;
  readonly label: string;
}

/** A line of what the user typed, with its web addresses as links. */
export function linkifyMessageLine(line: string): (string | MessageLink)[] {
  const parts: (string | MessageLink)[] = [];
  let end = 0;
  for (const { 0: found, index } of line.matchAll(ADDRESS)) {
    const address = found.replace(CLOSING_MARKS, '');
    const url = URL.parse(address);
    if (!url) continue;
    parts.push(line.slice(end, index), { href: address, label: labelOf(url) });
    end = index + address.length;
  }
  parts.push(line.slice(end));
  return parts.filter((part) => part !== '');
}

function labelOf({ host, pathname }: URL): string {
  const label = host.replace(/^www\./, '') + (pathname === '/' ? '' : pathname);
  return label.length > LONGEST_LABEL ? `${label.slice(0, LONGEST_LABEL - 3)}…` : label;
}
