import { expect, test } from './fixture/test.ts';

test('shows its first screen once the runtime is ready, in the theme the person chooses', async ({
  application,
}) => {
  const main = await application.firstWindow();
  const isShown = () => main.evaluate(() => document.querySelector<HTMLElement>('main.app')?.inert === false);
  await expect.poll(isShown).toBe(true);

  // The host keeps the choice and tells every page of it, this one too.
  const theme = () => main.evaluate(() => document.documentElement.dataset.theme);
  for (const chosen of ['dark', 'light']) {
    await main.evaluate((mode) => window.OrvanPreferenceStorage.setUiPreference('themeMode', mode), chosen);
    await expect.poll(theme).toBe(chosen);
  }
});
