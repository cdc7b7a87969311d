import { expect, test, vi } from 'vitest';

import { createSpeech } from './speech.ts';

test('the system’s speech service is left alone until somebody speaks', () => {
  const find = vi.fn();
  Object.defineProperty(window, 'speechSynthesis', { configurable: true, get: find });
  const speech = createSpeech();
  speech.stop();
  expect(find).not.toHaveBeenCalled();
  speech.speak('Done.');
  expect(find).toHaveBeenCalled();
  speech.stop();
});
