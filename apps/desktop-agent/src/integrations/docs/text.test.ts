import { expect, test } from 'vitest';

import { googleDocsExportUrl } from '#shared/integrations/google-docs-url.ts';
import { googleDocSourceEdits, validateGoogleDocEdits } from './doc-edits.ts';
import { googleDocPlainTextFromHtml, normalizeGoogleDocExport } from './doc-html.ts';
import { googleSheetsSpreadsheetReference, googleSheetTextFromRows, parseDelimited } from './sheet-text.ts';

test('an export keeps its account and its tab', () => {
  const docs = 'https://docs.google.com';
  expect(googleDocsExportUrl(`${docs}/document/u/1/d/a-1/edit?x=1&authuser=2&tab=t.0`)).toBe(
    `${docs}/document/u/1/d/a-1/export?format=txt&tab=t.0&authuser=2`,
  );
  expect(googleDocsExportUrl('https://example.com/document/d/a')).toBeNull();
  expect(googleSheetsSpreadsheetReference(`${docs}/spreadsheets/u/1/d/b/edit?gid=3#gid=4`)?.exportUrl).toBe(
    `${docs}/spreadsheets/u/1/d/b/export?format=csv&gid=3`,
  );
});

test('an export is reduced to safe HTML that carries its typography', () => {
  const sheet =
    '@import url(x);p.a{color:red}.a{color:blue;position:fixed;font-weight:700}p{color:green}.doc-content{font-size:11pt}';
  const body = `<h1>Plan &amp;lt; &#x1F600;</h1><p class="a" onclick="x()">See <a href="javascript:x()">it</a></p><script>x()</script>
<table><tr><td colspan="02" rowspan="101">Cell</td></tr></table><img src="images/1.png" alt="Chart" width="10%">`;
  const exported = `<html><head><title>Tab</title><style>${sheet}</style></head><body class="c1 doc-content">${body}</body></html>`;
  expect(normalizeGoogleDocExport(exported)).toEqual({
    title: 'Plan &lt; 😀',
    text: 'Plan &lt; 😀\nSee it\n\nCell',
    images: [{ url: 'images/1.png', alt: 'Chart' }],
    body: `<div style="font-size:11pt"><p style="color:green;color:blue;font-weight:700;color:red">See <a>it</a></p>
<table><tr><td colspan="2">Cell</td></tr></table><img src="orvan-image:0" alt="Chart" /></div>`,
  });
  expect(normalizeGoogleDocExport('<html><body>Sign in</body></html>').text).toBe('');
  expect(
    googleDocPlainTextFromHtml(
      '<p>A&nbsp;<a href="https://a.org/?b&amp;c">link</a></p><ul><li>One</li></ul>',
    ),
  ).toBe('A link (https://a.org/?b&c)\n• One');
});

test.each([
  ['empty_proposal', []],
  [
    'unsupported_edit_type',
    [{ edit_type: 'append_text', replacement_text: 'More' }, { edit_type: 'delete' }],
  ],
  ['find_text_not_found', [{ edit_type: 'replace_text', find_text: 'in  April' }]],
  ['unchanged_edit', [{ edit_type: 'replace_document', replacement_text: 'We launch in April.' }]],
  ['empty_replacement', [{ edit_type: 'append_text', replacement_html: '<img src="x">' }]],
])('a proposal is rejected whole for %s', (reason, proposal) => {
  expect(validateGoogleDocEdits(proposal, 'We launch in April.')).toMatchObject({ reason, edits: [] });
});

test('an edit names the one place that it changes, in what the edits before it leave', () => {
  const text = 'The April party was fun.\nWe launch in April.\n* Cake: Bob\n* open\n* open';
  const edit = (find_text: string, replacement_text: string, replace_all = false) => {
    return { edit_type: 'replace_text', find_text, replacement_text, replace_all };
  };
  const judge = (isRepair: boolean, ...edits: unknown[]) => validateGoogleDocEdits(edits, text, isRepair);
  for (const isRepair of [false, true])
    expect(judge(isRepair, edit('April', 'May')).reason).toBe('ambiguous_find_text');
  expect(judge(false, edit('April', 'May', true)).reason).toBeNull();
  expect(judge(false, edit('in April', 'in May')).edits).toMatchObject([
    { before: 'The April party was fun.\nWe launch ', after: '.\n* Cake: Bob\n* open\n* open' },
  ]);
  // Only the first of these edits brings a second "party".
  const chain = [edit('launch in April', 'party in May'), edit('party', 'fair')];
  expect(judge(false, ...chain)).toMatchObject({ reason: 'ambiguous_find_text', editIndex: 1 });
  // No more words can tell one of these from the other.
  expect([false, true].map((isRepair) => judge(isRepair, edit('open', 'Eve')).reason)).toEqual([
    'ambiguous_find_text',
    null,
  ]);
});

test('a document gets the lines that the review of an edit shows', () => {
  const proposal = [{ edit_type: 'append_text', replacement_text: 'Mon: 7 – 18\nSun: *closed*' }];
  expect(validateGoogleDocEdits(proposal, '').edits).toMatchObject([
    {
      replacement_text: 'Mon: 7 – 18\nSun: closed',
      replacement_html: '<p>Mon: 7 – 18<br />Sun: <em>closed</em></p>',
    },
  ]);
});

test('a finished source is inserted whole or not at all', () => {
  const insert = (html: string) => googleDocSourceEdits('append_text', { document: { html } }, '').edits;
  expect(insert('<h2 style="x">Report</h2>')).toMatchObject([{ replacement_html: '<h2>Report</h2>' }]);
  expect(insert('<p>Report</p><img src="x">')).toEqual([]);
});

test('a sheet is shown by the addresses of its cells', () => {
  const rows = parseDelimited('\uFEFFName,"a, ""b""\r\nc"\r\n\r\n5" nail, ,3\r\n', ',');
  expect(googleSheetTextFromRows(rows, 'export').split('\n')).toEqual([
    'Active worksheet export: 3 rows x 3 columns; 2 populated rows.',
    'A1: Name | B1: a, "b"\\nc',
    'A3: 5" nail | C3: 3',
  ]);
  expect(googleSheetTextFromRows([[...Array(702).fill(''), 'x']], 'export')).toContain('AAA1: x');
});
