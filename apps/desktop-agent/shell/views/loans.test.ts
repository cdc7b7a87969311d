import { expect, test, vi } from 'vitest';
import type { LiveView } from './live-view.ts';
import { beginLoan, noteHolder, takeLentKeyboard } from './loans.ts';

test('a click elsewhere, just when automation gets the keyboard, brings it neither the key nor keeps it from the person', async () => {
  const command = vi.fn(async () => {});
  const own = { link: { command } };
  const openView = (key: string, takeKeyboard = async () => {}) =>
    ({ own, key, takeKeyboard }) as unknown as LiveView;
  const [left, clicked] = [openView('left'), openView('clicked')];
  const automations = openView('automations', async () => void noteHolder(clicked));

  const loan = beginLoan(automations, left);
  await takeLentKeyboard(automations);
  expect(command.mock.calls).toEqual([['focus', 'automations', false]]);
  loan.end();
});
