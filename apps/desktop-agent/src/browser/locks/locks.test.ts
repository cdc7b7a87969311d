import { setImmediate as settled } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';

import { createFakePage } from '../../testing/fake-browser.ts';
import { createBrowserOperationCoordinator, createBrowserPageLease } from './coordinator.ts';
import { createBrowserTargetBinding } from './target-binding.ts';

const SHOP = 'https://shop.example/';

function createBrowser() {
  const context = {};
  const locks = createBrowserOperationCoordinator();
  return { context, locks, one: createFakePage(SHOP, context), other: createFakePage(SHOP, context) };
}

test('pages run side by side, one page in turn, and work on the context alone and in its place in line', async () => {
  const { context, locks, one, other } = createBrowser();
  const order: string[] = [];
  const note = (name: string) => async () => void order.push(name);
  const [releaseOne, releaseOther] = await Promise.all([locks.acquire(one), locks.acquire(other)]);
  const leaving = new AbortController();
  const waiting = Promise.allSettled([
    locks.run(one, () => note('failing')().then(() => Promise.reject(new Error('Failed.')))),
    locks.runExclusive(context, note('left'), { signal: leaving.signal }),
    locks.runExclusive(context, note('exclusive')),
    locks.run(createFakePage(SHOP, context), note('behind')),
  ]);
  await locks.run(createFakePage(), note('elsewhere'));
  leaving.abort();
  releaseOne();
  releaseOne();
  await settled();
  expect(order).toEqual(['elsewhere', 'failing']);
  releaseOther();
  expect((await waiting)[1]).toMatchObject({ reason: { code: 'REQUEST_CANCELLED' } });
  expect(order).toEqual(['elsewhere', 'failing', 'exclusive', 'behind']);
});

test('who waits for a page that closes is told so, and holds nothing', async () => {
  const { context, locks, one } = createBrowser();
  const release = await locks.acquire(one);
  const queued = locks.acquire(one);
  await settled();
  await one.close();
  await expect(queued).rejects.toMatchObject({ code: 'BROWSER_PAGE_CLOSED' });
  release();
  expect(await locks.runExclusive(context, async () => 'free')).toBe('free');
});

test('a read that straddles a navigation is repeated, and given up after its attempts', async () => {
  const { locks, one } = createBrowser();
  const onStable = vi.fn();
  async function read({ attempt }: { attempt: number }) {
    if (attempt === 1) await one.goto(SHOP);
    else (one as unknown as NodeJS.EventEmitter).emit('framenavigated', { child: true });
    return attempt;
  }
  expect(await locks.capture(one, read, { onStable })).toBe(2);
  await expect(locks.capture(one, read, { onStable, maxAttempts: 0 })).rejects.toMatchObject({
    code: 'PAGE_CHANGED_DURING_CAPTURE',
  });
  expect(onStable.mock.calls.map(([{ identity }]) => identity.navigationEpoch)).toEqual([1]);
});

test('a lease lets go of one page before it waits for the next', async () => {
  const { locks, one, other } = createBrowser();
  const lease = createBrowserPageLease(locks.acquire);
  await lease.moveTo(one);
  expect(await lease.moveTo(one)).toBe(one);
  const releaseOther = await locks.acquire(other);
  const moving = lease.moveTo(other);
  await locks.run(one, async () => releaseOther());
  expect(await moving).toBe(other);
});

test("a turn's tab may reload until the turn acts, and from then on moves only by the turn", async () => {
  const { locks, one } = createBrowser();
  const bind = (expectedUrl: string) =>
    createBrowserTargetBinding(one, { expectedUrl, identify: locks.identity });
  expect(() => bind(`${SHOP}?page=2`)).toThrow('has navigated');
  const binding = bind(`${SHOP}#top`);
  const stale = locks.identity(one);
  await one.goto(SHOP);
  expect(() => binding.acceptCapture(stale)).toThrow('has navigated');
  binding.acceptCapture(locks.identity(one));

  binding.beginOperation();
  await one.goto(`${SHOP}cart`);
  binding.settle();
  binding.validate();
  await one.goto(`${SHOP}cart`);
  for (const step of [binding.validateCapture, binding.beginOperation]) expect(step).toThrow('has navigated');
  await one.close();
  expect(binding.validate).toThrow('is unavailable');
});
