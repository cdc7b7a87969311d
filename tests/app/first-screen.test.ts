import { expect, test } from '../fixture/test.ts';

test('shows its first screen once the runtime is ready, in the theme the person chooses', async ({
  application,
}) => {
  const main = await application.firstWindow();
  const page = await main.page();
  await page.locator('main.app:not([inert])').waitFor();
  await expect.poll(() => application.output).toContain('is open.');

  // The host keeps the choice and tells every page of it, this one too.
  const theme = () => main.evaluate(() => document.documentElement.dataset.theme);
  for (const chosen of ['dark', 'light']) {
    await main.evaluate((mode) => window.OrvanPreferenceStorage.setUiPreference('themeMode', mode), chosen);
    await expect.poll(theme).toBe(chosen);
  }
});
