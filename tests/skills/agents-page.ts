import type { Page } from 'playwright-core';
import { vi } from 'vitest';
import type { TestApplication } from '../fixture/application.ts';

/** The latest tab whose document has this in its address, as soon as there are so many. */
export async function documentWith(application: TestApplication, text: string, count = 1): Promise<Page> {
  const browser = await application.browser();
  const pages = () => browser.contexts().flatMap((context) => context.pages());
  return vi.waitUntil(() => pages().filter((page) => page.url().includes(text))[count - 1]);
}

export async function openAddress(shell: Page, url: string): Promise<void> {
  const address = shell.getByRole('combobox', { name: 'Address' });
  await address.fill(url);
  await address.press('Enter');
}

export async function openAgents(application: TestApplication) {
  const shell = await (await application.firstWindow()).page();
  await shell.locator('main.app:not([inert])').waitFor();
  await openAddress(shell, 'orvanta://preferences/agents');
  const library = await documentWith(application, 'route=agents');
  await library.getByRole('heading', { name: 'Agents', exact: true }).waitFor();
  return { shell, library };
}
