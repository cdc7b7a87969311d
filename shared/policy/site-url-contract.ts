import { isRecord } from '../checks.ts';

/** The outside pages that the product opens, each pinned to its host: the service may only choose the page. */
export const SITE_URL_HOSTS = Object.freeze({
  webSearch: 'www.google.com',
  atlassianHome: 'home.atlassian.com',
  atlassianAdmin: 'admin.atlassian.com',
  atlassianApiTokens: 'id.atlassian.com',
  googleWorkspaceAdminUsers: 'admin.google.com',
  slackHome: 'app.slack.com',
  // Leads everyone to the administration of their own workspace.
  slackAdmin: 'my.slack.com',
  calendarAgenda: 'calendar.google.com',
  calendarEventCreate: 'calendar.google.com',
  calendarLogin: 'accounts.google.com',
  chartmogulReports: 'app.chartmogul.com',
  gmailInbox: 'mail.google.com',
  mercuryTransfer: 'app.mercury.com',
  spotifyHome: 'open.spotify.com',
  spotifySearch: 'open.spotify.com',
  stripeBalance: 'dashboard.stripe.com',
  stripePayments: 'dashboard.stripe.com',
  youtubeMusicHome: 'music.youtube.com',
  youtubeMusicSearch: 'music.youtube.com',
  calendarHome: 'calendar.google.com',
  docsHome: 'docs.google.com',
  driveHome: 'drive.google.com',
  googleCloudConsole: 'console.cloud.google.com',
  stripeHome: 'dashboard.stripe.com',
  gmailHome: 'gmail.com',
});

export type SiteUrlKey = keyof typeof SITE_URL_HOSTS;
export type SiteUrls = { readonly [Key in SiteUrlKey]?: string };

const KNOWN_HOSTS: ReadonlySet<string> = new Set(Object.values(SITE_URL_HOSTS));

export function validateSiteUrls(value: unknown): SiteUrls {
  if (!isRecord(value)) throw new Error('Invalid navigation policy.');
  const known = Object.entries(value).filter(([key]) => Object.hasOwn(SITE_URL_HOSTS, key));
  return Object.fromEntries(known.map(([key, address]) => [key, siteUrl(key as SiteUrlKey, address)]));
}

function siteUrl(key: SiteUrlKey, address: unknown): string {
  const url = new URL(String(address));
  if (url.hostname !== SITE_URL_HOSTS[key] || !isPlainHttps(url)) {
    throw new Error('Navigation origin is not installed.');
  }
  // A sign-in page forwards to the address it is given, so that must be one of ours too.
  for (const parameter of url.searchParams.values()) {
    if (!/^https?:\/\//i.test(parameter)) continue;
    const nested = new URL(parameter);
    if (!KNOWN_HOSTS.has(nested.hostname) || !isPlainHttps(nested)) {
      throw new Error('Untrusted nested navigation URL.');
    }
  }
  return url.href;
}

function isPlainHttps({ protocol, username, password, port }: URL): boolean {
  return protocol === 'https:' && !username && !password && !port;
}
