// A document's HTML, reduced to what is safe, and turned into plain text.
import MarkdownIt from 'markdown-it';
import sanitize from 'sanitize-html';

import { isIntegerWithin, textOf } from '#shared/checks.ts';
import { unescapeHtml } from '#shared/text/html-text.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { contentStyles } from '../../publishing/contract.ts';

export interface RichExport {
  /** The heading that the document begins with. */
  readonly title: string;
  /** The rest. The source of each picture is `imagePlaceholder` of its place in `images`. */
  readonly body: string;
  readonly text: string;
  readonly images: readonly { readonly url: string; readonly alt: string }[];
}

const GOOGLE_DOC_HTML_ELEMENTS = 'p h1 h2 h3 strong em ul ol li table thead tbody tr th td a br'.split(' ');
const RICH_ELEMENTS = [
  ...GOOGLE_DOC_HTML_ELEMENTS,
  ...'h4 h5 h6 span blockquote pre code hr s u img figure figcaption'.split(' '),
];
const SPANS = ['colspan', 'rowspan'];

const markdown = new MarkdownIt({ html: false, linkify: true });
// The review of an edit shows its lines, so the document has to keep them.
markdown.renderer.rules.softbreak = () => '<br>';

export const imagePlaceholder = (index: number) => `orvan-image:${index}`;

/** HTML with nothing but a document's basic elements. Of any other its text stays. */
export function sanitizeGoogleDocHtml(value: unknown): string {
  const cell: sanitize.Transformer = (tagName, given) => ({ tagName, attribs: cellSpans(given) });
  return sanitize(textOf(value).trim(), {
    allowedTags: GOOGLE_DOC_HTML_ELEMENTS,
    allowedAttributes: { a: ['href'], th: SPANS, td: SPANS },
    transformTags: {
      th: cell,
      td: cell,
      a(tagName, given) {
        const href = parseWebUrl(given.href?.trim().replaceAll('&amp;', '&'))?.href;
        return { tagName, attribs: { ...(href && { href }) } };
      },
    },
  });
}

function cellSpans(given: sanitize.Attributes): sanitize.Attributes {
  const valid = SPANS.filter((name) => isIntegerWithin(Number(given[name]), 1, 100));
  return Object.fromEntries(valid.map((name) => [name, String(Number(given[name]))]));
}

export function googleDocHtmlFromMarkdown(value: unknown): string {
  return sanitizeGoogleDocHtml(markdown.render(textOf(value).trim()));
}

/** The text of a document's HTML. The sanitiser has decoded every entity, and writes only four again. */
export function googleDocPlainTextFromHtml(html: string): string {
  // Blocks that the basic elements lack still end their line.
  const text = sanitizeGoogleDocHtml(html.replace(/<\/(?:h[4-6]|pre|figcaption)>/gi, '$&<br>'))
    .replace(/<a href="([^"]*)">(.*?)<\/a>/gs, '$2 ($1)')
    .replace(/<br \/>|<\/(?:li|p|h[123]|tr)>/g, '\n')
    .replaceAll('<li>', '• ')
    .replace(/<\/t[hd]>/g, '\t')
    .replace(/<[^>]*>/g, '');
  return unescapeHtml(text)
    .replaceAll('\u00a0', ' ')
    .replace(/[ \t]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** Google's export with its style sheet worked into the elements. Any other page, such as a sign-in, is empty. */
export function normalizeGoogleDocExport(exported: string): RichExport {
  const images: { url: string; alt: string }[] = [];
  if (!/<body[^>]*\sclass="[^"]*(?<![\w-])doc-content(?![\w-])/i.test(exported)) {
    return { title: '', body: '', text: '', images };
  }
  const styleOf = readStyleSheet(exported);
  const allowedStyles = { '*': contentStyles };
  let typography = '';

  const html = sanitize(exported, {
    allowedTags: RICH_ELEMENTS,
    nonTextTags: ['head', 'title', 'style', 'script', 'textarea', 'option'],
    allowedAttributes: {
      '*': ['style'],
      a: ['href'],
      img: ['src', 'alt', 'width', 'height'],
      td: SPANS,
      th: SPANS,
      ol: ['start'],
      li: ['value'],
    },
    allowedStyles,
    allowedSchemes: ['http', 'https', 'mailto'],
    allowedSchemesByTag: { img: ['orvan-image'] },
    allowProtocolRelative: false,
    transformTags: {
      '*'(tagName, given) {
        if (tagName === 'img') {
          const { src: url = '', alt = '' } = given;
          const size = Object.entries(given).filter(([name, value]) =>
            /^(?:width|height) \d{1,5}$/.test(`${name} ${value}`),
          );
          const src = imagePlaceholder(images.push({ url, alt }) - 1);
          return { tagName, attribs: { src, alt, ...Object.fromEntries(size) } };
        }
        const style = styleOf(tagName, given);
        if (tagName === 'body') typography = style;
        return { tagName, attribs: { ...(/^t[dh]$/.test(tagName) ? cellSpans(given) : given), style } };
      },
    },
  }).trim();

  const [, heading = '', rest = ''] = /^<h1\b[^>]*>(.*?)<\/h1>(.*)$/s.exec(html) ?? [];
  const standsAlone =
    heading.includes('<img') || !(googleDocPlainTextFromHtml(rest) || rest.includes('<img'));
  const body = standsAlone ? html : rest.trim();
  const wrapper = sanitize('<div></div>', {
    allowedAttributes: { div: ['style'] },
    allowedStyles,
    transformTags: { div: sanitize.simpleTransform('div', { style: typography }) },
  });
  return {
    title: googleDocPlainTextFromHtml(heading),
    body: wrapper === '<div></div>' ? body : wrapper.replace('</div>', () => `${body}</div>`),
    text: googleDocPlainTextFromHtml(html),
    images,
  };
}

/** Gives what an element looks like. An export's selectors are an element, a class, or both. */
function readStyleSheet(exported: string): (tagName: string, attributes: sanitize.Attributes) => string {
  const rules = [...exported.matchAll(/<style\b[^>]*>(.*?)<\/style>/gis)]
    .flatMap(([, sheet = '']) => sheet.split('}').map((rule) => rule.split('{')))
    .flatMap(([selectors = '', declarations = '']) =>
      // An `@import` may stand before the first selector.
      textOf(selectors.split(';').at(-1))
        .split(',')
        .map((selector) => /^([a-z][a-z\d]*)?(?:\.([a-z_][\w-]*))?$/i.exec(selector.trim()) ?? [])
        .map(([, tag, name]) => ({
          tag: tag?.toLowerCase(),
          name,
          declarations,
          weight: (tag ? 1 : 0) + (name ? 10 : 0),
        })),
    )
    .filter(({ weight }) => weight > 0)
    .sort((one, other) => one.weight - other.weight);

  return (tagName, { class: names = '', style = '' }) => {
    const classes = names.split(/\s+/);
    const applied = rules.filter(
      ({ tag = tagName, name }) => tag === tagName && (!name || classes.includes(name)),
    );
    return [...applied.map(({ declarations }) => declarations), style].filter(Boolean).join(';');
  };
}
