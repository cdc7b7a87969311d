/*
 * Starts the bundle's areas on the HTML of the main page, without any layout, and checks what they
 * put there and what they take away again. The setup runs at the top level and in order: the
 * document and the globals have to stand before the areas are imported. The tests share one
 * document and one lifetime, so their order counts: two of them expect an element that has not
 * been shown yet, and the last one ends the lifetime.
 */
import { afterAll, expect, test } from 'vitest';
import { INTERNAL_PREFERENCES_TITLES } from '#shared/tabs/internal-documents.ts';
import type { WorkspaceView } from '../contracts/core/workspace-view.ts';
import { readMainPage } from '../scripts/main-page.ts';
import { createObservableStore } from './core/observable-store.ts';

document.documentElement.innerHTML = await readMainPage();
document.documentElement.dataset.brandName = 'Orvanta';
Reflect.set(window, 'OrvanApi', { json: async () => ({ ok: false }) });
// Nothing is laid out here, so nothing comes into sight.
Reflect.set(
  window,
  'IntersectionObserver',
  class {
    observe() {}
    disconnect() {}
  },
);

/**
 * Static imports would be evaluated before the lines above have written the page and the globals,
 * hence the dynamic ones.
 */
const { BUNDLE_AREAS } = await import('./areas.ts');
const { startAreas } = await import('./core/bundle-area.tsx');
const { feature, registry } = await import('./core/registry.ts');
const { pageLifetime } = await import('./core/page-lifetime.ts');

const lifetime = pageLifetime.create(window);
startAreas(BUNDLE_AREAS, lifetime);
afterAll(() => lifetime.dispose());

const storeOf = (isCollapsed: boolean) =>
  createObservableStore<WorkspaceView>({ todoQueueCollapsed: isCollapsed });

test('the controls of the first screen stand in the page, and no two elements share an id', () => {
  const controls = [...document.querySelectorAll('[data-renderer-surface]')].map(({ id }) => id);
  expect(controls).toEqual(
    expect.arrayContaining(['command', 'start-command', 'task-title', 'browser-back']),
  );
  expect(controls).not.toContain('');
  const ids = [...document.querySelectorAll('[id]')].map(({ id }) => id);
  // Keeps an id whose first place is not its own: of "a", "b", "a" the second "a" is left, and the
  // failure names it.
  expect(ids.filter((id, index) => ids.indexOf(id) !== index)).toEqual([]);
  expect(document.querySelector('header.task-header > #header-new-task')).not.toBeNull();
});

test('every page of the Preferences has its place', () => {
  const places = [...document.querySelectorAll<HTMLElement>('[data-routes]')];
  // One place can serve several routes, separated by spaces. As whole sorted lists are compared, a
  // route with two places fails just like one with none.
  const routes = places.flatMap(({ dataset }) => dataset.routes?.split(' '));
  expect(routes.sort()).toEqual(Object.keys(INTERNAL_PREFERENCES_TITLES).sort());
});

test('a hidden island is drawn when it is first shown, with what was written to it before, and stays', () => {
  const controls = registry.surfaceState('assistantShell');
  // The title is written while the dock is not in the document yet, so the state has to keep it
  // until the island is drawn.
  controls.patch('assistant-dock-title', { children: 'Listening' });
  expect(document.getElementById('assistant-dock')).toBeNull();
  controls.patch('assistant-dock', { hidden: false });
  expect(document.getElementById('assistant-dock-title')?.textContent).toBe('Listening');
  controls.patch('assistant-dock', { hidden: true });
  expect(document.getElementById('assistant-dock')?.hidden).toBe(true);
});

test('the Tasks page follows the bound workspace at once, and only that one', () => {
  const workspaceView = feature('workspaceView');
  const isHidden = () => document.getElementById('todo-queue')?.hidden;
  expect(document.getElementById('todo-queue')).toBeNull();
  const first = storeOf(false);
  workspaceView.configureState(first);
  expect(isHidden()).toBe(false);
  const second = storeOf(true);
  workspaceView.configureState(second);
  // A subscription left on the first store would show the queue again at this patch.
  first.patch({ todoQueueCollapsed: false });
  expect(isHidden()).toBe(true);
  second.patch({ todoQueueCollapsed: false });
  expect(isHidden()).toBe(false);
  workspaceView.configureState();
  expect(isHidden()).toBe(true);
});

test('no control is left when the page ends', () => {
  // `afterAll` disposes of the same lifetime once more, so a second call has to be harmless.
  lifetime.dispose();
  expect(document.querySelector('[data-island] [data-renderer-surface]')).toBeNull();
});
