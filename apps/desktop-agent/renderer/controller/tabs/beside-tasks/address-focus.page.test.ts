import { expect, test } from 'vitest';

import type { PageParts } from '../../page-parts.ts';
import { createAddressFocus } from './address-focus.ts';

test('a new tab keeps the keyboard when a dialog closes for it, and not when the person goes elsewhere', () => {
  document.body.innerHTML = '<input><button>Report</button><dialog open><textarea></textarea></dialog>';
  const [box, opener, dialog, field] = ['input', 'button', 'dialog', 'textarea'].map((name) =>
    document.querySelector<HTMLElement>(name),
  );
  const { start, createRequest } = createAddressFocus({
    stores: { browser: { snapshot: () => ({}) }, view: { browserAddress: box } },
    lifetime: {
      listen: (target: EventTarget, type: string, listener: EventListener) =>
        target.addEventListener(type, listener),
    },
    keyboard: { toThisPage: async () => null },
  } as unknown as PageParts);

  field?.focus();
  const request = createRequest();
  dialog?.removeAttribute('open');
  // As the engine does by itself.
  opener?.focus();
  start(request);
  expect(document.activeElement).toBe(box);

  const later = createRequest();
  opener?.focus();
  start(later);
  expect(document.activeElement).toBe(opener);
});
