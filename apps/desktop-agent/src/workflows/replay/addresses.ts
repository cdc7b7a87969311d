// What a replay concludes from addresses, on a site that has moved on since the recording.
import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type { RecordedStep, WorkflowRecording } from '#shared/workflows/recording.ts';
import type { BrowserPage } from '../../runtime/browser-runtimes.ts';

/** Whether a page is where the recording was. The ids of things may differ, and the query may hold more. */
export function recordedUrlStateMatches(currentUrl: string, recordedUrl = ''): boolean {
  const [current, recorded] = [URL.parse(currentUrl), URL.parse(recordedUrl)];
  if (!current || !recorded || current.origin !== recorded.origin) return false;
  const [segments, wanted] = [current.pathname.split('/'), recorded.pathname.split('/')];
  const isId = (segment = '') => /^(?=.*\d)[\w-]{8,}$/.test(segment);
  return (
    segments.length === wanted.length &&
    wanted.every(
      (segment, place) => segment === segments[place] || (isId(segment) && isId(segments[place])),
    ) &&
    (!recorded.hash || recorded.hash === current.hash) &&
    [...recorded.searchParams].every(([name, value]) => current.searchParams.has(name, value))
  );
}

/**
 * Whether a page is another of the kind that was recorded, as the newest invoice is every day: all of the address is
 * the same but one part. Directly below the site anything may stand, such as a sign-in, but for the page to which the
 * pressed link leads.
 */
export function isOfRecordedKind(currentUrl: string, recordedUrl = '', linkedUrl = ''): boolean {
  const [current, recorded] = [URL.parse(currentUrl), URL.parse(recordedUrl)];
  if (!current || !recorded || current.origin !== recorded.origin) return false;
  const partsOf = ({ pathname, hash, searchParams }: URL) => [
    ...`${pathname}${hash}`.split('/'),
    ...Array.from(searchParams, ([name, value]) => `${name}=${value.replace(/\d+/g, '0')}`),
  ];
  const [parts, wanted] = [partsOf(current), partsOf(recorded)];
  const different = parts.flatMap((part, place) => (part === wanted[place] ? [] : place));
  const isInPlace = currentUrl === linkedUrl || different.every((place) => place > 1);
  return parts.length === wanted.length && isInPlace && different.length < 2;
}

/** Whether a page is where the recording was but for numbers, as a new draft has. Other words name another entry. */
export function hasOtherNumbers(currentUrl: string, recordedUrl: string): boolean {
  const [current = '', recorded = ''] = [currentUrl, recordedUrl].map((url) => url.replace(/\d+/g, '0'));
  return isOfRecordedKind(currentUrl, recordedUrl, currentUrl) && recordedUrlStateMatches(current, recorded);
}

/** The places of the visits that led back to where somebody had been before the last one. */
export function returnsIn(steps: readonly RecordedStep[]): ReadonlySet<number> {
  const returns = new Set<number>();
  const visited = new Map<number, string[]>();
  for (const [place, { url, tab = 0 }] of steps.entries()) {
    const urls = visited.get(tab) ?? [];
    visited.set(tab, urls);
    if (!url || url === urls.at(-1)) continue;
    if (url === urls.at(-2)) returns.add(place);
    if (url === urls.at(-2)) urls.pop();
    else urls.push(url);
  }
  return returns;
}

/** The newest open page that is at the workflow's start, else the newest of its site. */
export function selectRecordedWorkflowPage<Page extends Pick<BrowserPage, 'url' | 'isClosed'>>(
  pages: readonly Page[],
  site: { readonly startUrl: string; readonly workflowHost: string; readonly applicationOrigin: string },
): Page | undefined {
  const start = parseWebUrl(site.startUrl);
  const ofSite = pages.filter((page) => {
    const url = page.isClosed() ? null : parseWebUrl(page.url());
    if (!url || url.origin === site.applicationOrigin) return false;
    return start ? url.origin === start.origin : plainHostname(url) === site.workflowHost;
  });
  return ofSite.findLast((page) => page.url() === start?.href) ?? ofSite.at(-1);
}

/** Where a replay is expected to end; empty for a recording that stays on its first page. */
export function recordedFinalPageUrl({ startUrl, endUrl, steps }: WorkflowRecording): string {
  const visited = steps.flatMap(({ url }) => url ?? []);
  if (visited.length > 1) return endUrl || visited.at(-1) || '';
  return endUrl && endUrl !== startUrl ? endUrl : '';
}
