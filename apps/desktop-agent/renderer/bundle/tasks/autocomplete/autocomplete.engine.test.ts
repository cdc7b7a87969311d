import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { accessibilityFindings } from '../../../testing/accessibility.ts';
import { type PagesInBrowser, startPagesInBrowser } from '../../../testing/pages-in-browser.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

function runtime(): void {
  const workflows = [
    { id: 'old', name: 'weekly report', source: 'user', lastRunAt: '2024-01-01' },
    { id: 'new', name: 'Report expenses', source: 'recording', lastRunAt: '2025-01-01' },
    { id: 'shipped', name: 'Report of others', source: 'catalog' },
  ];
  const skills = [
    { id: 'sum', name: 'Summarize report', provider: 'google_docs' },
    { id: 'send', name: 'Send report', inputSchema: { required: ['to'] } },
  ];
  const assistantMessage = `### Deep first\n\n\`\`\`\n${'wide '.repeat(99)}\n\`\`\`\n\n# Top\n\n#### Skipped to`;
  const bodies: Record<string, object> = {
    '/api/workflows': { groups: [{ workflows }] },
    '/api/skills': { registry: { skills } },
    '/api/mcp/connections/list': { connections: [{ state: 'connected', tools: [{ name: 'find_report' }] }] },
    '/api/agent-turn': { status: 'completed', assistantMessage },
  };
  const call = async (path: string) =>
    path === '/api/agents' ? { status: 500 } : { status: 200, body: { ok: true, ...bodies[path] } };
  Object.assign(window, {
    OrvanStartup: { status: async () => ({ state: 'ready' }) },
    __orvanApiBridge: { call },
  });
}

async function openHome(): Promise<Page> {
  const page = await pages.open({ before: runtime });
  await page.locator('#start-command:focus').waitFor();
  return page;
}

/** The page hears of a paste once. Of text that is filled in it hears line by line, twice for each. */
const paste = (page: Page, text: string) =>
  page.locator('#start-command').evaluate((field: HTMLTextAreaElement, pasted) => {
    field.setRangeText(pasted, 0, field.value.length, 'end');
    field.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertFromPaste' }));
  }, text);

const rows = (page: Page) =>
  expect.poll(() => page.locator('#composer-autocomplete strong').allTextContents());

test('Home offers what the text may mean, and Tab takes a row without sending it', async () => {
  const page = await openHome();
  await page.keyboard.type('report');
  await rows(page).toEqual([
    'Ask Orvanta',
    'Search Google',
    'Ask ChatGPT',
    'Report expenses',
    'Weekly report',
  ]);
  expect(await accessibilityFindings(page)).toEqual([]);

  await page.fill('#start-command', 'www.example.org/a?b');
  await rows(page).toEqual(['Open example.org', 'Search Google', 'Ask ChatGPT', 'Ask Orvanta']);
  await page.keyboard.press('ArrowUp');
  expect(await page.getAttribute('#start-command', 'aria-activedescendant')).toBe(
    'composer-autocomplete-option-3',
  );
  await page.keyboard.press('Tab');
  await rows(page).toEqual([]);
  expect(await page.getAttribute('#start-send', 'aria-label')).toBe('Start task');
  await page.keyboard.type('c');
  expect(await page.getAttribute('#start-send', 'aria-label')).toBe('Open example.org');
  await page.keyboard.press('Escape');
  await rows(page).toEqual([]);
});

test('the arrows move through the lines of a text, which Enter then sends to the agent', async () => {
  const page = await openHome();
  await page.fill('#start-command', 'My diary\nof today');
  await rows(page).toContain('Ask ChatGPT');
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Skipped to' }).waitFor();
});

test('a task offers workflows after @, tools after / and both under Actions', async () => {
  const page = await openHome();
  await paste(page, 'A long pasted line\n'.repeat(200));
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Skipped to' }).waitFor();
  expect((await page.getByRole('heading', { name: 'Deep first' }).boundingBox())?.y).toBeLessThan(500);

  await page.fill('#command', '/');
  await rows(page).toEqual(['MCP server', 'find_report', 'Summarize report']);
  expect(await accessibilityFindings(page)).toEqual([]);
  await page.fill('#command', '@');
  await rows(page).toEqual(['Report expenses', 'Weekly report']);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  expect(await page.inputValue('#command')).toBe('@Weekly report');

  await page.fill('#command', '');
  await page.click('#chat-attachment-add');
  await page.getByRole('menuitem', { name: /^Actions/ }).click();
  await rows(page).toEqual(['Report expenses', 'Weekly report', 'Summarize report']);
  await page.keyboard.type('su');
  await rows(page).toEqual(['Summarize report']);
  await page.getByRole('option').click();
  expect(await page.inputValue('#command:focus')).toBe('Summarize report');
});
