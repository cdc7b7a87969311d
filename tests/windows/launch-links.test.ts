import { startTestSite } from '#shell/testing/test-site.ts';
import { expect, test } from '../fixture/test.ts';

test('the addresses of each launch open once, in their order: two at first, one during the start, and one later', async ({
  launch,
}) => {
  await using site = await startTestSite();
  const launchWith = (...paths: readonly string[]) =>
    launch(
      {},
      paths.map((path) => `${site.origin}${path}`),
    );
  const application = launchWith('/first', '/second');
  // It holds the lock by now, and has no page yet.
  await application.windows();
  expect(await launchWith('/early').ended()).toBe(0);

  const window = await application.firstWindow();
  const openPaths = async () => {
    const listed = await window.evaluate<[], { pages: { url: string }[] }>(() =>
      Reflect.get(globalThis, 'orvanBrowser').listPages(),
    );
    return listed.pages.map(({ url }) => url.replace(site.origin, ''));
  };
  await expect.poll(openPaths).toEqual(['/first', '/second', '/early']);

  expect(await launchWith('/late').ended()).toBe(0);
  await expect.poll(openPaths).toEqual(['/first', '/second', '/early', '/late']);
  expect(await application.windows()).toHaveLength(1);
});
