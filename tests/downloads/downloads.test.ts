import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { startTestSite } from '#shell/testing/test-site.ts';
import { expect } from '../fixture/test.ts';
import { eventually, test } from '../page-tools/browsing-fixture.ts';

test('downloads are saved under free names, controlled from the toolbar and listed on their page', async ({
  desk,
}) => {
  const { ui, folder } = desk;
  await using site = await startTestSite({
    '/': '<title>Files</title><a href="/report" target="_blank">Report</a> <a href="/endless">Endless</a> <a href="/flaky">Flaky</a>',
    '/report': (_, response) =>
      void response.writeHead(200, { 'content-disposition': 'attachment; filename="report.csv"' }).end('new'),
    '/flaky': (_, response) => {
      const head = { 'content-disposition': 'attachment; filename="flaky.bin"', 'content-length': 5 };
      response.writeHead(200, head);
      if (isConnected) response.end('whole');
      else response.write('wh', () => response.destroy());
    },
    '/endless': (_, response) =>
      void response
        .writeHead(200, {
          'content-disposition': 'attachment; filename="big.zip"',
          'content-length': 4_000_000,
        })
        .write(Buffer.alloc(2_000_000)),
  });
  let isConnected = false;
  await writeFile(join(folder, 'report.csv'), 'old');
  const page = await desk.visit(`${site.origin}/`, 'Files');
  await page.goto(`${site.origin}/?again`);
  const list = ui.getByRole('dialog', { name: 'Recent download history' });

  await page.getByText('Report').click();
  await desk.announced('report (1).csv: Downloaded');
  expect(await readFile(join(folder, 'report (1).csv'), 'utf8')).toBe('new');
  expect(await readFile(join(folder, 'report.csv'), 'utf8')).toBe('old');
  // The tab that the link opened has gone again.
  await eventually(async () =>
    expect(await ui.evaluate(() => window.orvanBrowser?.listPages?.())).toMatchObject({
      pages: [{ title: 'Files' }],
    }),
  );
  await ui.locator('#browser-back:enabled').waitFor();
  await list.getByRole('button', { name: 'Close downloads' }).click();
  await desk.shown();

  await page.getByText('Endless').click();
  await desk.announced('big.zip');
  await list.getByRole('button', { name: 'Pause big.zip' }).click();
  await list.getByText(/^Paused · /).waitFor();
  await list.getByRole('button', { name: 'Resume big.zip' }).click();
  await list.getByRole('button', { name: 'Pause big.zip' }).waitFor();
  await list.getByRole('button', { name: 'Cancel big.zip' }).click();
  await list.getByText('Cancelled').waitFor();

  await page.getByText('Flaky').click();
  await desk.announced('flaky.bin: Interrupted · ');
  isConnected = true;
  await list.getByRole('button', { name: /^(Resume|Try again) flaky.bin/ }).click();
  await desk.announced('flaky.bin: Downloaded');
  expect(await readFile(join(folder, 'flaky.bin'), 'utf8')).toBe('whole');

  const saved = await ui.evaluate(() => {
    const png = document.createElement('canvas').toDataURL();
    return window.orvanBrowser?.saveSocialImage?.(png, '../my post!.jpg');
  });
  expect(saved).toMatchObject({ ok: true, filename: 'my-post.png' });
  const pdf = ui.evaluate(() => window.orvanBrowser?.downloadTaskPdf?.({ title: 'Plan', landscape: false }));
  await desk.application.press('Save');
  expect(await readFile((await pdf)?.filePath ?? '', 'latin1')).toMatch(/^%PDF/);

  await list.getByRole('button', { name: 'Close downloads' }).click();
  const library = await desk.visit('orvanta://downloads', 'route=downloads');
  const names = () => library.locator('li b').allTextContents();
  await eventually(async () => expect(await names()).toHaveLength(5));
  await library.getByRole('button', { name: 'Documents' }).click();
  await eventually(async () => expect(await names()).toEqual(['report (1).csv']));
  await library.getByRole('button', { name: 'Clear all' }).click();
  await library.getByRole('button', { name: 'Clear list' }).click();
  await library.getByText('No downloads yet.').waitFor();
  expect(await readdir(folder)).toHaveLength(5);
}, 240_000);
