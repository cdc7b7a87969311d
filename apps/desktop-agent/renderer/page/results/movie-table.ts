import { listOf, membersOf, textOf } from '#shared/checks.ts';

const HEAD = '| Movie | Mood | Why watch | Ratings | Where to watch |\n| --- | --- | --- | --- | --- |';

/** Sites that write about films and do not show them. */
const REVIEW_SITES = ['variety.com', 'rottentomatoes.com', 'imdb.com'];
const MORE_REVIEW_SITES = [...REVIEW_SITES, 'tomsguide.com', 'indiatimes.com'];
const NOT_A_PLAYER = ['netflix.com/tudum', '/search?', '/search/'];

const MARKDOWN_LINK = /\[([^[\]]*)\]\((https?:\/\/[^\s)]+)\)/gi;
const label = (name: string) => String.raw`\s+\*{0,2}${name}:\*{0,2}`;
const ENTRY_START = /(?<=^|\s)\*{0,2}(\d+)\.\s+\S.*?\s\*{0,2}Mood:/gis;
const ENTRY = new RegExp(
  String.raw`^\*{0,2}(\d+)\.\s+([^\n]+?)${['Mood', 'Why watch', 'Ratings', 'Watch on'].map(label).join('(.*?)')}(.*)$`,
  'is',
);

/** An answer with its recommended films laid out as a table; any other answer as it is. */
export function formatMovieResponseForDisplay(execution: unknown, text: string): string {
  const { movieRecommendations } = membersOf(execution);
  return (
    formatStructuredMovieRecommendationResponse(movieRecommendations, text) ||
    formatMovieRecommendationResponse(text)
  );
}

/** Takes the links out that lead to a review or a search instead of the film. */
function sanitizeMovieWatchLinks(text: string): string {
  if (!/\b(?:movies?|watch on|OTT|streaming)\b/i.test(text)) return text;
  const unlinked = text
    .replace(MARKDOWN_LINK, (link, name, url) => (isReview(url, REVIEW_SITES) ? name : link))
    .replace(/https?:\/\/[^\s)]+/gi, (url) => (isReview(url, REVIEW_SITES) ? '' : url));
  return withoutSiteNames(unlinked, REVIEW_SITES);
}

/** Empty unless there are at least two films, all with a title. */
function formatStructuredMovieRecommendationResponse(recommendations: unknown, text: string): string {
  const films = listOf(recommendations).map(membersOf);
  if (films.length < 2 || films.some(({ title }) => !cell(title))) return '';
  const rows = films.map(({ title, year, mood, why_watch, ratings, watch_options: options }, index) => {
    const name = year === null || year === undefined ? cell(title) : `${cell(title)} (${cell(String(year))})`;
    const listed = Array.isArray(options) ? options.join(', ') : textOf(options);
    const places = sanitizeMovieWatchLinks(listed).replace(/[\s,]+$/, '');
    return row(index + 1, name, [mood, why_watch, ratings, places].map(cell));
  });
  return table(introduction(text.trim()), rows);
}

export function formatMovieRecommendationResponse(answer: string): string {
  // Every answer comes by here: one that only mentions streaming or a film keeps the sources that it cites.
  if (!/Mood:|Why watch:|Ratings:|Watch on:/i.test(answer)) return answer.trim();
  const text = sanitizeMovieWatchLinks(answer).trim();
  if (!/\b(?:movie|film)s?\b/i.test(text)) return text;
  const starts = [...text.matchAll(ENTRY_START)]
    .filter((start, index, all) => start[1] !== all[index - 1]?.[1])
    .map(({ index }) => index);
  const rows: string[] = [];
  for (const [index, start] of starts.entries()) {
    const [, number, title = '', ...fields] = ENTRY.exec(text.slice(start, starts[index + 1]).trim()) ?? [];
    if (!number) return text;
    rows.push(row(number, cleaned(title), fields.map(cleaned)));
  }
  return rows.length < 2 ? text : table(text.slice(0, starts[0]).trim(), rows);
}

/** What stands above the first list or table. */
function introduction(text: string): string {
  const first = window.OrvanMarkdownEngine.create()
    .parse(text, {})
    .find(({ type, level, content }) =>
      type === 'inline'
        ? /^\*{1,2}\d+\.[ \t]/.test(content)
        : level === 0 && ['ordered_list_open', 'bullet_list_open', 'table_open'].includes(type),
    );
  return first?.map ? text.split('\n').slice(0, first.map[0]).join('\n').trim() : text;
}

function cleaned(field: string): string {
  const unlinked = field.replace(MARKDOWN_LINK, (link, _, url) =>
    isReview(url, MORE_REVIEW_SITES) ? '' : link,
  );
  return cell(
    withoutSiteNames(unlinked, MORE_REVIEW_SITES)
      .trim()
      .replace(/^\*{1,2}|\*{1,2}$/g, ''),
  );
}

function isReview(url: string, sites: readonly string[]): boolean {
  return [...sites, ...NOT_A_PLAYER].some((part) => url.toLowerCase().includes(part));
}

function withoutSiteNames(text: string, sites: readonly string[]): string {
  return text.replace(/\s*\((?:www\.)?([\w.-]+)\)/g, (named, site) =>
    sites.includes(site.toLowerCase()) ? '' : named,
  );
}

function cell(value: unknown): string {
  return textOf(value).replace(/\s+/g, ' ').replaceAll('|', '\\|').trim();
}

function row(number: number | string, title: string, cells: readonly string[]): string {
  return `| **${number}. ${title}** | ${cells.join(' | ')} |`;
}

function table(opening: string, rows: readonly string[]): string {
  return [opening, [HEAD, ...rows].join('\n')].filter(Boolean).join('\n\n');
}
