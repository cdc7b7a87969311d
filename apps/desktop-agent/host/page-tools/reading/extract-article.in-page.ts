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
    'script, style, noscript, nav, header, footer, aside, form, iframe, button, input, select, textarea, [aria-hidden="true"], h1, figure, table, svg, video, audio, canvas, object, [hidden]';
  const BYLINE = '[rel="author"], [itemprop="author"], .author, .byline';
  const BLOCK = /^(h[2-6]|p|ul|ol|blockquote|pre)$/;
  const INLINE =
    /^(a|abbr|b|bdi|br|cite|code|del|dfn|em|font|i|ins|kbd|mark|q|s|samp|small|span|strong|sub|sup|time|tt|u|var)$/;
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

  /** The content of an element: its blocks as they are, and as paragraphs what stands between them. */
  function blocksIn(parent: Element): string {
    const blocks = [''];
    const loose = parent.ownerDocument.createElement('p');
    function endParagraph(): void {
      if (collapsed(loose.textContent) !== '') blocks.push(loose.outerHTML);
      loose.replaceChildren();
    }
    for (const child of [...parent.childNodes]) {
      if (
        !(child instanceof Element) ||
        (INLINE.test(child.localName) && !child.querySelector('p, pre, div'))
      ) {
        loose.append(child);
        continue;
      }
      endParagraph();
      blocks.push(BLOCK.test(child.localName) ? child.outerHTML : blocksIn(child));
    }
    endParagraph();
    return blocks.join('');
  }

  const candidates = [
    ...document.querySelectorAll<HTMLElement>('article, main, [role="main"]'),
    document.body,
  ];
  const scores = candidates.map((element) => (element ? scoreOf(element) : -1));
  const highest = Math.max(...scores);
  const best = candidates[scores.indexOf(highest)];
  if (!best || highest < LEAST_SCORE) return null;

  const textIn = (selector: string) => collapsed(document.querySelector(selector)?.textContent);
  const byline = textIn(BYLINE);
  const withoutBy = (text?: string | null) => collapsed(text).replace(/^by /i, '');
  const isByline = (element?: Element | null) =>
    Boolean(element) && withoutBy(element?.textContent) === withoutBy(byline);

  // In a document without a window, the copy's images and custom elements do nothing.
  const copy = document.implementation.createHTMLDocument().importNode(best, true);
  const originals = best.querySelectorAll('*');
  for (const [index, element] of copy.querySelectorAll('*').entries()) {
    const original = originals[index];
    if (element.matches(CLUTTER) || (original && getComputedStyle(original).display === 'none'))
      element.remove();
  }
  // It stands above the article already.
  let line = copy.querySelector(BYLINE);
  while (isByline(line?.parentElement)) line = line?.parentElement ?? null;
  if (isByline(line) && !line?.parentElement?.closest('p')) line?.remove();
  const content = blocksIn(copy);
  if (content === '' || collapsed(copy.textContent).length < LEAST_TEXT) return null;

  return {
    title: textIn('h1') || collapsed(document.title),
    byline,
    content,
    baseUrl: document.baseURI,
  };
}
