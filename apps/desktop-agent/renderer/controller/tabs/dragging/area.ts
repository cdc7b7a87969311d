import type { ControllerArea } from '../../page-parts.ts';
import { receiveTabs } from './drop-slot.ts';
import { enableTabDragging } from './tab-drag.ts';

/** Tabs that are dragged along the strip, out of the window and into it. */
export const tabsDraggingArea: ControllerArea = {
  start(page) {
    const list = document.getElementById('browser-tabs-list');
    const bar = document.getElementById('browser-tabs-bar');
    if (!list || !bar || page.document.isInternal) return;
    enableTabDragging(page, { list, bar });
    receiveTabs(page, list);
  },
};
