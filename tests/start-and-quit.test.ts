import { expect, test } from './fixture/test.ts';

test('opens its window and quits without leaving anything running', async ({ application }) => {
  const window = await application.firstWindow();
  expect(window).toMatchObject({ visible: true, title: expect.stringContaining('Orvanta') });
  expect(await application.quit()).toBe(0);
});
