// The application's own pages that open as tabs, and their `orvanta://` addresses.
import { isOneOf } from '../checks.ts';
import { hasUserInfo } from '../web/web-url.ts';

const PREFERENCES_TAB_ID = '__orvanta_preferences__';
const LONGEST_DRAFT_ID = 240;

export const INTERNAL_PREFERENCES_TITLES = Object.freeze({
  preferences: 'Preferences',
  documents: 'Documents',
  appearance: 'Appearance',
  agents: 'Agents',
  connections: 'Connections',
  automations: 'Automations',
  activity: 'Activity log',
  help: 'Help & support',
  import: 'Import browser data',
  history: 'History',
  downloads: 'Downloads',
  insights: 'Browsing time',
});

export type PreferencesRoute = keyof typeof INTERNAL_PREFERENCES_TITLES;

const PREFERENCES_SECTIONS = ['preferences', 'account', 'voice'] as const;

export interface PreferencesDestination {
  readonly route: PreferencesRoute;
  /** Only the route `preferences` has others than the first. `voice` is a place on the same page. */
  readonly section: (typeof PREFERENCES_SECTIONS)[number];
}

/** One of the application's own pages, as its address names it. */
export interface InternalAddress {
  /** The tab that it opens in. Preferences, the password manager and the agent builder take turns in one. */
  readonly id: string;
  readonly kind: 'preferences' | 'passwords' | 'agent-builder';
  readonly route?: string;
  readonly section?: string;
  /** Of the agent builder. */
  readonly draftId?: string;
  /** The address that the tab shows. */
  readonly displayUrl: string;
  readonly title: string;
}

export function isPreferencesRoute(route: unknown): route is PreferencesRoute {
  return typeof route === 'string' && Object.hasOwn(INTERNAL_PREFERENCES_TITLES, route);
}

export function isPreferencesSection(section: unknown): section is PreferencesDestination['section'] {
  return isOneOf(section, PREFERENCES_SECTIONS);
}

/** History and Downloads are drawn like the preferences, but have an address and a tab of their own. */
export function hasOwnTab(route: PreferencesRoute): boolean {
  return route === 'history' || route === 'downloads';
}

/**
 * The page and section that an address means. What isn't known leads to the first page of the preferences.
 */
export function preferencesDestination(route: unknown, section?: unknown): PreferencesDestination {
  const known = isPreferencesRoute(route) ? route : 'preferences';
  const hasSections = known === 'preferences' && isPreferencesSection(section);
  return { route: known, section: hasSections ? section : 'preferences' };
}

export function preferencesDocument(destination: PreferencesDestination): InternalAddress {
  const { route, section } = destination;
  const title = INTERNAL_PREFERENCES_TITLES[route];
  const document = { id: PREFERENCES_TAB_ID, kind: 'preferences', route, section, title } as const;
  if (hasOwnTab(route)) return { ...document, id: `__orvanta_${route}__`, displayUrl: `orvanta://${route}` };
  if (route !== 'preferences') return { ...document, displayUrl: `orvanta://preferences/${route}` };
  if (section === 'preferences') return { ...document, displayUrl: 'orvanta://preferences' };
  const displayUrl = `orvanta://preferences?section=${section}`;
  return { ...document, displayUrl, title: section === 'account' ? 'Account access' : title };
}

export function agentBuilderDocument(draftId: string): InternalAddress {
  return {
    id: PREFERENCES_TAB_ID,
    kind: 'agent-builder',
    route: 'agent-builder',
    draftId,
    displayUrl: `orvanta://agents/builder/${encodeURIComponent(draftId)}`,
    title: 'Agent Builder',
  };
}

const PASSWORD_MANAGER: InternalAddress = Object.freeze({
  id: PREFERENCES_TAB_ID,
  kind: 'passwords',
  route: 'passwords',
  section: 'preferences',
  displayUrl: 'orvanta://preferences/passwords',
  title: 'Password Manager',
});

/** Undefined when the value is the address of no such page. */
export function parseInternalTabUrl(value: string): InternalAddress | undefined {
  const url = URL.parse(value);
  if (url?.protocol !== 'orvanta:') return undefined;
  const { hostname, pathname, searchParams } = url;
  if (hostname === 'agents') return builderAt(pathname);
  if (hostname === 'history' || hostname === 'downloads')
    return preferencesDocument(preferencesDestination(hostname));
  if (hostname !== 'preferences') return undefined;
  if (/^\/passwords\/?$/.test(pathname)) return hasUserInfo(url) || url.port ? undefined : PASSWORD_MANAGER;
  const route = pathname.replace(/^\/+|\/+$/g, '');
  return preferencesDocument(preferencesDestination(route, searchParams.get('section')));
}

function builderAt(path: string): InternalAddress | undefined {
  const [, segment = ''] = /^\/builder\/([^/]+)\/?$/.exec(path) ?? [];
  try {
    const draftId = decodeURIComponent(segment).trim().slice(0, LONGEST_DRAFT_ID);
    return draftId ? agentBuilderDocument(draftId) : undefined;
  } catch {
    return undefined;
  }
}

/** The query that makes the UI's page this document. */
export function internalDocumentQuery({ kind, route, section, draftId }: InternalAddress): string {
  const members = Object.entries({ 'orvanta-document': kind, route, section, draft: draftId });
  return `?${new URLSearchParams(members.flatMap(([name, value]) => (value ? [[name, value]] : [])))}`;
}
