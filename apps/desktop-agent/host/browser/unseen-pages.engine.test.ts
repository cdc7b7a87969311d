import { expect, test } from 'vitest';

import { startTestShell } from '#shell/testing/test-shell.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { createBrowserRenderLeases } from './render-leases.ts';
import { captureOwnedBrowserViewportState } from './viewport-capture.ts';

const PAINTS =
  'new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(() => painted(true))))';

test('an agent can watch a page that nobody sees, for as long as it holds a lease', async () => {
  await using site = await startTestSite();
  await using started = await startTestShell();
  const { views } = started.shell;
  const window = await started.openWindow();
  const view = await views.create({
    window,
    partition: 'web',
    bounds: { x: 0, y: 0, width: 400, height: 300 },
  });
  const capture = (format: 'png' | 'jpeg' = 'png') => captureOwnedBrowserViewportState(view, format);
  expect(await capture()).toMatchObject({ status: 'waiting', reason: 'navigation_pending' });
  await view.load(site.origin);

  const leases = createBrowserRenderLeases();
  const [runtime, stranger] = [{}, {}];
  const token = (await leases.acquire(view, runtime, 'first')) ?? '';
  const abandoned = leases.acquire(view, runtime, 'second');
  leases.releaseRequest('second', runtime);
  expect(await abandoned).toBeNull();
  leases.release(token, stranger);
  leases.releaseOwner(stranger);
  expect(await view.evaluate(PAINTS)).toBe(true);
  expect([leases.isLeased(view), view.state.visible]).toEqual([true, false]);
  leases.releaseOwner(runtime);
  expect(leases.isLeased(view)).toBe(false);

  const firstByte = async (format: 'png' | 'jpeg') => (await capture(format)).image?.[0];
  await expect.poll(() => firstByte('png')).toBe(0x89);
  await expect.poll(() => firstByte('jpeg')).toBe(0xff);
  const overtaken = capture();
  await view.evaluate('history.pushState(null, "", "/next")');
  expect(await overtaken).toMatchObject({ status: 'waiting', reason: 'navigation_pending' });

  await leases.acquire(view, runtime, 'third');
  await view.close();
  expect([leases.isLeased(view), await leases.acquire(view, runtime, 'fourth')]).toEqual([false, null]);
  expect(await capture()).toMatchObject({ status: 'unavailable', reason: 'target_unavailable' });
});
