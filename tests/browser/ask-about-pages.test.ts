import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright-core';

import { membersOf } from '#shared/checks.ts';
import type { PageMethods } from '#shared/contracts/host.ts';
import { startTestSite, type TestPage } from '#shell/testing/test-site.ts';
import { printHandbook } from '../../apps/desktop-agent/src/documents/testing/sample-pdf.ts';
import * as person from '../ask/ask-fixture.ts';
import { expect, test } from '../fixture/test.ts';

type HostInPage = { readonly orvanBrowser: Required<PageMethods> };

const PATIENT = { timeout: 60_000 };

const asPdf =
  (bytes: Buffer | string): TestPage =>
  (_request, response) =>
    response.setHeader('content-type', 'application/pdf').end(bytes);

/** Opens a tab, and gives what asks about it. The first questions may come while it still loads. */
async function openTab(window: Page, url: string) {
  const { id } = await window.evaluate(
    (url) => (globalThis as unknown as HostInPage).orvanBrowser.create({ url }),
    url,
  );
  return async (message: string) => {
    const tab = { activeBrowserPageId: id, activeBrowserUrl: url, activePageContext: true };
    const result = await window.evaluate(
      async (turn) => {
        const body = { ...turn, threadId: crypto.randomUUID(), privateSession: false };
        return (await globalThis.window.OrvanApi.request('/api/agent-turn', { method: 'POST', body })).json();
      },
      { ...tab, message },
    );
    const { assistantMessage, error, execution } = membersOf(result);
    return { said: assistantMessage ?? error, sources: membersOf(execution).sources };
  };
}

test('questions about a page and about a long PDF are answered with their source', {
  timeout: 240_000,
}, async ({ application, service, userDataFolder }) => {
  const handbook = await printHandbook();
  await using site = await startTestSite({
    '/visit':
      '<title>Visit</title><p>Tickets cost 12 euros.<p>The museum opens at nine.<p hidden>It opens never.',
    '/hours': '<title>Hours</title><p>Dogs stay outside.<p>The garden is open until six.',
    '/handbook.pdf': asPdf(handbook),
    '/broken.pdf': asPdf('%PDF-1.7\nnot much of one'),
  });
  const window = await (await application.firstWindow()).page();

  // No model is connected, so the service quotes.
  const visit = await openTab(window, `${site.origin}/visit`);
  await expect
    .poll(() => visit('What do tickets cost?'), PATIENT)
    .toEqual({
      said: '> Tickets cost 12 euros.',
      sources: [{ title: 'Visit', url: `${site.origin}/visit` }],
    });

  const valve = expect.stringMatching(/^> The emergency valve .* 17 bar, .* engineer\. \(page 40\)$/);
  const pdf = await openTab(window, `${site.origin}/handbook.pdf`);
  await expect
    .poll(() => pdf('At what pressure does the valve open?'), PATIENT)
    .toMatchObject({
      said: valve,
      sources: [{ url: `${site.origin}/handbook.pdf` }],
    });

  const broken = await openTab(window, `${site.origin}/broken.pdf`);
  await expect
    .poll(() => broken('What is this?'), PATIENT)
    .toMatchObject({
      said: expect.stringMatching(/^The open document could not be read\./),
    });

  const file = join(userDataFolder, 'hand book.pdf');
  await writeFile(file, handbook);
  const local = await openTab(window, pathToFileURL(file).href);
  await expect
    .poll(() => local('What does page 40 say about the valve?'), PATIENT)
    .toMatchObject({ said: valve });

  // As a person asks, in the panel beside the page.
  await person.visit(window, `${site.origin}/hours`, 'Hours');
  await person.openAsk(window);
  await person.ask(window, 'When is the garden open?');
  await expect.poll(person.asked(window), PATIENT).toContain('The garden is open until six.');

  const data = {
    answer: 'At 17 bar (page 40).',
    sources: [{ title: 'Handbook', url: 'https://plant.example/h.pdf' }],
  };
  service.reply('answerAskPageWithAI', { result: { ok: true, data } });
  expect((await local('What is on page 40?')).said).toBe(
    'At 17 bar (page 40).\n\nSources:\n1. [Handbook](https://plant.example/h.pdf)',
  );
  const told = JSON.stringify(service.requestsTo('/ai/operations/answerAskPageWithAI').at(-1)?.body);
  expect(told).toMatch(/\[Page 40 of 200\].*17 bar/);
  expect(told).not.toContain('.localhost');
  expect(told.length).toBeLessThan(20_000);
});
