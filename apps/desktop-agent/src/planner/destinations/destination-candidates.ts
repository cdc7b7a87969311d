import type { BrowserImportSummary } from '#shared/browser-import/contract.ts';
import { isFilledText, listOf, membersOf, textOf } from '#shared/checks.ts';
import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type { KnownSkill } from '../../skills/contract.ts';
import type { BrowserDestination } from '../../turns/core/types.ts';

/** Where the user's own places on the web are told of. What isn't a list counts as empty. */
export interface DestinationSources {
  readonly savedApps?: readonly object[];
  readonly importSummary?: {
    readonly topDomains?: readonly Partial<BrowserImportSummary['topDomains'][number]>[];
    readonly bookmarks?: readonly Partial<BrowserImportSummary['bookmarks'][number]>[];
  } | null;
  readonly knownSkills?: readonly Partial<KnownSkill>[];
}

/** Only its title is taken as it is. */
type Place = Pick<BrowserDestination, 'title'> & { readonly [Name in keyof BrowserDestination]?: unknown };

/** The sites that a request may mean by a name, one for each host, the user's own first. */
export function browserDestinationCandidates(sources: DestinationSources): BrowserDestination[] {
  const { topDomains, bookmarks } = membersOf(sources.importSummary);
  const candidates = new Map<string, BrowserDestination>();
  for (const record of recordsIn(sources.savedApps)) add(record, textOf(record.source) || 'saved_app');
  for (const record of recordsIn(topDomains)) add(record, 'chrome_history');
  for (const record of recordsIn(bookmarks)) add(record, 'chrome_bookmark');
  for (const skill of listOf(sources.knownSkills)) {
    if (skill.browserUrl) add(skillSite(skill), 'built_in_workflow');
  }
  return [...candidates.values()];

  function add(record: Place, source: string) {
    const url = safeWebAddress(record.url);
    if (!url) return;
    const domain = plainHostname(url);
    const known = candidates.get(domain);
    const names = [...listOf(known?.aliases), ...listOf(record.aliases), record.title, record.domain, domain];
    const aliases = [...new Set(names.filter((name) => isFilledText(name)))];
    const id = textOf(record.id) || `${source}:${domain}`;
    candidates.set(domain, { ...(known ?? { ...record, id, url: url.href, domain, source }), aliases });
  }
}

/** The address without a login of its own, when it leads to a site on the internet. */
export function safeWebAddress(value: unknown): URL | null {
  const url = parseWebUrl(value);
  if (!url?.hostname.includes('.')) return null;
  url.username = '';
  url.password = '';
  return url;
}

function skillSite({ id, name, provider, domains, browserUrl }: Partial<KnownSkill>): Place {
  return {
    id: `built_in:${id}`,
    title: titleCase(textOf(provider || name)),
    domain: listOf(domains)[0],
    url: browserUrl,
    aliases: [name, provider, ...listOf(domains)],
  };
}

function titleCase(name: string): string {
  const words = name.split(/[_\s-]+/).filter(Boolean);
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ') || 'Website';
}

const recordsIn = (value: unknown) => listOf(value).map((place) => membersOf(place) as Place);
