import type { PreferencesRoute } from '../../contracts/document-parameters.ts';

/** A page may be one of the documents that show preferences instead of a window's workspace. */
export interface InternalDocument {
  readonly kind: '' | 'preferences' | 'agent-builder';
  readonly isInternal: boolean;
  readonly route: PreferencesRoute;
  readonly section: 'preferences' | 'account';
  readonly draft: string;
}

interface RouteFacts {
  readonly title: string;
  /** The item of the control centre that is active when the page opens here. */
  readonly item: string;
  readonly url?: string;
}

export const PREFERENCES_DOCUMENT_ROUTES: Readonly<Record<PreferencesRoute, RouteFacts>> = Object.freeze({
  preferences: { title: 'Preferences', item: 'profile-settings', url: 'orvanta://preferences' },
  appearance: { title: 'Appearance', item: 'profile-appearance' },
  documents: { title: 'Documents', item: 'profile-documents' },
  agents: { title: 'Agents', item: 'profile-agents' },
  connections: { title: 'Connections', item: 'profile-integrations' },
  automations: { title: 'Automations', item: 'profile-workflows' },
  activity: { title: 'Activity log', item: 'profile-audit' },
  help: { title: 'Help & support', item: 'profile-send-feedback' },
  import: { title: 'Import browser data', item: 'profile-chrome-import' },
  history: { title: 'History', item: 'profile-settings', url: 'orvanta://history' },
  downloads: { title: 'Downloads', item: 'profile-settings', url: 'orvanta://downloads' },
  insights: { title: 'Browsing time', item: 'profile-insights' },
});

export function readInternalDocument(search: string): InternalDocument {
  const parameters = new URLSearchParams(search);
  const named = parameters.get('orvanta-document');
  const kind = named === 'preferences' || named === 'agent-builder' ? named : '';
  return Object.freeze({
    kind,
    isInternal: kind !== '',
    route: normalizePreferencesDocumentRoute(parameters.get('route')),
    section: parameters.get('section') === 'account' ? 'account' : 'preferences',
    draft: parameters.get('draft') ?? '',
  });
}

export function normalizePreferencesDocumentRoute(route: unknown): PreferencesRoute {
  return isPreferencesRoute(route) ? route : 'preferences';
}

export function preferencesDocumentUrl(route: unknown, section?: string): string {
  const known = normalizePreferencesDocumentRoute(route);
  const url = PREFERENCES_DOCUMENT_ROUTES[known].url ?? `orvanta://preferences/${known}`;
  return isAccountSection(known, section) ? `${url}?section=account` : url;
}

export function preferencesDocumentTitle(route: unknown, section?: string): string {
  const known = normalizePreferencesDocumentRoute(route);
  return isAccountSection(known, section) ? 'Account access' : PREFERENCES_DOCUMENT_ROUTES[known].title;
}

function isAccountSection(route: PreferencesRoute, section: string | undefined): boolean {
  return route === 'preferences' && section === 'account';
}

function isPreferencesRoute(route: unknown): route is PreferencesRoute {
  return typeof route === 'string' && Object.hasOwn(PREFERENCES_DOCUMENT_ROUTES, route);
}
