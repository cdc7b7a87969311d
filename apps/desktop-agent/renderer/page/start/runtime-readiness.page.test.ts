import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { RuntimeStartupSnapshot } from '#shared/processes/startup.ts';
import { readMainPage } from '../../scripts/main-page.ts';
import { initializeRuntimeReadiness } from './runtime-readiness.ts';

const page = await readMainPage();

type Status = Partial<RuntimeStartupSnapshot>;
let status: Status | Error;
const load = vi.fn(async () => {});
const retry = vi.fn(async () => ({ ok: true }));
const startup = {
  status: async () => {
    if (status instanceof Error) throw status;
    return status;
  },
  retry,
};
const find = (id: string) => document.getElementById(`runtime-readiness-${id}`)!;
const button = () => find('retry') as HTMLButtonElement;
const shown = () => (find('banner').hidden ? null : [find('title').textContent, find('detail').textContent]);

function open(first: Status, search = ''): void {
  status = first;
  document.documentElement.innerHTML = page;
  document.documentElement.dataset.brandName = 'Orvanta';
  document.body.insertAdjacentHTML('beforeend', '<script data-runtime-script src="/a.js" type="x"></script>');
  window.history.replaceState(null, '', `/${search}`);
  initializeRuntimeReadiness(window, { startup, load });
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
});
afterEach(() => {
  vi.useRealTimers();
});

test('a start says that it is slow after two and a half seconds, and opens when the runtime is ready', async () => {
  open({ state: 'starting', stage: 'profile_activation' });
  await vi.advanceTimersByTimeAsync(2_499);
  expect(shown()).toBeNull();
  await vi.advanceTimersByTimeAsync(1);
  const detail = 'Waiting for secure storage. Respond to any system permission prompt to continue.';
  expect(shown()).toEqual(['Opening your profile…', detail]);

  // Between two runtimes nobody answers: the banner stays as it was.
  status = new Error('away');
  await vi.advanceTimersByTimeAsync(500);
  expect(shown()).toEqual(['Opening your profile…', detail]);

  status = { state: 'recoverable_error', code: 'RUNTIME_STATUS_UNAVAILABLE', message: 'fetch failed' };
  await vi.advanceTimersByTimeAsync(500);
  expect(shown()).toEqual(['Opening your profile…', 'Your browser will be ready shortly.']);
  expect(load).not.toHaveBeenCalled();

  status = { state: 'ready' };
  await vi.advanceTimersByTimeAsync(2_000);
  expect(shown()).toBeNull();
  expect(load).toHaveBeenCalledOnce();
  expect(document.querySelector('main')?.inert).toBe(false);
});

test('slow scripts are waited for like a slow runtime', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  load.mockReturnValueOnce(promise);
  open({ state: 'ready' });
  await vi.advanceTimersByTimeAsync(2_499);
  expect(shown()).toBeNull();
  await vi.advanceTimersByTimeAsync(1);
  expect(shown()).toEqual(['Opening your profile…', 'Your browser will be ready shortly.']);
  resolve();
  await vi.advanceTimersByTimeAsync(0);
  expect(shown()).toBeNull();
});

test.each([
  [{ state: 'recoverable_error', retryable: true, message: 'The disk is full.' }, 'The disk is full.', false],
  [{ state: 'recoverable_error' }, 'The local profile could not finish opening.', true],
  [{ state: 'permanent_error', retryable: true }, 'Restart Orvanta and try again.', true],
] as const)('of %j it says %j', async (failure, detail, cannotRetry) => {
  open(failure);
  await vi.advanceTimersByTimeAsync(3_000);
  expect([shown()?.[1], button().hidden, find('banner').dataset.state]).toEqual([
    detail,
    cannotRetry,
    failure.state,
  ]);
});

test('a retry runs once at a time, and the next status says how it went', async () => {
  const { promise, reject } = Promise.withResolvers<never>();
  retry.mockReturnValueOnce(promise);
  open({ state: 'recoverable_error', retryable: true });
  await vi.advanceTimersByTimeAsync(3_000);
  button().click();
  button().click();
  expect(shown()).toEqual(['Trying again…', 'Orvanta is reopening the local profile.']);
  expect(retry).toHaveBeenCalledOnce();
  status = { state: 'recoverable_error', retryable: true, message: 'Still full.' };
  reject(new Error('refused'));
  await vi.advanceTimersByTimeAsync(0);
  expect([shown()?.[1], button().disabled]).toEqual(['Still full.', false]);
});

test('the page opens in the moment in which the host lets it', async () => {
  const opening = Promise.withResolvers<void>();
  Object.assign(startup, { opening: () => opening.promise });
  onTestFinished(() => void Reflect.deleteProperty(startup, 'opening'));
  open({ state: 'starting' });
  await vi.advanceTimersByTimeAsync(10);
  status = { state: 'ready' };
  expect(load).not.toHaveBeenCalled();
  opening.resolve();
  await vi.advanceTimersByTimeAsync(0);
  expect(load).toHaveBeenCalledOnce();
});

test('a passive page waits for its successor and runs nothing', async () => {
  open({ state: 'ready' }, '?runtime-passive=1');
  await vi.advanceTimersByTimeAsync(5_000);
  expect([shown(), load.mock.calls, document.querySelector('main')?.inert]).toEqual([null, [], true]);
});
