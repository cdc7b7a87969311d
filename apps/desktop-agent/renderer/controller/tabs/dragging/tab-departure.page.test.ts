import { expect, onTestFinished, test, vi } from 'vitest';

import type { PageParts } from '../../page-parts.ts';
import { createTabDeparture } from './tab-departure.ts';

test('a page stays in its window while something waits beside it that cannot go along', async () => {
  const host = { beginTabTearOff: vi.fn(async () => ({ ok: false })), detachPage: vi.fn(async () => null) };
  const show = vi.fn();
  let canMove = false;
  vi.stubGlobal('orvanBrowser', host);
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ show }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const page = {
    stores: {
      browser: { listedPage: (id: string) => ({ id }) },
      taskTabs: { taskId: () => '' },
      workspace: { snapshot: () => ({}) },
    },
    browser: { successorAfterClose: () => '' },
    tabStrip: { holdRenders: () => () => {} },
    askSession: { canMove: () => canMove },
  } as unknown as PageParts;
  const strip = document.createElement('div');
  const { beginTearOff, detach } = createTabDeparture(page, { list: strip, bar: strip });

  expect(beginTearOff('tab')).toBeUndefined();
  await detach('tab', null);
  expect(show).toHaveBeenCalledWith('This tab can move when your messages in Ask are sent or removed.');
  expect(host.detachPage).not.toHaveBeenCalled();

  canMove = true;
  expect(beginTearOff('tab')).toBeDefined();
  await detach('tab', null);
  expect(host.detachPage).toHaveBeenCalledOnce();
});

test('a task at rest leaves its window only when its conversation is saved and nothing waits to be sent', async () => {
  const host = { beginTabTearOff: vi.fn(async () => ({ ok: false })), detachTask: vi.fn() };
  const show = vi.fn();
  let isUnsaved = true;
  let isLeft = false;
  const features: Readonly<Record<string, object>> = {
    taskExecution: { taskPhaseSnapshot: () => ({ phase: 'complete', pending: false }) },
    taskHistoryMenu: { taskHistoryUnsaved: () => isUnsaved },
    toast: { show },
  };
  vi.stubGlobal('orvanBrowser', host);
  vi.stubGlobal('OrvanRenderer', { getFeature: (name: string) => features[name] });
  onTestFinished(() => void vi.unstubAllGlobals());
  const page = {
    stores: {
      task: { resources: {} },
      taskTabs: { taskId: () => 'task', get: () => ({ nativeId: 'page', snapshot: {} }) },
      workspace: { snapshot: () => ({}) },
    },
    browser: { successorAfterClose: () => '' },
    tabStrip: { holdRenders: () => () => {} },
    unsentText: { isLeftIn: () => isLeft },
  } as unknown as PageParts;
  const strip = document.createElement('div');
  const { beginTearOff, detach } = createTabDeparture(page, { list: strip, bar: strip });

  expect(beginTearOff('tab')).toBeUndefined();
  await detach('tab', null);
  expect(show).toHaveBeenCalledWith('This task can move when it is saved.');
  expect(host.detachTask).not.toHaveBeenCalled();

  isUnsaved = false;
  isLeft = true;
  expect(beginTearOff('tab')).toBeUndefined();
  await detach('tab', null);
  expect(show).toHaveBeenLastCalledWith('This task can move when your messages to it are sent or removed.');
  expect(host.detachTask).not.toHaveBeenCalled();

  isLeft = false;
  expect(beginTearOff('tab')).toBeDefined();
  expect(host.beginTabTearOff).toHaveBeenCalledOnce();
});
