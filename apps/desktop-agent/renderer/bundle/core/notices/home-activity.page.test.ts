import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { homeActivity } from './home-activity.ts';
import { createPrivacySwitch } from './private-mode.ts';

let app: HTMLElement;
let stop: () => void;
const apiRequest = vi.fn(async () => new Response());
const privacy = createPrivacySwitch();
const start = () => {
  stop = homeActivity.start({ apiRequest, privacy });
};
const reports = async () => {
  await vi.advanceTimersByTimeAsync(0);
  return apiRequest.mock.calls.length;
};

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 5, 23, 59) });
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  document.body.innerHTML = '<main class="app is-internal-home"></main>';
  app = document.querySelector<HTMLElement>('.app')!;
  localStorage.clear();
  privacy.set(false);
  apiRequest.mockClear();
});
afterEach(() => {
  stop();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test('reports Home once a day, also after a reload, and again after midnight', async () => {
  start();
  expect(await reports()).toBe(1);
  expect(apiRequest).toHaveBeenCalledWith('/api/analytics/home-active', { method: 'POST' });
  window.dispatchEvent(new Event('focus'));
  stop();
  start();
  expect(await reports()).toBe(1);
  await vi.advanceTimersByTimeAsync(60_000 + 50);
  expect(await reports()).toBe(2);
});

test('waits until Home is in front of the user', async () => {
  vi.mocked(document.hasFocus).mockReturnValue(false);
  start();
  expect(await reports()).toBe(0);
  vi.mocked(document.hasFocus).mockReturnValue(true);
  app.classList.add('is-private-task');
  window.dispatchEvent(new Event('focus'));
  privacy.set(true);
  app.classList.remove('is-private-task');
  expect(await reports()).toBe(0);
  privacy.toggle();
  expect(await reports()).toBe(1);
});

test('a failed report is not repeated that day, and a stopped one not made', async () => {
  apiRequest.mockRejectedValueOnce(new Error('away'));
  start();
  window.dispatchEvent(new Event('focus'));
  expect(await reports()).toBe(1);
  stop();
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await reports()).toBe(1);
});
