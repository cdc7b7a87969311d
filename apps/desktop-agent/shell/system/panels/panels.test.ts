import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { FramePages } from '../../internals.ts';
import type { Appearance, Windows } from '../../types/index.ts';
import { createDialogs } from '../dialogs.ts';
import { createPanels } from './panels.ts';

test('a question that is closed is answered before the page that asked it has the keyboard again', async () => {
  const order: string[] = [];
  const asking = {
    state: { focused: true },
    async receiveTyping() {
      await nextTurn();
      order.push('keyboard');
    },
  };
  const page = {
    window: { views: [asking] },
    call: async () => undefined,
    whenNobodyWrites: async () => {},
    leadingKeys: () => [],
  };
  const panels = createPanels({
    framePages: { any: () => page } as unknown as FramePages,
    windows: { focused: {}, all: [] } as unknown as Windows,
    appearance: { dark: false } as Appearance,
  });
  const { button } = await createDialogs(panels).message({ message: 'Sure?', buttons: ['OK', 'Cancel'] });
  order.push('answer');
  await expect.poll(() => order).toEqual(['answer', 'keyboard']);
  expect(button).toBe(1);
});
