import { expect, test } from 'vitest';

import { createKeyedLock } from './keyed-lock.ts';

test('a key is held by one at a time, in the order of asking', async () => {
  const lock = createKeyedLock();
  const order: string[] = [];
  const work = async (name: string, key: string) => {
    const release = await lock.acquire(key);
    order.push(`${name} in`);
    await new Promise(setImmediate);
    order.push(`${name} out`);
    release();
    release();
  };
  await Promise.all([work('a', 'page'), work('b', 'page'), work('c', 'page'), work('other', 'run')]);
  expect(order.filter((step) => !step.startsWith('other'))).toEqual([
    'a in',
    'a out',
    'b in',
    'b out',
    'c in',
    'c out',
  ]);
  expect(order.indexOf('other in')).toBeLessThan(order.indexOf('a out'));
  expect(lock.size()).toBe(0);
});

test('one who gives up lets those behind pass, but not before the holder is done', async () => {
  const lock = createKeyedLock();
  const release = await lock.acquire();
  const patience = new AbortController();
  const givenUp = lock.acquire('', patience.signal);
  let reached = false;
  const next = lock.acquire().then((free) => {
    reached = true;
    return free;
  });

  patience.abort(new DOMException('late', 'TimeoutError'));
  await expect(givenUp).rejects.toMatchObject({ code: 'BROWSER_OPERATION_TIMEOUT' });
  await expect(lock.acquire('', patience.signal)).rejects.toMatchObject({
    code: 'BROWSER_OPERATION_TIMEOUT',
  });
  await new Promise(setImmediate);
  expect(reached).toBe(false);

  release();
  (await next)();
  await new Promise(setImmediate);
  expect(lock.size()).toBe(0);
});

test('one who gave up last leaves the key to its holder', async () => {
  const lock = createKeyedLock();
  const release = await lock.acquire('page');
  await expect(lock.acquire('page', AbortSignal.abort())).rejects.toThrow();
  let reached = false;
  const next = lock.acquire('page').then(() => {
    reached = true;
  });
  await new Promise(setImmediate);
  expect(reached).toBe(false);
  release();
  await next;
});

test('a wait that the user ended fails with the cancellation itself', async () => {
  const lock = createKeyedLock();
  await lock.acquire();
  const stopped = Object.assign(new Error('Stopped by user'), { code: 'REQUEST_CANCELLED' });
  await expect(lock.acquire('', AbortSignal.abort(stopped))).rejects.toBe(stopped);
  await expect(lock.acquire('', AbortSignal.abort())).rejects.toMatchObject({
    code: 'REQUEST_CANCELLED',
    message: 'The request was cancelled.',
  });
});
