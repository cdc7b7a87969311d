// The rows under the address box: what is offered for a text, and in which words.
import { hasEveryWord } from '#shared/text/every-word.ts';
import { readableAddresses } from '#shared/web/readable-addresses.ts';
import { parseWebUrl, plainHost } from '#shared/web/web-url.ts';
import type { WebsiteSource } from '../../../contracts/core/orvan-dialog.ts';
import type { SiteUrlTable } from '../../../contracts/globals/utilities.ts';
import type { KnownSite } from '../../../contracts/tabs/chrome/sources.ts';
import type { AddressSuggestion } from '../../../contracts/tabs/chrome/toolbar.ts';
import { brandText } from '../../../page/utilities/brand-text.ts';
import { withoutCredentials } from '../../../page/utilities/typed-login.ts';
import {
  browserDisplayDomain,
  chatGptQuestionUrl,
  directBrowserUrl,
  maySearchFor,
  searchedWords,
  typedBrowserUrl,
  webSearchUrl,
  withoutSecrets,
} from '../../../page/utilities/url-utils.ts';
import {
  domainCompletion,
  type RankedWebsite,
  rankWebsiteSuggestions,
  type WebsiteCandidate,
} from '../../../page/utilities/website-ranking.ts';
import type { PageParts } from '../../page-parts.ts';

const BROWSER_DESTINATIONS = [
  { title: 'Gmail', domain: 'mail.google.com', urlKey: 'gmailHome' },
  { title: 'Google Calendar', domain: 'calendar.google.com', urlKey: 'calendarHome' },
] as const;

const SOURCE_LABELS = new Map<WebsiteSource, string>([
  ['direct', 'Enter'],
  ['open tab', ''],
  ['history', 'History'],
  ['saved app', 'App'],
  ['app', 'App'],
  ['bookmark', 'Bookmark'],
  ['imported history', 'Chrome'],
]);

/**
 * Ranks all known places for a text. A private tab is offered only the other private tabs. Whoever opens the place in a
 * page names that, for it is no other tab to go to.
 */
type AddressSuggester = (
  text: string,
  options?: { readonly besidePage?: string | null },
) => Promise<AddressSuggestion[]>;

export function createAddressSuggester(page: PageParts): AddressSuggester {
  const { browser } = page.stores;
  const sources = page.chromeSources;
  let siteUrls: SiteUrlTable | undefined;

  function getBrowserDestinations(): KnownSite[] {
    if (!siteUrls) {
      siteUrls = {};
      window.OrvanSiteUrlConfig.load(siteUrls).catch(() => undefined);
    }
    return BROWSER_DESTINATIONS.flatMap(({ urlKey, ...site }) => {
      const url = siteUrls?.[urlKey];
      return url ? { ...site, url } : [];
    });
  }

  function identityOf(url: string): string {
    try {
      return sources.getBrowserDestinationIdentity(url);
    } catch {
      return '';
    }
  }

  function openTabs(incognito: boolean, besidePage: string | null): WebsiteCandidate[] {
    // A recording stays with its page: an address that is typed there opens there, and no other tab is offered.
    if (page.recording.getRecordingState().workflowRecordingActive) return [];
    const apps = [...getBrowserDestinations(), ...(incognito ? [] : sources.getSavedAppsState())];
    const appsByService = Map.groupBy(apps, (app) => identityOf(app.url));
    appsByService.delete('');
    const pages = browser
      .snapshot()
      .openBrowserPageState.filter((listed) => listed.incognito === incognito && listed.id !== besidePage);
    return pages.map(({ id, url, title, faviconUrl }) => ({
      source: 'open tab',
      pageId: id,
      url,
      title,
      // A private tab's icon would be fetched outside its session.
      faviconUrl: incognito ? '' : faviconUrl,
      matchLabels: (appsByService.get(identityOf(url)) ?? []).flatMap((app) => [app.title, app.domain ?? '']),
    }));
  }

  function keptSites(text: string): WebsiteCandidate[] {
    const fits = ({ title, domain, folder, url }: KnownSite) =>
      hasEveryWord([title, domain, folder, url].join(' '), text);
    const from = (source: WebsiteSource, sites: readonly KnownSite[]) =>
      sites.filter(fits).map((site) => ({ ...site, source }));
    return [
      ...from('saved app', sources.getSavedAppsState()),
      ...from('app', getBrowserDestinations()),
      ...from('bookmark', sources.getImportedBookmarksState()),
      ...from('imported history', text ? sources.getImportedRecentSitesState() : []),
    ];
  }

  return async function getAddressSuggestions(typed, { besidePage = null } = {}) {
    const text = withoutCredentials(typed.trim());
    const incognito = browser.snapshot().activeBrowserIncognito;
    const [history, direct] = await Promise.all([
      text && !incognito
        ? window.orvanBrowser?.getAddressSuggestions?.(text, { incognito }).catch(() => null)
        : null,
      typedBrowserUrl(typed) || knownMachineUrl(text, { incognito }),
    ]);
    return rankWebsiteSuggestions({
      query: text,
      candidates: [
        ...openTabs(incognito, besidePage),
        ...(history?.suggestions ?? []),
        ...(incognito ? [] : keptSites(text)),
      ],
      directSuggestion: direct ? { source: 'direct', url: direct } : null,
      searchSuggestion:
        text && maySearchFor(text)
          ? {
              source: 'search',
              url: webSearchUrl(text),
              title: `Search Google for “${searchedWords(text)}”`,
            }
          : null,
      limit: text ? 5 : 4,
    }).map(suggestionRow);
  };
}

/**
 * The address of a machine that only the local network knows. "wiki" and "wiki/team" may be that, or words: whoever has
 * been on that machine means it, and no search engine is to learn of it.
 */
export async function knownMachineUrl(typed: string, options: { incognito: boolean }): Promise<string> {
  const [, host = '', path = '/'] = /^([\p{L}\p{N}_-]+)(\/\S+)?$/u.exec(typed) ?? [];
  if (!host || options.incognito || typedBrowserUrl(typed)) return '';
  // Some machines are known at a port of their own only.
  const beginnings = [`://${host.toLowerCase()}/`, `://${host.toLowerCase()}:`];
  const visits = await Promise.all(
    beginnings.map(async (beginning) => {
      const known = await window.orvanBrowser?.getAddressSuggestions?.(beginning, options).catch(() => null);
      return known?.suggestions.find(({ url }) => url.slice(url.indexOf(':')).startsWith(beginning));
    }),
  );
  const page = visits.find(Boolean);
  return page ? (parseWebUrl(new URL(page.url).origin + path)?.href ?? '') : '';
}

/** The site whose host the text begins, when the list shows that it is surely meant. */
export function begunSite(
  text: string,
  rows: readonly AddressSuggestion[],
): { readonly host: string; readonly url: string } | undefined {
  const [first] = rows;
  const name = domainCompletion(text, first);
  const site = parseWebUrl(first?.url);
  if (!name || !site) return undefined;
  // A site on a port of its own isn't reached without it.
  const host = site.port ? `${name}:${site.port}` : name;
  // It may have no secure page, and on a port of its own no other.
  const isKnownByHttpOnly =
    site.protocol === 'http:' && !rows.some(({ url }) => parseWebUrl(url)?.origin === `https://${site.host}`);
  const url = directBrowserUrl(`${isKnownByHttpOnly ? 'http' : 'https'}://${host}`);
  return url ? { host, url } : undefined;
}

/**
 * The open tab that the text is the name or the address of. A word of its title may be one to search for, and whoever has
 * deleted the rest of its host wants something else.
 */
export function namedTab(text: string, [first]: readonly AddressSuggestion[]): AddressSuggestion | undefined {
  const isNamed = first?.source === 'open tab' && first.highConfidenceNavigation;
  return isNamed && !domainCompletion(text, first) ? first : undefined;
}

/** Whether the row leads to what is typed, and to no place that is known. With another letter it leads elsewhere. */
export const standsForText = ({ source }: AddressSuggestion) =>
  ['direct', 'search', 'orvanta', 'chatgpt'].includes(source);

export function suggestionRow(ranked: RankedWebsite): AddressSuggestion {
  const { source, url, pageId, highConfidenceNavigation } = ranked;
  const details = new Map([
    ['direct', `Open ${readableFile(url)}`],
    ['search', 'Google Search'],
  ]);
  return {
    source,
    url,
    pageId,
    highConfidenceNavigation,
    title: ranked.title || browserDisplayDomain(url),
    detail: details.get(source) ?? hostAndPath(url),
    sourceLabel: SOURCE_LABELS.get(source) ?? 'Google',
    faviconUrl: parseWebUrl(ranked.faviconUrl)?.href ?? '',
  };
}

/** The list as the address box shows it: two rows for an open tab, and the two assistants after the search. */
export function withActionRows(rows: readonly AddressSuggestion[], typed: string): AddressSuggestion[] {
  const expanded = rows.flatMap((row): AddressSuggestion[] => {
    if (row.source !== 'open tab') return [row];
    const tab = { ...row, detail: `${row.title} · ${row.detail}` };
    return [
      { ...tab, tabAction: 'open-another', title: 'Open another tab' },
      { ...tab, tabAction: 'switch', title: 'Switch to existing tab' },
    ];
  });
  const query = withoutCredentials(typed);
  if (!query) return expanded;
  const chatUrl = chatGptQuestionUrl(query);
  return expanded.toSpliced(
    expanded.findIndex(({ source }) => source === 'search') + 1 || expanded.length,
    0,
    ...machineRows(typed, expanded),
    {
      source: 'orvanta',
      title: brandText('Ask {{BRAND_NAME}}'),
      detail: `“${query}”`,
      sourceLabel: 'AI',
      url: '',
      query,
    },
    {
      source: 'chatgpt',
      title: 'Ask ChatGPT',
      detail: `“${withoutSecrets(query)}”`,
      sourceLabel: 'ChatGPT',
      url: chatUrl,
    },
  );
}

/**
 * The row that opens a machine such as "wiki/team". That is searched for where nobody has been on such a
 * machine yet. This row is the way there.
 */
function machineRows(typed: string, rows: readonly AddressSuggestion[]): AddressSuggestion[] {
  const mayBeMachine = /^\p{L}[\p{L}\p{N}_-]*\/\p{L}\S*$/u.test(typed);
  const isKnown = rows.some(({ source }) => source === 'direct');
  const url = mayBeMachine && !isKnown ? directBrowserUrl(`http://${typed}`) : '';
  return url
    ? [{ ...suggestionRow({ source: 'direct', url, highConfidenceNavigation: false }), sourceLabel: '' }]
    : [];
}

function hostAndPath(address: string): string {
  const url = URL.parse(address);
  if (url?.protocol === 'file:') return readableFile(address).replace('file://', '');
  return url ? plainHost(url) + (url.pathname === '/' ? '' : readableAddresses(url.pathname)) : address;
}

/** The address of a file with the names that its folders have. It has no host that could look like another. */
function readableFile(address: string): string {
  return address.startsWith('file:') ? readableAddresses(address).replace('file:///~/', '~/') : address;
}
