import { expect, test, vi } from 'vitest';

import type { MainIpc } from '../bridge/main-ipc.ts';
import type { Tab } from '../tabs/contract.ts';
import { answerInternalActions } from './internal-actions.ts';

const TASK_ID = 'task-0001';
const preferences = (section: string) => ({
  id: 'preferences',
  kind: 'preferences' as const,
  section,
  displayUrl: `orvanta://preferences/${section}`,
  title: section,
  loadUrl: '',
});

function open({ isTab = true } = {}) {
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const handle = handlers.set.bind(handlers);
  const view = { window: { state: {} } };
  const tab = { spaceId: 'work', internalDocument: preferences('general') } as unknown as Tab;
  const world = { now: 0, profile: 'one' };
  const [pushToWindow, createNativeBrowserPage, typeIntoChosenTab] = [vi.fn(), vi.fn(), vi.fn()];
  answerInternalActions({ handle, handleForCaller: handle } as unknown as MainIpc, {
    tabs: {
      forView: () => (isTab ? tab : undefined),
      listOpenBrowserPages: () => [],
      emitOpenBrowserPages: () => {},
      createNativeBrowserPage,
      resolveInternalDocument: (url) => (url.startsWith('orvanta:') ? preferences('voice') : undefined),
    },
    events: { pushToWindow },
    clipboard: { writeText: async () => ({ ok: true }) },
    activeProfileId: () => world.profile,
    typeIntoChosenTab,
    now: () => world.now,
  });
  return {
    tab,
    world,
    createNativeBrowserPage,
    typeIntoChosenTab,
    forwarded: () => pushToWindow.mock.calls.map(([, , action]) => action),
    act: async (action: object) => handlers.get('orvan-internal:action')?.({ view }, action),
    consume: () => handlers.get('orvan-internal:consume-task-feedback')?.(),
  };
}

test.each([
  [{ type: 'constructor' }, 'Unsupported internal action.'],
  [{ type: 'open-url', url: 'javascript:alert(1)' }, 'The browser destination is invalid.'],
  [{ type: 'navigate-internal', url: 'https://a.example' }, 'The internal destination is invalid.'],
  [{ type: 'import-browser-tab', url: 'https://me@a.example' }, 'The imported tab destination is invalid.'],
  [{ type: 'copy-agent-link', agentId: 'draft-1' }, 'Only published agents can be shared.'],
  [{ type: 'run-workflow', workflowId: ' ' }, 'A workflow is required.'],
  [{ type: 'launch-agent', agentId: 'a', taskId: 'abc' }, 'The agent tab is invalid.'],
  [{ type: 'start-task' }, 'A task command is required.'],
  [{ type: 'open-task-history', taskId: '../task-0001' }, 'The task history entry is invalid.'],
])('refuses %j', async (action, message) => {
  const { act, forwarded } = open();
  await expect(act(action)).rejects.toThrow(message);
  expect(forwarded()).toEqual([]);
});

test.each([
  [
    'open-url',
    {
      url: 'https://a.example/',
      title: ' A ',
      options: { reuseExactUrl: 1, refreshExistingPage: true, id: 'x' },
    },
    { url: 'https://a.example/', title: 'A', options: { reuseExactUrl: false, refreshExistingPage: true } },
  ],
  ['open-urls', { urls: ['file:///a', ...Array(60).fill('HTTP://a')] }, { urls: Array(50).fill('HTTP://a') }],
  ['launch-agent', { agentId: ' a ', more: 1 }, { agentId: 'a', action: 'launch', taskId: '' }],
  [
    'start-task',
    { command: ' Go ', contextUrl: 'file:///a' },
    { command: 'Go', contextUrl: '', options: {} },
  ],
  ['open-task-history', { taskId: TASK_ID, options: 1 }, { taskId: TASK_ID, options: {} }],
])('passes on of %s only what it has checked', async (type, given, passed) => {
  const { act, forwarded } = open();
  expect(await act({ type, ...given })).toMatchObject({ ok: true });
  expect(forwarded()).toEqual([{ type, ...passed }]);
});

test.each([
  { type: 'launch-agent', agentId: 'a' },
  { type: 'start-task', command: 'Hello' },
  { type: 'connect-app', provider: 'a' },
])('the button for $type is answered once its tab has what was typed meanwhile', async (action) => {
  const { act, typeIntoChosenTab } = open();
  const shown = Promise.withResolvers<void>();
  typeIntoChosenTab.mockReturnValue(shown.promise);
  const answered = vi.fn();
  const answer = act(action).then(answered);
  await new Promise(setImmediate);
  expect(answered).not.toHaveBeenCalled();
  shown.resolve();
  await answer;
  expect(answered).toHaveBeenCalledWith({ ok: true });
});

test('Preferences change their section in their own tab, and import into their own space', async () => {
  const { act, forwarded, tab, createNativeBrowserPage } = open();
  await act({ type: 'navigate-internal', url: 'orvanta://preferences/voice' });
  expect(tab).toMatchObject({ displayUrl: 'orvanta://preferences/voice', displayTitle: 'voice' });
  expect(forwarded()).toMatchObject([{ inPlace: true, section: 'voice' }]);

  await act({ type: 'import-browser-tab', url: 'https://a.example', spaceId: 'other' });
  expect(createNativeBrowserPage.mock.calls[0]?.[1]).toMatchObject({ spaceId: 'work', deferLoad: true });
});

test('a section that the window itself asks for is brought to the front', async () => {
  const { act, forwarded, tab } = open({ isTab: false });
  await act({ type: 'navigate-internal', url: 'orvanta://preferences/voice' });
  expect(tab.internalDocument).toMatchObject({ section: 'general' });
  expect(forwarded()).toMatchObject([{ inPlace: false, url: 'orvanta://preferences/voice' }]);
});

test.each([
  [{ now: 120_000 }, { description: 'Too slow' }],
  [{ now: 120_001 }, null],
  [{ profile: 'two' }, null],
])('feedback that was left is taken once, after %j', async (change, taken) => {
  const { act, consume, world } = open();
  await act({ type: 'set-task-feedback-context', description: 'Too slow' });
  Object.assign(world, change);
  expect([consume(), consume()]).toEqual([taken, null]);
});
