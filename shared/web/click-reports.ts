import { parseJson } from '../parse-json.ts';

/** What a page knows of a click, and tells whoever counts them. */
interface Click {
  readonly pageUrl: string;
  readonly label?: string | undefined;
  readonly at: number;
}

const NAMES_CLICK = /(^|[^a-z])(click|tap)(ed|ped)?([^a-z]|$)/i;
const LONGEST_NAME = 60;
/** The clocks of a page and of the computer are the same, but reports may be collected first. */
const ABOUT_NOW_MS = 10_000;

/**
 * Whether a request only reports a click, as those for statistics do: it names that as what happened, and says on which
 * page, on which words or when. Its address may be any. One that takes along what the person has `entered` says more. Pages
 * that leave it to their server what a click does name neither page nor words.
 */
export function reportsClick(
  body: string | undefined,
  { pageUrl, label, at }: Click,
  entered: readonly string[],
): boolean {
  const values = valuesIn(body ?? '');
  const texts = values.filter((value) => typeof value === 'string');
  const isName = (text: string) =>
    text.length <= LONGEST_NAME &&
    text !== label &&
    NAMES_CLICK.test(text.replace(/([a-z])(?=[A-Z])/g, '$1 '));
  if (!texts.some(isName)) return false;

  const isOnSite = (text: string) =>
    /^(https?:\/)?\//.test(text) && URL.parse(text, pageUrl)?.host === URL.parse(pageUrl)?.host;
  const isNow = (value: unknown) => {
    const time = typeof value === 'string' && !/^\d+$/.test(value) ? Date.parse(value) : Number(value);
    return [time, time * 1000].some((ms) => Math.abs(ms - at) < ABOUT_NOW_MS);
  };
  const isOfClick = values.some(
    (value) => isNow(value) || (typeof value === 'string' && (value.trim() === label || isOnSite(value))),
  );
  return isOfClick && !entered.some((one) => one.length > 2 && texts.some((text) => text.includes(one)));
}

/** The values in a request's body, whatever form it has. Some hold a text that is a form itself. */
function valuesIn(body: string): unknown[] {
  const content = parseJson(body) ?? Object.fromEntries(new URLSearchParams(body));
  const read = (value: unknown): unknown[] => {
    if (typeof value === 'object' && value) return Object.values(value).flatMap(read);
    const inner = typeof value === 'string' && /^\s*[[{]/.test(value) ? parseJson(value) : null;
    return inner ? read(inner) : [value];
  };
  return read(content);
}
