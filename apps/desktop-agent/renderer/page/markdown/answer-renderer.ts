import type { MarkdownIt, MarkdownItOptions, StateCore, StateInline, Token } from 'markdown-it';
import { keepStarInWord } from '#shared/text/signs-in-words.ts';
import type { MarkdownGlobal } from '../../contracts/globals/markdown.ts';
import { normalizeAnswer } from './normalize-answer.ts';

const TABLE_START =
  '<div class="markdown-table-wrap" role="region" aria-label="Comparison table" tabindex="0"><table>';

/** Others are those of files or begin a sentence: README.md and main.py are no websites. */
const BARE_ADDRESS_ENDINGS = [
  ...['com', 'org', 'net', 'edu', 'gov', 'info', 'biz', 'io', 'ai', 'dev', 'app', 'shop'],
  ...['eu', 'uk', 'de', 'fr', 'nl', 'ch', 'se', 'dk', 'es', 'jp', 'kr', 'au', 'nz', 'ca', 'br', 'mx'],
];

/** Turns the answers of language models into HTML that can be put into the page as it is. */
export function createAnswerRenderer(
  createEngine: (settings: MarkdownItOptions) => MarkdownIt,
): MarkdownGlobal {
  let engine: MarkdownIt | undefined;
  return {
    render(text) {
      engine ??= createAnswerEngine(createEngine);
      const answer = normalizeAnswer(engine, text);
      // Code scrolls sideways, so the keyboard must reach it.
      return engine.render(answer).trim().replaceAll('>\n<', '><').replaceAll('<pre>', '<pre tabindex="0">');
    },
  };
}

function createAnswerEngine(createEngine: (settings: MarkdownItOptions) => MarkdownIt): MarkdownIt {
  const engine = createEngine({ html: false, breaks: false, linkify: true, typographer: false });
  engine.validateLink = isWebAddress;
  engine.linkify.tlds(BARE_ADDRESS_ENDINGS).set({ fuzzyLink: true, fuzzyEmail: false });
  engine.inline.ruler.before('autolink', 'answer_breaks', breakLine);
  engine.inline.ruler.before('emphasis', 'answer_stars', keepStarInWord);
  engine.core.ruler.push('answer_links', finishLinks);
  engine.core.ruler.push('answer_checklists', drawCheckboxes);
  Object.assign(engine.renderer.rules, {
    softbreak: () => ' ',
    heading_open: (tokens: Token[], index: number) => `<${headingTag(tokens[index])}>`,
    heading_close: (tokens: Token[], index: number) => `</${headingTag(tokens[index])}>\n`,
    table_open: () => TABLE_START,
    table_close: () => '</table></div>\n',
    th_open: () => '<th scope="col">',
  });
  engine.core.ruler.push('answer_columns', nameSides);
  return engine;
}

/** A cell says its side also where the head of its column can ask for it. */
function nameSides({ tokens }: StateCore): void {
  for (const token of tokens) {
    const side = token.tag === 'td' && String(token.attrGet('style') ?? '').split(':')[1];
    if (side) token.attrSet('align', side);
  }
}

/** Breaks the line in a table's cell, which has no other way to say that one ends. */
function breakLine(state: StateInline, silent: boolean): boolean {
  const [found] = /^<br *\/?>/i.exec(state.src.slice(state.pos, state.pos + 8)) ?? [];
  if (!found) return false;
  if (!silent) state.push('hardbreak', 'br', 0);
  state.pos += found.length;
  return true;
}

function isWebAddress(address: string): boolean {
  return (
    /^https?:/i.test(address) && /^https?:$/.test(URL.parse(address, 'https://page.invalid')?.protocol ?? '')
  );
}

/** The level of a heading in an answer. The page's own headings stand above it. */
function headingTag(token: Token | undefined): string {
  return `h${Math.min(Number(token?.tag.slice(1)) + 2, 6)}`;
}

function finishLinks({ tokens, Token }: StateCore): void {
  for (const token of tokens) {
    if (!token.children) continue;
    token.children = linkImages(token.children, Token);
    token.children.forEach(finishLink);
  }
}

function finishLink(token: Token, index: number, siblings: Token[]): void {
  if (token.type !== 'link_open') return;
  token.attrSet('target', '_blank');
  token.attrSet('rel', 'noreferrer');
  const [text, end] = siblings.slice(index + 1);
  if (text?.type !== 'text' || end?.type !== 'link_close' || !/^apply$/i.test(text.content)) return;
  token.attrSet('data-job-apply', 'true');
  text.content = 'Apply';
}

/** Items that begin with "[ ]" or "[x]" are those of a list to tick off. */
function drawCheckboxes({ tokens }: StateCore): void {
  for (const [index, { children }] of tokens.entries()) {
    const text = children?.[0];
    if (text?.type !== 'text' || tokens[index - 2]?.type !== 'list_item_open') continue;
    text.content = text.content.replace(/^\[([ x])\](?=\s|$)/i, (_box, mark) => (mark === ' ' ? '☐' : '☑'));
  }
}

/**
 * An image would be fetched as soon as the answer shows, and its address may carry away what the agent read.
 * So the person decides: it is a link.
 */
function linkImages(tokens: readonly Token[], TokenType: typeof Token): Token[] {
  let depth = 0;
  return tokens.flatMap((token) => {
    depth += Number(token.type === 'link_open') - Number(token.type === 'link_close');
    if (token.type !== 'image') return token;
    const text = new TokenType('text', '', 0);
    text.content = token.content || 'Image';
    if (depth > 0) return text;
    const start = new TokenType('link_open', 'a', 1);
    start.attrSet('href', token.attrGet('src') ?? '');
    return [start, text, new TokenType('link_close', 'a', -1)];
  });
}
