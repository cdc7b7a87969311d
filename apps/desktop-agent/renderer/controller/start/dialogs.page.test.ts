import { afterEach, expect, test, vi } from 'vitest';
import type { DialogOptions } from '../../contracts/core/orvan-dialog.ts';
import type { PageParts } from '../page-parts.ts';
import { createDialogs } from './dialogs.ts';

afterEach(() => vi.unstubAllGlobals());

test('a second question declines the first, and one that is hidden takes no answer', async () => {
  let asked: DialogOptions = {};
  let isVisible = true;
  const createOwnership = () => ({ open() {}, close() {}, sync() {}, isVisible: () => isVisible });
  const open = (options: DialogOptions) => {
    asked = options;
  };
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ open, close() {}, createOwnership }) });
  const store = { subscribe() {} };
  const dialogs = createDialogs({
    stores: { browser: store, workspace: store },
    lifetime: { add() {} },
  } as unknown as PageParts);

  const first = dialogs.confirmOrvanAction({});
  const second = dialogs.openOrvanDialog({ owner: { browserViewId: 'page' } });
  isVisible = false;
  asked.onConfirm?.({ confirmed: true, value: 'unseen', values: {} });
  isVisible = true;
  asked.onConfirm?.({ confirmed: true, value: 'seen', values: {} });
  expect([await first, (await second).value]).toEqual([false, 'seen']);
});
