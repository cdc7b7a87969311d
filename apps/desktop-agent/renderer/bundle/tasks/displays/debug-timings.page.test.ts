import { expect, onTestFinished, test } from 'vitest';
import { createDebugTimings } from './debug-timings.tsx';

test('the timings open only once enabled, and are the same after Escape', () => {
  // The simulated page has no modal dialogs.
  const { prototype } = HTMLDialogElement;
  Object.assign(prototype, { showModal() {}, close() {} });
  onTestFinished(() => {
    for (const name of ['showModal', 'close']) Reflect.deleteProperty(prototype, name);
  });
  const timings = createDebugTimings();
  const dialog = () => document.querySelector('.debug-timings-dialog');
  timings.open();
  expect(dialog()).toBeNull();

  timings.setVisible(true);
  timings.render({ items: [{ label: 'Total', value: '2 s', children: [{ label: 'AI', value: '1 s' }] }] });
  timings.open();
  dialog()?.dispatchEvent(new Event('cancel'));
  expect(dialog()).toBeNull();
  timings.open();
  expect(dialog()?.querySelector('.observation-child')?.textContent).toBe('AI1 s');
  timings.render();
  expect(dialog()?.textContent).toContain('No browser evidence returned');
  timings.setVisible(false);
  expect(dialog()).toBeNull();
});
