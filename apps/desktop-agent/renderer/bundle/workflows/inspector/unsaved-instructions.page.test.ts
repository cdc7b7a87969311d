import { afterEach, expect, test, vi } from 'vitest';
import { createUnsavedInstructions } from './unsaved-instructions.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('unsaved instructions outlive their page, each until it is saved, and reach the host without secrets', () => {
  vi.useFakeTimers();
  let stored = '';
  const host = {
    getUiPreference: () => stored,
    setUiPreference: (_: string, text: string) => (stored = text),
  };
  vi.stubGlobal('orvanBrowser', host);

  const first = createUnsavedInstructions();
  first.keep('Sign in, my password is hunter2');
  first.keep('Only on Mondays', 'report');
  expect(first.of()).toContain('hunter2');
  vi.runAllTimers();
  expect(stored).not.toContain('hunter2');

  const next = createUnsavedInstructions();
  expect(next.of()).toMatch(/^Sign in, my password is /);
  next.keep('');
  vi.runAllTimers();
  expect([next.of(), next.of('report')]).toEqual(['', 'Only on Mondays']);
  expect(JSON.parse(stored)).toEqual({ report: 'Only on Mondays' });
});
