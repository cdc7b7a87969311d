import { expect, it } from 'vitest';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { type InterruptedTaskView, showInterruptedTaskStatus } from './interrupted-task-status.ts';

/** What the browser panel was told about a result. */
function show(result: TaskResult, state: Partial<InterruptedTaskView> = {}): unknown[] {
  const told: unknown[] = [];
  showInterruptedTaskStatus(result, {
    getActiveBrowserViewId: () => null,
    getBrowserPanelHidden: () => false,
    hasHistoryTaskChrome: () => true,
    setBrowserPanelTitle: (title) => told.push(title),
    setBrowserPanelUrl: (url, shown) => told.push([url, shown]),
    getBrowserFallbackFeature: () => ({
      render: ({ label, detail }) => told.push({ label, detail }),
      clear: () => told.push('cleared'),
    }),
    ...state,
  });
  return told;
}

it('says in a few words why a task has no page to show', () => {
  const execution = { reason: 'integration_setup_required', message: 'Sign in first.' } as const;
  const label = 'Needs setup';
  expect(show({ status: 'cancelled', execution })).toEqual([label, { label, detail: 'Sign in first.' }]);
  const [address] = show({ status: 'cancelled' }, { hasHistoryTaskChrome: () => false });
  expect(address).toEqual(['', 'Cancelled']);
  expect(show({ status: 'blocked' })[0]).toBe('Couldn’t complete');
});

it('stays out of the way of pages and of tasks that went well', () => {
  expect(show({ status: 'blocked' }, { getActiveBrowserViewId: () => 'page' })).toEqual([]);
  expect(show({ status: 'blocked' }, { getBrowserPanelHidden: () => true })).toEqual([]);
  expect(show({ status: 'needs_input', ok: false })).toEqual(['cleared']);
});
