import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAnnouncements } from './announcements.tsx';
import { createToast } from './toast.tsx';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test('a toast stays six seconds from when it was last shown', () => {
  const root = document.createElement('div');
  const toast = createToast(root);
  toast.show('  Saved ');
  const first = root.firstElementChild;
  vi.advanceTimersByTime(5_000);
  toast.show('Saved');
  expect(root.textContent).toBe('Saved');
  // A new notice, not the old one again: it is read out and comes in anew.
  expect(root.firstElementChild).not.toBe(first);
  toast.show(' ');
  toast.show(7);
  vi.advanceTimersByTime(5_999);
  expect(root.textContent).toBe('Saved');
  vi.advanceTimersByTime(1);
  expect(root.childElementCount).toBe(0);
});

test('a long message is cut, and a press anywhere on it ends it', () => {
  const root = document.createElement('div');
  const toast = createToast(root);
  toast.show('a'.repeat(240));
  expect(root.textContent).toBe('a'.repeat(240));
  toast.show('a'.repeat(241));
  expect(root.textContent).toBe(`${'a'.repeat(239)}…`);
  for (const pressed of ['[aria-label="Dismiss"]', '.app-toast-text']) {
    toast.show('Saved');
    toast.showLater('Restarted');
    root.querySelector<HTMLElement>(pressed)?.click();
    expect(root.textContent).toBe('Restarted');
    toast.dismiss();
  }
  expect(root.childElementCount).toBe(0);
});

test('a notice that can wait covers none, and comes back when one has covered it', () => {
  const root = document.createElement('div');
  const toast = createToast(root);
  toast.show('Your form may have been sent');
  toast.showLater(`The browser had to restart ${'.'.repeat(240)}`);
  expect(root.textContent).toBe('Your form may have been sent');
  vi.advanceTimersByTime(6_000);
  expect(root.textContent).toMatch(/^The browser/);
  toast.show('Copied');
  expect(root.textContent).toBe('Copied');
  vi.advanceTimersByTime(6_000);
  expect(root.textContent).toMatch(/^The browser/);
  vi.advanceTimersByTime(6_000);
  expect(root.childElementCount).toBe(0);
});

test('a notice that lasts comes back from under others and stays until it is pressed', () => {
  const root = document.createElement('div');
  const toast = createToast(root);
  toast.showLater('Your settings are damaged', { lasts: true });
  toast.showLater('Restarted');
  toast.show('Copied');
  vi.advanceTimersByTime(6_000);
  vi.advanceTimersByTime(60_000);
  expect(root.textContent).toBe('Your settings are damaged');
  root.querySelector('button')?.click();
  expect(root.textContent).toBe('Restarted');
  vi.advanceTimersByTime(6_000);
  expect(root.childElementCount).toBe(0);
});

test('the status line reads back what was announced', () => {
  const root = document.createElement('div');
  const { announce, control } = createAnnouncements(root);
  expect(root.querySelector('#status')?.textContent).toBe('');
  announce('Working');
  expect([control.textContent, root.textContent]).toEqual(['Working', 'Working']);
  // A region that a dialog has hidden is read out again when it comes back.
  vi.runAllTimers();
  expect([control.textContent, root.textContent]).toEqual(['Working', '']);
  control.textContent = null;
  expect([control.textContent, root.textContent]).toEqual(['', '']);
});
