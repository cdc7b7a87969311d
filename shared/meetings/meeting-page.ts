import { isAllowedMeetingHost } from '../web/meeting-links.ts';

/** Whether an address is a page of one of the web meeting services that notes can be taken in. */
export function supportedMeetingPageUrl(address: string): boolean {
  const url = URL.parse(address);
  return url?.protocol === 'https:' && isAllowedMeetingHost(url.hostname);
}
