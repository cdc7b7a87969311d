import { convertToHtml } from 'mammoth';
import { expect, test } from 'vitest';

import { openTestRuntime } from '../../testing/open-test-runtime.ts';

test('a report opens in another reader of its format, with its headings, lists and secure sources', async () => {
  const { post } = await openTestRuntime();
  expect(await post('/api/reports/docx', { content: ' \x01' })).toMatchObject({
    status: 400,
    body: { error: 'Research report content is required.' },
  });
  const { body } = await post('/api/reports/docx', {
    title: 'Q3 Market Scan: Acme & Co.',
    content: '## Rivals\r\n- <Bolt>\x00\n2) Grow\n#### Small print',
    createdAt: '2026-03-15T12:00:00Z',
    sources: [
      { url: 'https://a.example/', name: 'A' },
      { url: 'https://a.example/' },
      { url: 'http://b.example/' },
    ],
  });
  expect(body.filename).toBe('q3-market-scan-acme-co.docx');
  const { value } = await convertToHtml({ buffer: Buffer.from(String(body.data), 'base64') });
  expect(value).toMatch(/^<p>Q3 Market Scan: Acme &amp; Co\.<\/p><p><em>.*March.*2026<\/em><\/p>/);
  expect(value).toContain(
    '<h2>Rivals</h2><ul><li>&lt;Bolt&gt;</li></ul><ol><li>Grow</li></ol><p>#### Small print</p><h1>',
  );
  expect(value).toMatch(
    /<\/h1><ul><li><strong>A: <\/strong><a href="https:\/\/a.example\/">[^<]*<\/a><\/li><\/ul>$/,
  );
});
