/*
 * Drives the workspace store through its public methods, with a new store in each case so that
 * revisions and leases start from nothing. Identity counts as much as content here: toBe on a
 * snapshot shows that a call which changed nothing made no new one. The later cases follow a tab
 * through selection, transfer and removal, then leases that are handed back too late.
 */
import { expect, it, vi } from 'vitest';
import { WorkspaceStateStore } from './workspace-state-store.ts';

it('tells listeners of a change, and keeps the same snapshot when nothing changes', () => {
  const state = new WorkspaceStateStore();
  const listener = vi.fn();
  state.subscribe(listener);
  const opened = state.setTaskHistoryOpen(true);
  expect(state.setTaskHistoryOpen(true)).toBe(opened);
  expect(state.update({})).toBe(opened);
  expect(listener).toHaveBeenCalledExactlyOnceWith(opened);
  // Three calls were made, but only the first altered a value, so the revision went from 0 to 1.
  expect(opened.revision).toBe(1);
});

it('follows the surface that the host has put on screen', () => {
  const state = new WorkspaceStateStore();
  const commit = (documentKind: string, nativePageId?: string) =>
    state.commitSurfacePresentation({ committedTabId: 'tab', documentKind, nativePageId }, 'space');

  expect(commit('task', 'page')).toMatchObject({
    browserDocumentOwner: 'task',
    browserReturnSurface: 'task',
  });
  expect(commit('web', 'page')).toMatchObject({
    browserDocumentOwner: 'direct',
    browserReturnSurface: 'home',
  });
  expect(state.presentation().mainSurfaceHidden).toBe(true);
  // An owner takes both a fitting kind and a native page: web loses it without the page, and
  // internal has none even with one.
  expect(commit('web')).toMatchObject({ browserDocumentOwner: 'none' });
  expect(commit('internal', 'page')).toMatchObject({ browserDocumentOwner: 'none' });
  expect(commit('error')).toBe(state.snapshot());
  expect(state.rememberedTab('space')).toBe('tab');
});

it('moves a tab under another id with its selection and its place in each space', () => {
  const state = new WorkspaceStateStore();
  state.selectTab('page', 'space', { documentKind: 'web' });
  state.transferTabDocument('page', 'task', { browserDocumentOwner: 'task' });
  expect(state.snapshot()).toMatchObject({ selectedTabId: 'task', browserDocumentOwner: 'task' });
  expect(state.rememberedTab('space')).toBe('task');

  state.forgetTab('task');
  expect(state.snapshot()).toMatchObject({ selectedTabId: '', selectedTabDocumentKind: '' });
  expect(state.rememberedTab('space')).toBe('');
});

it('lets nothing late clear the mark of something newer', () => {
  const state = new WorkspaceStateStore();
  const exit = state.beginTaskExit();
  expect(state.beginTaskExit()).toBe(0);
  // The exit got id 1, one above the starting revision 0. Id 2 matches nothing, so the exit is
  // still open for the next line.
  expect(state.finishTaskExit(exit + 1)).toBe(false);
  expect(state.finishTaskExit(exit)).toBe(true);

  const launch = state.beginShellPhase('task_launch');
  state.setShellPhase('workflow_teaching');
  // Setting a phase directly gave up the lease, so the older launch can't wipe the newer phase.
  expect(state.finishShellPhase(launch)).toBe(false);
  expect(state.snapshot().shellPhase).toBe('workflow_teaching');

  const [first, second] = [state.beginTaskRestore(), state.beginTaskRestore()];
  state.finishTaskRestore(first);
  // The two restores overlap, and the second still holds its lease.
  expect(state.snapshot().taskRestorePending).toBe(true);
  state.cancelTaskRestores();
  expect(state.finishTaskRestore(second)).toBe(false);
  expect(state.snapshot().taskRestorePending).toBe(false);
});
