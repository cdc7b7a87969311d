import { expect, test, vi } from 'vitest';
import { createTypedPromptDemo } from './typed-prompt-demo.ts';

function open({ prefersReducedMotion = false, during = (_ms: number) => {} } = {}) {
  const seen: string[] = [];
  const demo = createTypedPromptDemo({
    view: {
      setText: (text) => seen.push(text),
      setSubmitting: (on) => seen.push(on ? 'submitting' : 'done'),
      focus: vi.fn(),
      blur: vi.fn(),
    },
    prefersReducedMotion: () => prefersReducedMotion,
    wait: async (ms) => during(ms),
  });
  return { demo, seen };
}

test('a prompt is typed letter by letter, looks submitted for a moment, and leaves the field empty', async () => {
  const { demo, seen } = open();
  expect(await demo.demonstrate(' a😀 ')).toBe(true);
  expect(seen).toEqual(['', 'a', 'a😀', 'submitting', '', 'done']);
});

test('with reduced motion the whole prompt stands there at once', async () => {
  const { demo, seen } = open({ prefersReducedMotion: true });
  expect(await demo.demonstrate('play it')).toBe(true);
  expect(seen.slice(0, 3)).toEqual(['', 'play it', 'submitting']);
});

test('nothing happens for a blank prompt or on another screen', async () => {
  const { demo, seen } = open();
  expect([await demo.demonstrate('  '), await demo.demonstrate('a', { isActive: () => false })]).toEqual([
    false,
    false,
  ]);
  expect(seen).toEqual([]);
});

test('a cancelled demonstration writes no further letter', async () => {
  const { demo, seen } = open({ during: () => demo.cancel() });
  expect(await demo.demonstrate('abc')).toBe(false);
  expect(seen).toEqual(['', 'a', 'done']);
});

test('a second demonstration takes the field over', async () => {
  const { demo, seen } = open();
  const first = demo.demonstrate('first');
  expect(await demo.demonstrate('2')).toBe(true);
  expect(await first).toBe(false);
  expect(seen).toEqual(['', 'f', 'done', '', '2', 'submitting', '', 'done']);
});
