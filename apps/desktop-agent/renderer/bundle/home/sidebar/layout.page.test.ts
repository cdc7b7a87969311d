import { expect, onTestFinished, test, vi } from 'vitest';

import type { SidebarHandlers } from '../../../contracts/home/sidebar.ts';
import { pageLifetime } from '../../core/page-lifetime.ts';
import { collapse, layout, shownLayout, startLayout } from './layout.ts';

const smallWindow = Object.assign(new EventTarget(), { matches: false });

function resize(isSmall: boolean): void {
  smallWindow.matches = isSmall;
  smallWindow.dispatchEvent(new Event('change'));
}

function start(stored: Record<string, string>): Record<string, string> {
  document.body.innerHTML = `<main class="app"
    style="--rail-collapsed: 72px; --sidebar-resize-max-width: 360px; --sidebar-label-min-width: 168px"></main>`;
  vi.stubGlobal('OrvanPreferenceStorage', {
    getUiPreference: (key: string) => stored[key] ?? null,
    setUiPreference: (key: string, value: unknown) => Object.assign(stored, { [key]: String(value) }),
  });
  vi.stubGlobal('matchMedia', () => smallWindow);
  const lifetime = pageLifetime.create(window);
  onTestFinished(() => {
    lifetime.dispose();
    vi.unstubAllGlobals();
  });
  startLayout({ onLayoutChange() {} } as unknown as SidebarHandlers, lifetime);
  return stored;
}

test.each([
  [{}, { collapsed: true, width: null }],
  [{ onboardingState: 'done' }, { collapsed: false, width: null }],
  [
    { sidebarWidth: '9999', sidebarHidden: 'true' },
    { collapsed: false, width: 360, hidden: true },
  ],
  [{ sidebarWidth: '100' }, { collapsed: true, width: 100 }],
  [{ sidebarWidth: '-4' }, { collapsed: false, width: null }],
  [
    { sidebarWidth: '300', sidebarPosition: 'top' },
    { collapsed: true, width: null },
  ],
])('starts from %j', (stored, shown) => {
  start(stored);
  expect(shownLayout()).toMatchObject(shown);
});

test('a rail that is compact for a while saves nothing, not even after a drag that was called off', () => {
  const stored = start({ sidebarCollapsed: 'false', sidebarWidth: '300' });
  collapse.setAutoCollapse('recent-tasks', true);
  collapse.setAutoCollapse('browser-assistant', true);
  for (const draggedWidth of [200, null]) layout.patch({ draggedWidth });
  collapse.setAutoCollapse('recent-tasks', false);
  expect(shownLayout()).toMatchObject({ collapsed: true, width: null });
  collapse.setAutoCollapse('browser-assistant', false);
  expect(shownLayout()).toMatchObject({ collapsed: false, width: 300 });
  expect(stored).toMatchObject({ sidebarCollapsed: 'false', sidebarWidth: '300' });

  collapse.setAutoCollapse('recent-tasks', true);
  collapse.toggle();
  collapse.setAutoCollapse('browser-assistant', true);
  expect(shownLayout()).toMatchObject({ collapsed: false, width: null });
});

test('the rail is compact in a small window, until the user wants it otherwise', () => {
  const stored = start({ sidebarCollapsed: 'false', sidebarWidth: '300' });
  resize(true);
  expect(shownLayout()).toMatchObject({ collapsed: true, width: null });
  collapse.keepCollapsed();
  resize(false);
  expect(shownLayout()).toMatchObject({ collapsed: false, width: 300 });
  expect(stored).toMatchObject({ sidebarCollapsed: 'false', sidebarWidth: '300' });
  resize(true);
  collapse.toggle();
  expect(shownLayout().collapsed).toBe(false);
  resize(false);
});
