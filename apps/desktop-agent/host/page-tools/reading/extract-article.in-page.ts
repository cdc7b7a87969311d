export interface ReaderArticle {
  readonly title: string;
  readonly byline: string;
  /** The page's own markup: not to be trusted. */
  readonly content: string;
  readonly baseUrl: string;
}

/** Finds a page's article by its structure and the density of its text. Runs in the page as source text. */
export function extractArticle(): ReaderArticle | null {
  const LEAST_SCORE = 280;
  const LEAST_TEXT = 220;
  const CLUTTER =
    'script, style, noscript, nav, header, footer, aside, form, iframe, button, input, select, textarea, [aria-hidden="true"]';
  const collapsed = (text?: string | null) => (text ?? '').replace(/\s+/g, ' ').trim();
  // biome-ignore lint/performance/useDomNodeTextContent: only text that is drawn counts.
  const shownLength = (element: HTMLElement) => collapsed(element.innerText).length;

  function scoreOf(element: HTMLElement): number {
    const { width, height } = element.getBoundingClientRect();
    if (width <= 0 || height <= 0 || getComputedStyle(element).visibility === 'hidden') return -1;
    const linked = [...element.querySelectorAll('a')].reduce((sum, link) => sum + shownLength(link), 0);
    const blocks = element.querySelectorAll('p, li, blockquote').length;
    return shownLength(element) + 120 * blocks - 0.35 * linked;
  }

  const candidates = [
    ...document.querySelectorAll<HTMLElement>('article, main, [role="main"]'),
    document.body,
  ];
  const scores = candidates.map((element) => (element ? scoreOf(element) : -1));
  const highest = Math.max(...scores);
  const best = candidates[scores.indexOf(highest)];
  if (!best || highest < LEAST_SCORE) return null;

  // In a document without a window, the copy's images and custom elements do nothing.
  const copy = document.implementation.createHTMLDocument().importNode(best, true);
  for (const element of copy.querySelectorAll(CLUTTER)) element.remove();
  const content = [...copy.querySelectorAll('h2, h3, h4, h5, h6, p, ul, ol, blockquote, pre')]
    .filter((block) => !block.parentElement?.closest('blockquote, figure, table, ul, ol'))
    .map((block) => block.outerHTML)
    .join('');
  if (content === '' || collapsed(copy.textContent).length < LEAST_TEXT) return null;

  const textIn = (selector: string) => collapsed(document.querySelector(selector)?.textContent);
  return {
    title: textIn('h1') || collapsed(document.title),
    byline: textIn('[rel="author"], [itemprop="author"], .author, .byline'),
    content,
    baseUrl: document.baseURI,
  };
}
