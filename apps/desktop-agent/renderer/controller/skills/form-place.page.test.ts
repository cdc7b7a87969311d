import { expect, onTestFinished, test, vi } from 'vitest';

import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';
import { createFormPlace } from './form-place.ts';

test('whoever wrote in the form of a draft goes on in that field when its page comes back', async () => {
  document.body.innerHTML = '<form id="form"><input><textarea></textarea><button></button></form>';
  onTestFinished(() => {
    document.body.replaceChildren();
    vi.unstubAllGlobals();
  });
  const kept = new Map<string, object>();
  vi.stubGlobal('orvanBrowser', {
    readUnsentFields: async (form: string) => ({ fields: kept.get(form) ?? {} }),
    keepUnsentFields: async (form: string, _: object, secret: object) => void kept.set(form, secret),
  });
  const lifetime = {
    listen: (target: EventTarget, type: string, hear: () => void) => target.addEventListener(type, hear),
  } as unknown as PageLifetime;
  const show = (draft = 'one') => createFormPlace(lifetime, 'form', draft);
  const field = document.querySelector('textarea')!;

  expect(await show().returnToTyping()).toBe(false);
  field.focus();
  expect(await show('another').returnToTyping()).toBe(false);
  const place = show();
  expect([await place.returnToTyping(), field.dataset.isAwaited]).toEqual([true, 'true']);
  // The draft is shown again, by somebody who has long been elsewhere.
  expect(await place.returnToTyping()).toBe(false);
  field.blur();
  expect([await show().returnToTyping(), field.dataset.isAwaited]).toEqual([false, undefined]);
});
