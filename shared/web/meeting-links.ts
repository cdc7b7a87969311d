// Which addresses lead into a video meeting.
import { textOf } from '../checks.ts';
import { isWithinDomain, plainHostname } from './web-url.ts';

const HOSTS = String.raw`meet\.google\.com|(?:[\w-]+\.)*zoom\.us|teams\.microsoft\.com|teams\.live\.com|(?:[\w-]+\.)*webex\.com`;
const MEETING_HOST = new RegExp(`^(?:www\\.)?(?:${HOSTS})$`);
const LINK = new RegExp(`(?:https://|(?<![\\w./@-])(?:www\\.)?(?:${HOSTS})/)[^\\s<>"']+`, 'gi');

export function isAllowedMeetingHost(hostname: unknown): boolean {
  return MEETING_HOST.test(textOf(hostname).toLowerCase());
}

/** The join link that an address is, or that Google's redirect leads to. */
export function normalizeMeetingJoinUrl(value: unknown): string | null {
  const url = URL.parse(textOf(value).trim());
  if (!url) return null;
  if (url.pathname === '/url' && isWithinDomain(plainHostname(url), 'google.com')) {
    return normalizeMeetingJoinUrl(url.searchParams.get('q') || url.searchParams.get('url'));
  }
  return url.protocol === 'https:' && isAllowedMeetingHost(url.hostname) ? url.href : null;
}

/** The first join link in the texts, written with its scheme or without. */
export function meetingJoinUrlFromText(...texts: readonly unknown[]): string | null {
  for (const text of texts) {
    for (const [run] of textOf(text).matchAll(LINK)) {
      const address = run.replace(/[),.;\]]+$/, '');
      const link = normalizeMeetingJoinUrl(/^https:/i.test(address) ? address : `https://${address}`);
      if (link) return link;
    }
  }
  return null;
}
