// What answers are written in, as somebody would type it into a mail.
import MarkdownIt, { type Token } from 'markdown-it';
import { keepStarInWord } from '#shared/text/signs-in-words.ts';

const markdown = new MarkdownIt();
markdown.inline.ruler.before('emphasis', 'star in word', keepStarInWord);

const nothing = () => '';
const newLine = () => '\n';
const newParagraph = () => '\n\n';
const contentOf = (tokens: readonly Token[], index: number) => tokens[index]?.content ?? '';

markdown.renderer.renderToken = nothing;
Object.assign(markdown.renderer.rules, {
  text: contentOf,
  code_inline: contentOf,
  image: contentOf,
  fence: (tokens: readonly Token[], index: number) => `${contentOf(tokens, index)}\n`,
  code_block: (tokens: readonly Token[], index: number) => `${contentOf(tokens, index)}\n`,
  softbreak: newLine,
  hardbreak: newLine,
  heading_close: newParagraph,
  paragraph_close: (tokens: readonly Token[], index: number) => (tokens[index]?.hidden ? '\n' : '\n\n'),
  list_item_open(tokens: readonly Token[], index: number) {
    const { level = 1, info = '', markup = '' } = tokens[index] ?? {};
    return `${'  '.repeat((level - 1) / 2)}${info ? `${info}${markup}` : '-'} `;
  },
  bullet_list_close: newLine,
  ordered_list_close: newLine,
  th_close: () => '\t',
  td_close: () => '\t',
  tr_close: newLine,
  table_close: newLine,
  // Keeps the marks of a text that is struck out. An old price beside the new one must still look given up.
  s_open: () => '~~',
  s_close: () => '~~',
  link_close(tokens: readonly Token[], index: number) {
    const opened = tokens.findLastIndex(({ type }, at) => at < index && type === 'link_open');
    const address = String(tokens[opened]?.attrGet('href') ?? '');
    const words = tokens
      .slice(opened, index)
      .map((token) => token.content)
      .join('');
    return [words, `${words}/`, `mailto:${words}`].includes(address) ? '' : ` (${address})`;
  },
});

export function plainText(answer: string): string {
  return markdown
    .render(answer)
    .replace(/[ \t]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
