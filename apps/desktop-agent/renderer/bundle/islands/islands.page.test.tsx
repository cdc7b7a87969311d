import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { WorkspaceView } from '../../contracts/features/workspace-view.ts';
import { createObservableStore } from '../core/observable-store.ts';

const markup = await readFile(join(import.meta.dirname, '../../public/index.html'), 'utf8');
document.documentElement.innerHTML = markup;
document.documentElement.dataset.brandName = 'Orvanta';
Reflect.set(window, 'OrvanApi', { json: async () => ({ ok: false }) });

const { ISLAND_MOUNT_TABLE } = await import('./island-table.ts');
const { mountIslands } = await import('./mount-islands.tsx');
const { workspaceView } = await import('./workspace-view.ts');

let unmount: () => void;
beforeEach(() => {
  unmount = mountIslands(document, ISLAND_MOUNT_TABLE);
});
afterEach(() => {
  workspaceView.configureState();
  unmount();
});

const tasksPage = () => document.getElementById('todo-queue')!;
const storeOf = (isCollapsed: boolean) =>
  createObservableStore<WorkspaceView>({ todoQueueCollapsed: isCollapsed });

test('every control stands in the page under its own id when mounting ends, and none after unmounting', () => {
  const ids = [...document.querySelectorAll('[data-renderer-surface]')].map(({ id }) => id);
  expect(ids).toEqual(expect.arrayContaining(['command', 'task-title', 'todo-input', 'browser-back']));
  expect(ids).not.toContain('');
  expect(ids.filter((id) => document.querySelectorAll(`[id="${id}"]`).length !== 1)).toEqual([]);
  expect(document.querySelector('header.task-header > #header-new-task')).not.toBeNull();
  unmount();
  expect(document.querySelector('[data-renderer-surface]')).toBeNull();
});

test('the Tasks page follows the bound workspace at once, and only that one', () => {
  expect(tasksPage().hidden).toBe(true);
  const first = storeOf(false);
  workspaceView.configureState(first);
  expect(tasksPage().hidden).toBe(false);
  const second = storeOf(true);
  workspaceView.configureState(second);
  first.patch({ todoQueueCollapsed: false });
  expect(tasksPage().hidden).toBe(true);
  second.patch({ todoQueueCollapsed: false });
  expect(tasksPage().hidden).toBe(false);
  workspaceView.configureState();
  expect(tasksPage().hidden).toBe(true);
});
