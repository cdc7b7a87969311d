import { expect, it } from 'vitest';

import { createBrowserSurfaceCoordinator } from './surface-coordinator.ts';

const WIDE = { x: 0, y: 0, width: 900, height: 600 };
const NARROW = { ...WIDE, width: 500 };

/** A window with the pages `a` and `b`, of which `a` is on screen. */
function showingA() {
  const pages = new Set(['a', 'b']);
  const screen = { page: '', width: 0, visible: false };
  const revisions: number[] = [];
  const surface = createBrowserSurfaceCoordinator({
    attachNative(page, bounds, { resumeOverlay }) {
      if (!pages.has(page)) throw new Error('No such page.');
      Object.assign(screen, { page, width: bounds?.width, visible: resumeOverlay });
    },
    detachNative: () => void Object.assign(screen, { page: '', visible: false }),
    resizeNative: (_, bounds) => Boolean(Object.assign(screen, { width: bounds?.width })),
    describeNative: () => null,
    onChange: ({ revision }) => void revisions.push(revision),
  });
  surface.commit({ token: surface.begin({ tabId: 'a' }).token, pageId: 'a', bounds: WIDE });
  return { surface, screen, pages, revisions };
}

type Stage = ReturnType<typeof showingA>;

it.each<[string, (stage: Stage) => unknown, object, object]>([
  [
    'nothing but a resize',
    ({ surface }) => surface.resize({ bounds: { ...NARROW, width: 400 } }),
    { mode: 'native', nativePageId: 'a' },
    { page: 'a', width: 900, visible: true },
  ],
  [
    'an overlay opened',
    ({ surface }) => surface.suspend({ reason: 'menu' }),
    { mode: 'suspended', nativePageId: 'a', suspendReason: 'menu' },
    { page: 'a', visible: false },
  ],
  [
    'the old page closed',
    ({ pages }) => pages.delete('a'),
    { mode: 'renderer', nativePageId: '' },
    { page: '' },
  ],
])('undoes a cancelled preview after %s', (_, meanwhile, presentation, screen) => {
  const stage = showingA();
  const { surface, revisions } = stage;
  const { token } = surface.begin({ tabId: 'b' });
  expect(surface.preview({ token, pageId: 'b', bounds: NARROW }).presentation).toMatchObject({
    nativePageId: 'b',
    committedTabId: 'a',
    pending: { token },
  });
  meanwhile(stage);

  expect(surface.cancel(token).presentation).toMatchObject({
    ...presentation,
    desiredTabId: 'a',
    pending: null,
    settledTransition: { token, status: 'cancelled' },
  });
  expect(stage.screen).toMatchObject(screen);
  expect(revisions).toEqual(revisions.map((_, index) => index + 1));
});

it('keeps a transition open when its page cannot be shown', () => {
  const { surface, screen } = showingA();
  const { token, presentation } = surface.begin({ tabId: 'c' });
  expect(() => surface.commit({ token })).toThrow('A native presentation requires a pageId.');
  expect(() => surface.commit({ token, pageId: 'c' })).toThrow('No such page.');
  expect(surface.presentation).toBe(presentation);
  expect(screen.page).toBe('a');
});

it('neither previews over an overlay nor resizes a page behind one', () => {
  const { surface, screen } = showingA();
  surface.suspend();
  expect(surface.suspend()).toMatchObject({ ok: true, unchanged: true });
  expect(surface.resize({ bounds: NARROW })).toMatchObject({ ok: false, stale: true });
  surface.preview({ token: surface.begin({ tabId: 'b' }).token, pageId: 'b', bounds: WIDE });
  expect(screen).toMatchObject({ page: 'b', visible: false });
});

it('speaks for a tab whose error the UI draws', () => {
  const { surface } = showingA();
  surface.commit({ token: surface.begin({ tabId: 'b', documentKind: 'error', mode: 'renderer' }).token });
  expect([surface.ownsPageState('a'), surface.ownsPageState('b')]).toEqual([false, true]);
});

it('brings a page without the keyboard while the person is on the way to the address box', () => {
  const focused: unknown[] = [];
  const surface = createBrowserSurfaceCoordinator({
    attachNative: (page, _, { focus }) => void focused.push([page, focus]),
    detachNative() {},
    resizeNative: () => true,
    describeNative: () => null,
    onChange() {},
  });
  const { token } = surface.begin({ tabId: 'a' });
  const isThere = surface.keepKeyboard();
  surface.commit({ token, pageId: 'a' });
  isThere();
  surface.commit({ token: surface.begin({ tabId: 'b' }).token, pageId: 'b' });
  expect(focused).toEqual([
    ['a', false],
    ['b', true],
  ]);
});
