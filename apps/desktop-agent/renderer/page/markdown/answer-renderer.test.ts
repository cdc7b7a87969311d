/*
 * Puts short answers through the whole path, from rewriting the text to parsing it and drawing the
 * HTML, with the real Markdown engine and real formulas. Plain cases compare the complete HTML, so
 * a changed attribute or space fails them. Formula cases match patterns instead, because the
 * markup inside a formula is KaTeX's own. The last test looks only for what a formula must not
 * bring into the page.
 */
import { expect, test } from 'vitest';
import { createAnswerRenderer } from './answer-renderer.ts';
import { createMarkdownEngine } from './markdown-engine.ts';

/**
 * One renderer serves all cases. It makes its engine at the first render and keeps it, so the
 * cases also run on an engine that has been used before.
 */
const { render } = createAnswerRenderer(createMarkdownEngine);
/**
 * Written without line breaks, since render drops those between two tags.
 */
const item = (...items: string[]) => `<ul>${items.map((text) => `<li>${text}</li>`).join('')}</ul>`;

// Rows hold a name, the answer and its HTML. In the third, the label "Price" and the detail "20
// dollars" are joined to "- **Price:** 20 dollars" before parsing. The bullet before `x` stays a
// character because a block with inline code is left unrewritten. Headings move down two levels
// but stop at six: 1 becomes 3, while 4 and 6 both become 6.
test.each([
  ['nothing', '', ''],
  ['blanks', ' \n ', ''],
  ['a detail below its label', '- **Price**\n  : 20 dollars', item('<strong>Price:</strong> 20 dollars')],
  [
    'a lonely colon above a nested list',
    '- **Price**\r\n  :\r\n  - 20 dollars',
    item(`<strong>Price</strong>${item('20 dollars')}`),
  ],
  ['typed bullets', '• one\n  • two', item('one', 'two')],
  ['items apart', '1. one\n\n2. two\n \n3. three', '<ol><li>one</li><li>two</li><li>three</li></ol>'],
  [
    'code as it stands',
    '```\n• one\n\n- **a**\n: b',
    '<pre tabindex="0"><code>• one\n\n- **a**\n: b</code></pre>',
  ],
  ['prose with code as it stands', '• the `x`', '<p>• the <code>x</code></p>'],
  ['headings below the page’s own', '# a\n#### b\n###### c', '<h3>a</h3><h6>b</h6><h6>c</h6>'],
  ['a soft line break', 'one\ntwo', '<p>one two</p>'],
  ['a line break within a cell', 'a<br>b<BR/>c `<br>`', '<p>a<br>\nb<br>\nc <code>&lt;br&gt;</code></p>'],
  ['markup', '<b onclick="x()">hi</b>', '<p>&lt;b onclick=&quot;x()&quot;&gt;hi&lt;/b&gt;</p>'],
  ['a product', '2*3*4 mg, **2*3*4 mg** and a*b*c', '<p>2*3*4 mg, <strong>2*3*4 mg</strong> and a*b*c</p>'],
  [
    'emphasis at and within words',
    '*one* and the *n*th, これは*重*要',
    '<p><em>one</em> and the <em>n</em>th, これは<em>重</em>要</p>',
  ],
  ['file names', 'README.md and main.py', '<p>README.md and main.py</p>'],
  [
    'an address without its scheme',
    'See debian.org.',
    '<p>See <a href="http://debian.org" target="_blank" rel="noreferrer">debian.org</a>.</p>',
  ],
  ['what is to be ticked off', '- [ ] `tea`\n- [x] milk', item('☐ <code>tea</code>', '☑ milk')],
])('%s', (_what, text, html) => expect(render(text)).toBe(html));

test('a table can be scrolled and is named', () => {
  // The mark "--:" gives the second column the style "text-align:right", and the part after the
  // colon is repeated as align. Head cells are drawn by a rule that writes only the scope, so they
  // carry neither.
  expect(render('| a | b |\n|---|--:|\n| 1 | 2 |')).toBe(
    '<div class="markdown-table-wrap" role="region" aria-label="Comparison table" tabindex="0"><table>' +
      '<thead><tr><th scope="col">a</th><th scope="col">b</th></tr></thead>' +
      '<tbody><tr><td>1</td><td style="text-align:right" align="right">2</td></tr></tbody></table></div>',
  );
});

/**
 * The extra attribute comes last because the renderer sets it after target and rel.
 */
const link = (address: string, text: string, extra = '') =>
  `<p><a href="${address}" target="_blank" rel="noreferrer"${extra}>${text}</a></p>`;

// An address must itself begin with http: or https:, in either case, so "/x" and mailto: stay as
// typed text. An image becomes a link to its source, but inside another link only its text
// remains, as links cannot be nested.
test.each([
  ['[a](HTTPS://site.test/x)', link('HTTPS://site.test/x', 'a')],
  ['https://site.test/x', link('https://site.test/x', 'https://site.test/x')],
  ['[a](/x)', '<p>[a](/x)</p>'],
  ['[a](javascript:alert(1))', '<p>[a](javascript:alert(1))</p>'],
  ['[apply](mailto:me@site.test)', '<p>[apply](mailto:me@site.test)</p>'],
  ['[aPPly](https://jobs.test/1)', link('https://jobs.test/1', 'Apply', ' data-job-apply="true"')],
  ['![a chart](https://site.test/?q=secret)', link('https://site.test/?q=secret', 'a chart')],
  ['[![a chart](https://site.test/i)](https://site.test/p)', link('https://site.test/p', 'a chart')],
])('links of %s', (text, html) => expect(render(text)).toBe(html));

// In "$5 to $10" the second sign follows a space, and in "$5-$10" a digit follows it, so neither
// can close a formula. "$ecret$" is a single word of five letters with a small one among them,
// which is refused, while "$n$" is short enough to pass. A displayed formula with text after it is
// no block and stays within its paragraph.
test.each([
  ['an inline formula', 'so $x^2$ and \\(y\\) hold', /^<p>so <eq>.*<\/eq> and <eq>.*<\/eq> hold<\/p>$/],
  ['a formula within a line', 'so $$x$$ holds', /^<p>so <section><eqn>.*<\/eqn><\/section> holds<\/p>$/],
  ['a formula of its own', '$$\nx\n$$', /^<section><eqn>.*<\/eqn><\/section>$/],
  [
    'one right after its sentence',
    'where\n\\[ x\n\\]\nholds',
    /^<p>where<\/p><section>.*<\/section><p>holds<\/p>$/,
  ],
  [
    'one with a label',
    '$$x$$ (4.2)',
    /^<section class="eqno"><eqn>.*<\/eqn><span>\(4\.2\)<\/span><\/section>$/,
  ],
  ['an environment', '\\begin{matrix}a & b\\end{matrix}', /^<section><eqn>.*<mtable.*<\/section>$/],
  ['one in a list', '- a\n\n  $$\n  x\n  $$\n- b', /^<ul><li>.*<section><eqn>.*<\/section><\/li><li>/],
  ['text after a formula', '$$x$$ is what we look for', /is what we look for<\/p>$/],
  ['sums of money', 'from $5 to $10, or $5-$10', /^<p>from \$5 to \$10, or \$5-\$10<\/p>$/],
  [
    'passwords',
    'a$b$c, pa$$w0rd or pa$$w0rt, $ecret$, not $ABCD$ or the $n$th',
    /^<p>a\$b\$c, pa\$\$w0rd or pa\$\$w0rt, \$ecret\$, not <eq>.*<\/eq> or the <eq>.*<\/eq>th<\/p>$/,
  ],
  ['a sum before code', 'costs $5, see `$IP` now', /^<p>costs \$5, see <code>\$IP<\/code> now<\/p>$/],
  ['escaped signs', '\\$x$ and \\[1\\] note', /^<p>\$x\$ and \[1\] note<\/p>$/],
  ['one that cannot be read', '$\\frac{$', /^<p><eq><span class="katex-error"/],
])('formulas: %s', (_what, text, html) => expect(render(text)).toMatch(html));

test('a formula cannot bring links, classes, styles or images', () => {
  const commands = [
    '\\href{https://evil.test}{x}',
    '\\htmlClass{ui-button}{x}',
    '\\htmlStyle{position:fixed}{x}',
    '\\includegraphics{https://evil.test/i.png}',
  ];
  const html = render(commands.map((command) => `$${command}$`).join('\n'));
  // The source of a formula may still appear as text, so only tags and attributes are searched.
  // The \b keeps MathML's annotation tag from counting as a link, and KaTeX's own classes and
  // styles remain allowed.
  expect(html).not.toMatch(/<(a|img)\b|class="[^"]*ui-button|style="[^"]*fixed/);
});
