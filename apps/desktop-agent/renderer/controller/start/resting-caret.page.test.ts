import { afterEach, expect, test, vi } from 'vitest';
import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';
import { letCaretRest } from './resting-caret.ts';

const listening = new AbortController();
const lifetime = {
  add: (dispose) => dispose,
  listen(target, type, listener, options) {
    target.addEventListener(type, listener as EventListener, {
      ...(options as object),
      signal: listening.signal,
    });
    return () => {};
  },
} as Partial<PageLifetime> as PageLifetime;

afterEach(() => {
  listening.abort();
  vi.useRealTimers();
});

test('the caret stands still when nobody has typed for a while, and blinks for whoever comes back', () => {
  vi.useFakeTimers();
  const field = document.createElement('textarea');
  document.body.append(field);
  const animation = () => field.style.getPropertyValue('caret-animation');
  letCaretRest(lifetime);
  field.focus();

  vi.advanceTimersByTime(9_000);
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
  vi.advanceTimersByTime(9_000);
  expect(animation()).toBe('');
  vi.advanceTimersByTime(1_000);
  expect(animation()).toBe('manual');
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'b', bubbles: true }));
  expect(animation()).toBe('');
  field.remove();
});
