import { isWithinDomain } from '../web/web-url.ts';

const MEETING_HOSTS = ['meet.google.com', 'teams.microsoft.com', 'teams.live.com'];
const MEETING_DOMAINS = ['zoom.us', 'webex.com'];

/** Whether an address is a page of one of the web meeting services that notes can be taken in. */
export function supportedMeetingPageUrl(address: string): boolean {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:') return false;
  const { hostname } = url;
  return (
    MEETING_HOSTS.includes(hostname) || MEETING_DOMAINS.some((domain) => isWithinDomain(hostname, domain))
  );
}
