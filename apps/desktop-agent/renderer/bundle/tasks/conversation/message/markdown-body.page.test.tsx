import { render } from 'preact';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { brokenOff, withoutHalfMarks } from '#shared/text/growing-markdown.ts';
import { createAnswerRenderer } from '../../../../page/markdown/answer-renderer.ts';
import { createMarkdownEngine } from '../../../../page/markdown/markdown-engine.ts';
import { flushSync } from '../../../core/flush-sync.ts';
import { MarkdownBody } from './markdown-body.tsx';

const renderer = createAnswerRenderer(createMarkdownEngine);
const rendered = vi.fn(renderer.render);
beforeAll(() => {
  vi.stubGlobal('OrvanMarkdown', { render: rendered });
});
afterAll(() => vi.unstubAllGlobals());

const place = document.createElement('div');
const body = () => place.firstElementChild as HTMLElement;
const draw = (text: string, isGrowing = true) =>
  flushSync(() => render(<MarkdownBody text={text} isGrowing={isGrowing} />, place));
beforeEach(() => render(null, place));

test('each block begins where its language does, and code and addresses on the left', () => {
  draw('القاهرة (Cairo).\n\n- `npm` هو\n- اثنان\n\nSee https://site.test.\n\n```\ncode\n```', false);
  const directions = [...body().querySelectorAll<HTMLElement>('[dir]')].map(({ localName, dir }) => [
    localName,
    dir,
  ]);
  expect(directions).toEqual([
    ['p', 'auto'],
    ['ul', 'auto'],
    ['code', 'ltr'],
    ['p', 'auto'],
    ['a', 'ltr'],
    ['pre', 'ltr'],
    ['code', 'ltr'],
  ]);
});

const ANSWERS = [
  `# Title

Text with **words**
and more.

- one

  with more to it

- two
  \`\`\`
  code

  Code
  \`\`\`

1. first

2. second

• **Price**
  : 20 dollars

Text`,
  `\`\`\`js
const a = 1;

Const.b();

# comment
\`\`\`

Money: $5.

$$
x

y = \\frac{1}{2}
$$

\\begin{cases}

a & b

\\end{cases}

\\[ a \\]

Text`,
  `| a | b |
|---|---|
| 1 | 2 |

> Quoted

Under a line
---

End of [it](https://site.test).`,
];

test.each(ANSWERS)('an answer looks at every moment as if it had been drawn at once (%#)', (answer) => {
  for (let length = 1; length <= answer.length; length++) {
    const text = withoutHalfMarks(answer.slice(0, length));
    draw(answer.slice(0, length));
    const whole = document.createElement('div');
    flushSync(() => render(<MarkdownBody text={text} />, whole));
    expect(body().isEqualNode(whole.firstElementChild), `${text}\n\nis drawn as ${body().innerHTML}`).toBe(
      true,
    );
  }
});

test('what is complete of an answer is neither rendered nor drawn again, until all of it is there', () => {
  const paragraph = 'A paragraph of the answer.\n\n';
  draw(paragraph.repeat(2));
  const first = body().firstChild;
  draw(paragraph.repeat(50));
  rendered.mockClear();
  draw(`${paragraph.repeat(50)}And`);
  const length = rendered.mock.calls.reduce((sum, [text]) => sum + String(text).length, 0);
  expect(length).toBeLessThan(3 * paragraph.length);
  expect(body().childNodes).toHaveLength(51);
  expect(body().firstChild).toBe(first);

  draw('See [it].\n\nText.\n\n[it]: https://site.test');
  expect(body().querySelector('a')).toBeNull();
  draw('See [it].\n\nText.\n\n[it]: https://site.test', false);
  expect(body().querySelector('a')).not.toBeNull();
});

test('what somebody selects or presses stays while its block is written on', () => {
  document.body.append(place);
  draw('- A **fine** [page](https://site.test) for tea\n- Ano');
  const link = body().querySelector('a');
  getSelection()?.setBaseAndExtent(link?.firstChild as Node, 1, link?.nextSibling as Node, 4);
  expect(String(getSelection())).toBe('age for');
  for (const isGrowing of [true, false]) {
    draw('- A **fine** [page](https://site.test) for tea\n- Another **one**', isGrowing);
    expect([String(getSelection()), body().querySelector('a')]).toEqual(['age for', link]);
  }
  place.remove();
});

test.each([
  ['Heights:\n\n| Place | Height |\n| --', 'Heights:'],
  ['| a | b |\n|---|---|\n| 1 | 2 |\n| 3', '| a | b |\n|---|---|\n| 1 | 2 |'],
  ['The force is $F = G \\frac{m', 'The force is'],
  ['It is\n\n$$\n\\int_0^1 x', 'It is'],
  ['It costs $5 and', 'It costs $5 and'],
  ['See [the page](https://site.te', 'See'],
  ['This is **impor', 'This is impor'],
  ['The *lea', 'The lea'],
  ['It is ~~gon', 'It is gon'],
  ['It is \\[ x \\]', 'It is \\[ x \\]'],
  ['- **Price:**', '- **Price:**'],
  ['Run `npm test`', 'Run `npm test`'],
  ['Run `npm te', 'Run npm te'],
  ['```js\nconst a = `x ${b', '```js\nconst a = `x ${b'],
  ['2 * 3 and a_b', '2 * 3 and a_b'],
  ['1. Tea\n   -', '1. Tea'],
  ['1. Tea\n2', '1. Tea'],
  ['- Tea\n- [ ]', '- Tea'],
])('of %j no half table, formula or mark is seen', (text, shown) => {
  expect(withoutHalfMarks(text).trim()).toBe(shown);
});

const CODE = 'pre > code';
test.each([
  ['Run:\n\n```js\nconst a = 1;\n\nConst', CODE, 'const a = 1;\n\nConst\n'],
  ['```js\na\n``', CODE, 'a\n'],
  ['````md\n```js\na\n```\n', CODE, '```js\na\n```\n'],
  ['1. Run\n   ~~~sh\n   npm te', `li ${CODE}`, 'npm te\n'],
  ['- ```js\n  a', `li ${CODE}`, 'a\n'],
  ['> ```js\n> a', `blockquote ${CODE}`, 'a\n'],
  ['```js\na\n```', CODE, 'a\n'],
  ['| a | b |\n|---|---|\n| 1 | 2 |\n| 3', 'tbody', '12'],
  ['- Tea\n- ', 'ul', 'Tea'],
  ['It is\n\n$$\n\\int_0^1 x', 'p:first-child', 'It is'],
])('why %j gets no further is no part of it', (written, selector, text) => {
  draw(`${brokenOff(written)}\n\n_Stopped._`, false);
  expect([...body().querySelectorAll(selector)].map(({ textContent }) => textContent)).toEqual([text]);
  expect(body().lastElementChild?.outerHTML).toMatch(/^<p[^>]*><em>Stopped.<\/em><\/p>$/);
});
