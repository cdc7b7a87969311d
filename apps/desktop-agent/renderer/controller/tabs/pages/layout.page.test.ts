/*
 * Builds the layout over a real WorkspaceStateStore, with the browser panel hidden throughout, and
 * watches what the sidebar is told. The layout subscribes when it is created, so the changes must
 * follow that.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { WorkspaceStateStore } from '../../../page/workspace/workspace-state-store.ts';
import type { PageParts } from '../../page-parts.ts';
import { createBrowserLayout } from './layout.ts';

test('the sidebar is compact only for as long as the list of recent tasks is open', () => {
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ isVisible: () => true }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const workspace = new WorkspaceStateStore();
  const isCompact = vi.fn();
  createBrowserLayout({
    stores: { workspace, browser: { isBrowserPanelVisible: () => false } },
    sidebar: { setAutoCollapse: (_reason: string, active: boolean) => isCompact(active) },
    lifetime: { add() {} },
  } as unknown as PageParts);
  // Collapsed first, so that opening the list is a change whatever state the store began with.
  workspace.setTaskSwitcherCollapsed(true);
  workspace.setTaskSwitcherCollapsed(false);
  expect(isCompact).toHaveBeenLastCalledWith(true);
  workspace.setTaskSwitcherCollapsed(true);
  expect(isCompact).toHaveBeenLastCalledWith(false);
});
