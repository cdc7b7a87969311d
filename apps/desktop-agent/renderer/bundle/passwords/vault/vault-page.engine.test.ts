import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import type { PasswordVaultEntry } from '#shared/passwords/vault.ts';
import { type PagesInBrowser, startPagesInBrowser } from '../../../testing/pages-in-browser.ts';

/** The host's end, in the page itself. */
interface TestVault {
  records: PasswordVaultEntry[];
  settings: object;
  calls: { action: string; input: Record<string, unknown> }[];
  /** What an action answers; else it simply works. */
  answers: Record<string, object>;
}
declare global {
  interface Window {
    testVault: TestVault;
  }
}

const pages: PagesInBrowser = await startPagesInBrowser();
afterAll(() => pages.close());

async function openVault(records: readonly PasswordVaultEntry[] = [], settings: object = {}): Promise<Page> {
  const host = () => {
    const vault: TestVault = {
      records: [],
      settings: {
        autofillEnabled: true,
        directChromeImportAvailable: false,
        csvImportAvailable: true,
        profiles: [],
      },
      calls: [],
      answers: {},
    };
    window.testVault = vault;
    Object.assign(window, {
      passwordVault: {
        async call(action: string, input: Record<string, unknown>) {
          vault.calls.push({ action, input });
          if (action === 'list') return { ok: true, records: vault.records };
          if (action === 'settings') return { ok: true, ...vault.settings };
          return vault.answers[action] ?? { ok: true };
        },
      },
    });
  };
  const before = `(${host})(); Object.assign(testVault.settings, ${JSON.stringify(settings)});
    testVault.records = ${JSON.stringify(records)};`;
  return pages.open({ path: '/password-manager.html', before, viewport: { width: 1200, height: 760 } });
}

const login = (username: string, origin = 'https://a.test'): PasswordVaultEntry => ({
  origin,
  username,
  neverSave: false,
});
const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();
const answer = (page: Page, action: string, reply: object) =>
  page.evaluate(
    ([name, value]) => {
      window.testVault.answers[name] = value;
    },
    [action, reply] as const,
  );
const asked = (page: Page, action: string) =>
  page.evaluate(
    (name) => window.testVault.calls.filter((call) => call.action === name).map(({ input }) => input),
    action,
  );

test('a password is shown until the person turns to something else', async () => {
  const page = await openVault([login('ada'), login('bob')]);
  await answer(page, 'reveal', { ok: true, password: 'secret' });
  await press(page, /ada$/);
  const password = page.getByLabel('Password', { exact: true });
  for (const turnAway of [
    () => press(page, 'Hide password'),
    () => page.getByLabel('Search accounts').fill('a'),
    () => press(page, /bob$/),
    () => page.evaluate(() => window.dispatchEvent(new Event('blur'))),
  ]) {
    await press(page, 'Show password');
    await expect.poll(() => password.inputValue()).toBe('secret');
    await turnAway();
    await expect.poll(() => password.inputValue()).toBe('••••••••');
  }
  expect(await asked(page, 'lock')).toHaveLength(1);
});

test('an answer that comes too late is not shown', async () => {
  const page = await openVault([login('ada')]);
  await press(page, /ada$/);
  await page.evaluate(() => {
    const { answers } = window.testVault;
    // As if the person had left the page while the system asked them.
    Object.defineProperty(answers, 'reveal', {
      get() {
        Object.defineProperty(document, 'hidden', { value: true, configurable: true });
        document.dispatchEvent(new Event('visibilitychange'));
        Object.defineProperty(document, 'hidden', { value: false });
        return { ok: true, password: 'secret' };
      },
    });
  });
  await press(page, 'Show password');
  await page.getByRole('button', { name: 'Show password' }).and(page.locator(':enabled')).waitFor();
  expect(await page.getByLabel('Password', { exact: true }).inputValue()).toBe('••••••••');
});

test('adds an account, and keeps what was typed when the host refuses it', async () => {
  const page = await openVault();
  await page.getByRole('heading', { name: 'Your saved sign-ins, together' }).waitFor();
  await press(page, 'Add password');
  const form = page.getByRole('dialog');
  await form.getByLabel('Website').fill('https://a.test/login');
  await form.getByLabel('Username or email').fill('ada');
  await answer(page, 'generate', { ok: true, password: 'generated' });
  await press(page, 'Generate strong password');
  await answer(page, 'save', { ok: false, error: 'Not now.' });
  await press(page, 'Save password');
  await form.getByText('Not now.').waitFor();

  await answer(page, 'save', { ok: true });
  await page.evaluate(() => {
    window.testVault.records = [{ origin: 'https://a.test', username: 'ada', neverSave: false }];
  });
  await press(page, 'Save password');
  await page.getByRole('heading', { name: 'a.test' }).waitFor();
  await page.getByText('Password saved in Orvanta. The website password has not been changed.').waitFor();
  expect((await asked(page, 'save')).at(-1)).toEqual({
    origin: 'https://a.test/login',
    username: 'ada',
    password: 'generated',
  });
});

test('a selection outlives a search, and is deleted whole', async () => {
  const draft = { ...login('ada'), generatedDraft: true as const, draftId: 'd' };
  const page = await openVault([login('ada'), draft, login('bob', 'https://b.test')]);
  await page.getByLabel('Select all shown').check();
  await page.getByLabel('Search accounts').fill('b.test');
  await page.getByText('3 selected (2 hidden by search)').waitFor();
  await press(page, 'Remove bob on b.test from selection');
  await answer(page, 'delete-many', { ok: true, deleted: 2 });
  await press(page, 'Delete 2 saved passwords…');
  await page.getByText('2 saved passwords deleted from Orvanta.').waitFor();
  expect(await asked(page, 'delete-many')).toEqual([
    { records: expect.arrayContaining([{ origin: 'https://a.test', username: 'ada', draftId: 'd' }]) },
  ]);
});

test.each([
  ['straight from a profile', [{ id: 'Default', name: 'Ada', displayName: '', email: '' }], 'import'],
  ['by a file where there is none', [], 'import-csv'],
])('passwords of Chrome come in %s', async (_, profiles, action) => {
  const page = await openVault([login('ada')], { directChromeImportAvailable: true, profiles });
  await press(page, 'Import from Chrome');
  const counts = { imported: 1, replaced: 0, skipped: 2, conflicts: 1, total: 2 };
  await answer(page, action, { ok: true, ...counts, skippedSites: ['router.test', 'com.app'] });
  await press(page, action === 'import' ? 'Import passwords' : 'Choose CSV file');
  await page
    .getByText(
      'Imported 1 password. Kept 1 existing account. Skipped 2 unsupported entries: router.test and com.app.',
    )
    .waitFor();
  expect(await asked(page, action)).toEqual([action === 'import' ? { profileId: 'Default' } : {}]);
});
