import { isAllowedMeetingHost } from '../web/meeting-links.ts';

/** Whether an address is a page of one of the web meeting services that notes can be taken in. */
export function supportedMeetingPageUrl(address: string): boolean {
  return meetingOf(address) !== '';
}

/** Names the meeting that a page is of; empty for any other page. The query only says how somebody came to it. */
export function meetingOf(address: string): string {
  const url = URL.parse(address);
  return url?.protocol === 'https:' && isAllowedMeetingHost(url.hostname) ? url.origin + url.pathname : '';
}
