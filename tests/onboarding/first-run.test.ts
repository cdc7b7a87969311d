/*
 * Takes the desktop application through a person's first run, using Playwright on its window. The
 * first test launches three times with one config folder: it quits with the welcome still open,
 * then completes the welcome, then checks that neither it nor the setup progress comes back. What
 * the welcome offers is read from a Chromium profile, which therefore has to be on disk before the
 * first launch. The second test launches with an address and expects that page to be in front once
 * the welcome is dismissed.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { vi } from 'vitest';

import { navigation, sessionFile } from '#common/browser-import/testing/session-file.ts';
import {
  writeChromiumProfile,
  writeLocalState,
} from '#common/browser-import/testing/write-chromium-profile.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import type { TestApplication } from '../fixture/application.ts';
import { test as base, expect } from '../fixture/test.ts';

const test = base.extend('firstRun', true);

const CODE = 'http://github.localhost/';

async function openWindow(application: TestApplication): Promise<Page> {
  const page = await (await application.firstWindow()).page();
  // An inert element takes neither focus nor input, so a test that went on earlier would click and
  // type into nothing.
  await page.locator('main.app:not([inert])').waitFor();
  return page;
}

const welcomeOf = (page: Page) => page.getByRole('dialog', { name: 'Welcome to Orvanta' });

test('a new person is welcomed once, and finds their other browser’s data on Home', async ({
  launch,
  service,
  userDataFolder,
}) => {
  const config = join(userDataFolder, 'config');
  const root = join(config, 'google-chrome');
  const profile = await writeChromiumProfile(root, { bookmarks: [{ name: 'Code', url: CODE }] });
  await writeLocalState(root, {
    Default: { name: 'Work', gaia_name: 'Ada Byron', user_name: 'ada@example.org' },
  });
  // Not recursive, so the profile folder has to exist by now; that is why this follows
  // `writeChromiumProfile`.
  await mkdir(join(profile, 'Sessions'));
  await writeFile(
    join(profile, 'Sessions/Session_1'),
    sessionFile([[0, 1, 10], navigation(10, 0, CODE, 'Code')]),
  );

  // Quit half-way, the welcome comes back.
  const first = launch({ XDG_CONFIG_HOME: config });
  await welcomeOf(await openWindow(first)).waitFor();
  await first.quit();

  const second = launch({ XDG_CONFIG_HOME: config });
  const page = await openWindow(second);
  const welcome = welcomeOf(page);
  // Matches only once the heading itself has the focus. Keys go to the focused element, so
  // pressing Escape before that would prove nothing about the dialog.
  await welcome.getByRole('heading', { level: 2 }).and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Escape');
  expect(await welcome.isVisible()).toBe(true);
  // Stepping back from the heading has to land on the continue button, inside the dialog, and not
  // on the window behind it.
  await page.keyboard.press('Shift+Tab');
  await welcome.locator('#onboarding-welcome-continue:focus').waitFor();

  await welcome.getByText('Google Chrome', { exact: true }).last().waitFor();
  const email = welcome.getByRole('textbox', { name: 'Email address' });
  await vi.waitUntil(async () => (await email.inputValue()) === 'ada@example.org');
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme });
    expect(await accessibilityFindings(page, '#onboarding-welcome')).toEqual([]);
  }
  await welcome.getByRole('combobox', { name: 'How did you hear' }).selectOption('linkedin');
  await email.fill('ada@example');
  const goOn = welcome.getByRole('button', { name: 'Import and start browsing' });
  // The same button is tried three times. A malformed address and then an unknown invitation each
  // leave the dialog open with a message. The second try has an empty address and gets as far as
  // the invitation, so the address may be left out.
  await goOn.click();
  await welcome.getByText('Enter a valid email address.').waitFor();
  await email.fill('');
  await welcome.getByText('Have an invitation code?').click();
  const invitation = welcome.getByRole('textbox', { name: 'Invitation code' });
  await invitation.fill('nobody');
  await goOn.click();
  await welcome.getByText('This invitation does not exist.').waitFor();
  await invitation.fill(service.enroll().userId);
  await goOn.click();

  await page.getByText('Good day, Ada').waitFor();
  await page.getByRole('tab', { name: 'Code' }).waitFor();
  await welcome.waitFor({ state: 'hidden' });
  // Passwords come from a file, which the person would rather look for later.
  const setup = page.getByRole('region', { name: 'Browser setup' });
  await setup.getByRole('button', { name: 'Choose exported CSV' }).waitFor();
  await setup.getByRole('button', { name: 'Browser setup: setup details' }).click();
  await setup.getByRole('button', { name: 'Skip passwords' }).click();
  // Playwright sends this function to the window as source text, so it can use the window's
  // globals but no variable of the test.
  const left = () => window.orvanBrowser?.getUiPreference?.('pendingBrowserSetup');
  await expect.poll(() => page.evaluate(left)).toBe('[]');
  const answer = () => window.OrvanApi.json('/api/onboarding/discovery-source');
  await expect.poll(() => page.evaluate(answer)).toMatchObject({ source: 'linkedin' });
  await second.quit();

  const third = await openWindow(launch({ XDG_CONFIG_HOME: config }));
  // `isVisible` and `count` answer at once, and would also find nothing in a window that is still
  // being drawn. Waiting for the start command first gives the two checks below their meaning.
  await third.locator('#start-command').waitFor();
  expect(await welcomeOf(third).isVisible()).toBe(false);
  expect(await third.locator('.onboarding-setup-progress').count()).toBe(0);
});

test('who was on the way to a page is there after the welcome', async ({ launch }) => {
  await using site = await startTestSite({ '/': '<title>Train museum</title>' });
  const page = await openWindow(launch({}, [`${site.origin}/`]));
  const link = page.getByRole('tab', { name: 'Train museum' });
  await link.waitFor({ state: 'attached' });
  await welcomeOf(page).getByRole('button', { name: 'Start browsing' }).click();
  await welcomeOf(page).waitFor({ state: 'hidden' });
  // `hidden` is also met by an element that is not in the document at all.
  await page.locator('#start-command').waitFor({ state: 'hidden' });
  expect(await link.getAttribute('aria-selected')).toBe('true');
});
