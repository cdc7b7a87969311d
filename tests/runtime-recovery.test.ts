import type { TestWindow } from './fixture/application.ts';
import { expect, test } from './fixture/test.ts';

/** What a person could do with the window's page now. */
function look(at: TestWindow) {
  return at.evaluate(async () => {
    const shell = document.querySelector<HTMLElement>('main.app');
    const health = await window.OrvanApi?.request('/api/health');
    return { usable: shell?.inert === false, health: health?.status, born: performance.timeOrigin };
  });
}

test('is ready for work, and again on another runtime when the first one dies', async ({ application }) => {
  const window = await application.firstWindow();
  const ready = { usable: true, health: 200 };
  await expect.poll(() => look(window), { timeout: 20_000 }).toMatchObject(ready);
  const { born } = await look(window);

  await application.killRuntime();
  await expect
    .poll(() => look(window).catch(() => 'between two pages'), { timeout: 30_000 })
    .toSatisfy((now) => now.born !== born && now.usable && now.health === 200);
  expect(await application.quit()).toBe(0);
});
