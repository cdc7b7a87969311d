/*
 * Checks what is left of a Markdown answer once its marks are gone, for the screen and for the
 * voice. Code and formulas are set aside first and put back last, so the rows mix them with
 * emphasis, links and prices to show that neither spoils the other. The spoken form is also put in
 * one line and loses its web addresses.
 */
import { expect, test } from 'vitest';

import { plainAnswer, speechTextForAnswer } from './plain-answer.ts';

// Blanks decide here: emphasis has to open right before a word, so "2 ** 3 * 4 ** 2" keeps its
// stars. In "$5 here, 10$" a digit and no sign of a formula follow the first dollar, so it opens
// none.
test.each([
  'Take 1/2 tablet at 8:30.',
  'It is 6:54:26 PM, and the score was 3:1.',
  'It’s Anna’s turn, said "Bob".',
  '2*3 is 6, 5 > 3, 5 < 7 and 2 ** 3 * 4 ** 2 is more.',
  'C# and F#, issue #42, ~5 km, snake_case_name and file_a|file_b.',
  'Press [Enter] or {x}: a - b.',
  'Pay $5 here, 10$ there, and look into $HOME/$USER.',
])('says %s as it is', (text) => {
  expect(speechTextForAnswer(text)).toBe(text);
});

test.each([
  ['It is **noon**, _really_, and ***soon, **so** it is***.', 'It is noon, really, and soon, so it is.'],
  ['これは**重要**です。', 'これは重要です。'],
  ['## Tea\n\n> Pour *slowly*.\n\n- `green`\n- ~~black~~', 'Tea; Pour slowly. green'],
  ['See [the page](https://a.example/b_(c)) or https://a.example/x?y=1.', 'See the page or .'],
  ['It costs ~~$40~~ **$25**.\n~~**Noon**~~ At ~**5** pm.', 'It costs $25. At ~5 pm.'],
  ['| Tea | Minutes |\n| --- | ---: |\n| Green \\| black | 2 |', 'Tea, Minutes; Green | black, 2'],
  ['Run this:\n```sh\nls -la *.txt\n```\n2 \\* 3', 'Run this: See the written code. 2 * 3'],
  ['**Open `__init__.py`** or `a*b*c`.', 'Open __init__.py or a*b*c.'],
  ['It is a$b$c, pa$$w0rd and pa$$w0rt, or $ecret$.', 'It is a$b$c, pa$$w0rd and pa$$w0rt, or $ecret$.'],
  ['For $n = 5$ it is $\\frac{n}{2}$, or $5 to $6.', 'For n = 5 it is n/2, or $5 to $6.'],
  ['So:\n\n\\[ x^2 \\]\n\n$$\ny_1 * y_2\n$$', 'So: the written formula; the written formula'],
  [
    '1. Spoons of flour: 6\n2. Eggs: 2  \n3. Salt (“a bit.”)\n\nMix.',
    '1. Spoons of flour: 6; 2. Eggs: 2; 3. Salt (“a bit.”) Mix.',
  ],
])('of %j it says %j', (markdown, said) => {
  expect(speechTextForAnswer(markdown)).toBe(said);
});

test('code and formulas are shown as they were written', () => {
  const code = '# Sums\n- **a** _b_';
  expect(plainAnswer(`*Do* this:\n\`\`\`\n${code}\n\`\`\`\nin \`__main__\`, for $a_1 * b_1$.`)).toBe(
    `Do this:\n${code}\nin __main__, for a_1 * b_1.`,
  );
});

// Digits before a fraction get a blank, lest 2\frac{1}{2} read as 21/2. For x^{10} there are
// raised digits, but e^{-x} has no raised x and falls back to e^(-x).
test.each([
  ['\\frac{1}{2} \\times \\frac{1}{3} = \\frac{1}{6}', '1/2 × 1/3 = 1/6'],
  ['2\\frac{1}{2}\\text{ cups}, 2{,}5\\,\\%', '2 1/2 cups, 2,5 %'],
  ['\\frac{2x}{\\frac{a}{b}} \\le \\left(x^{10} - e^{-x}\\right)', '(2x)/(a/b) ≤ (x¹⁰ - e^(-x))'],
  ['\\sqrt{2} \\cdot \\pi r^2, 20^\\circ C', '√2 · π r², 20° C'],
  // As plain text these would be other numbers, or nothing.
  ...[
    '\\frac{1}{2}x',
    '3/\\frac{1}{2}',
    '12.5\\frac{1}{2}',
    '\\sqrt{2}x',
    '\\sum_{i=1}^{n} i',
    '\\frac12',
  ].map((tex) => [tex, tex]),
])('the formula %s is shown as %s', (tex, shown) => {
  // A formula that is given up loses its \( and \) but nothing within.
  expect(plainAnswer(`\\(${tex}\\)`)).toBe(shown);
});
