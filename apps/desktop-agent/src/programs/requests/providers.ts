// The web APIs that a program may reach, and the session that holds the secret for one.
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { GooglePermission } from '#shared/integrations/google.ts';
import { SITE_URL_HOSTS } from '#shared/policy/site-url-contract.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import { createJiraApiSession, JIRA_API_PREFIX, type JiraApiSession } from '../../integrations/contract.ts';

export interface ProviderDefinition {
  readonly id: string;
  readonly label: string;
  /** Empty for Jira, whose credential names the site. */
  readonly baseUrl: string;
  /** A page on one of these hosts, or under it, means this provider. */
  readonly domains: readonly string[];
  readonly pathPrefixes: readonly string[];
  /** Prefixes that another origin serves. */
  readonly pathOrigins?: Readonly<Record<string, string>>;
  readonly oauthPermissions?: { readonly read: GooglePermission; readonly write: GooglePermission };
  /** What the planner is told of the API. */
  readonly apiContext?: JsonRecord;
}

export interface ProviderSession extends ProviderDefinition {
  readonly domain: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly accessToken: string;
  /** Jira's own client keeps its secret. */
  readonly jira?: JiraApiSession;
}

const GOOGLE_APIS = 'https://www.googleapis.com';

export const PROVIDERS: readonly ProviderDefinition[] = [
  {
    id: 'gmail',
    label: 'Gmail',
    baseUrl: 'https://gmail.googleapis.com',
    domains: [SITE_URL_HOSTS.gmailInbox],
    pathPrefixes: ['/gmail/v1/'],
    oauthPermissions: { read: 'gmail_read', write: 'gmail_manage' },
  },
  {
    id: 'google_drive',
    label: 'Google Drive, Docs, and Sheets',
    baseUrl: GOOGLE_APIS,
    domains: [SITE_URL_HOSTS.driveHome, SITE_URL_HOSTS.docsHome],
    pathPrefixes: ['/drive/v3/', '/upload/drive/v3/', '/v1/documents/', '/v4/spreadsheets/'],
    pathOrigins: {
      '/v1/documents/': 'https://docs.googleapis.com',
      '/v4/spreadsheets/': 'https://sheets.googleapis.com',
    },
    oauthPermissions: { read: 'drive', write: 'drive_manage' },
  },
  {
    id: 'google_calendar',
    label: 'Google Calendar',
    baseUrl: GOOGLE_APIS,
    domains: [SITE_URL_HOSTS.calendarHome],
    pathPrefixes: ['/calendar/v3/'],
    oauthPermissions: { read: 'calendar_read', write: 'calendar_manage' },
  },
  { id: 'jira', label: 'Jira', baseUrl: '', domains: ['atlassian.net'], pathPrefixes: [JIRA_API_PREFIX] },
];

/** The built-in provider of a name, or of an alias that the policy gives it. */
export function builtInProvider(
  service: unknown,
  productPolicy: Pick<ProductPolicy, 'getDesktopProductPolicy'>,
): ProviderDefinition | undefined {
  const name = textOf(service).trim().toLowerCase();
  const adapters = (productPolicy.getDesktopProductPolicy()?.providers.connectedProviders ?? []).flatMap(
    ({ api }) => (api?.aliases.some((alias) => alias.toLowerCase() === name) ? api.adapter : []),
  );
  return PROVIDERS.find(({ id }) => id === name || (adapters as string[]).includes(id));
}

/** Any other API: one that the user named in a message, or saved. */
export function normalizeEphemeralProviderDefinition(supplied: unknown): ProviderDefinition {
  const given = membersOf(supplied);
  const id = textOf(given.id).trim().toLowerCase();
  if (!/^[a-z][a-z0-9_]{1,60}$/.test(id)) throw new Error('The inline API provider identifier is invalid.');
  const url = httpsOrigin(given.baseUrl);
  if (!url) throw new Error('The inline API provider origin is invalid.');
  const pathPrefixes = distinctPrefixes(given.pathPrefixes);
  if (pathPrefixes.length === 0 || !pathPrefixes.every(isPathPrefix)) {
    throw new Error('The inline API provider paths are invalid.');
  }
  const label = textOf(given.label).trim() || id;
  return {
    id,
    label,
    baseUrl: url.origin,
    domains: [url.hostname],
    pathPrefixes,
    apiContext: membersOf(given.apiContext),
  };
}

export function httpsOrigin(value: unknown): URL | null {
  const url = URL.parse(textOf(value));
  return url?.protocol === 'https:' && url.pathname === '/' ? url : null;
}

export const distinctPrefixes = (value: unknown) => [
  ...new Set(listOf(value).map((prefix) => textOf(prefix).trim())),
];

export const climbsOut = (path: string) => path.includes('..') || path.includes('//');

export const isPathPrefix = (prefix: string) =>
  /^\/([\w.~!$&'()*+,;=:@%/-]*\/)?$/.test(prefix) && !climbsOut(prefix);

export function providerSession(definition: ProviderDefinition, credential: JsonRecord): ProviderSession {
  if (!definition.baseUrl) {
    const jira = createJiraApiSession(credential);
    return { ...definition, ...jira, jira, headers: {}, accessToken: '' };
  }
  const value = textOf(credential.value).trim();
  if (!value) throw new Error('The inline API credential is missing.');
  const session = { ...definition, domain: new URL(definition.baseUrl).hostname };
  if (textOf(credential.scheme).toLowerCase() === 'bearer') {
    return { ...session, accessToken: value, headers: { authorization: `Bearer ${value}` } };
  }
  const header = textOf(credential.headerName).trim().toLowerCase();
  if (!/^x-[a-z0-9-]+$/.test(header))
    throw new Error('The API credential header is not explicit or allowed.');
  return { ...session, accessToken: '', headers: { [header]: value } };
}
