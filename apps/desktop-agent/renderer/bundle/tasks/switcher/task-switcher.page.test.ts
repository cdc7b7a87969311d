import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { WorkspaceState } from '../../../contracts/globals/workspace-state.ts';
import type { TaskSwitcherSources } from '../../../contracts/tasks/composer/task-switcher.ts';
import { createTaskSwitcherChrome } from './task-switcher-chrome.tsx';
import { taskSwitcherFeature } from './task-switcher-controller.ts';
import { createTaskSwitcher } from './task-switcher-list.tsx';

const saved = [
  { id: '1', title: 'Book the dentist', ok: true, preview: 'Tuesday at nine' },
  { id: '2', title: 'book the dentist', status: 'failed' },
  { id: '3', title: '', command: 'send_calendar_invite', status: 'needs_input' },
  { id: '4', title: 'Running  “now”', status: 'working' },
];

let answer: unknown;
let current: string | null;
let isPrivate: boolean;
let query: string;
let followedUp: string;
let proposing: string;
const shell = { selectedTabDocumentKind: 'home', taskHistoryOpen: false, taskSwitcherCollapsed: true };
const list = document.createElement('ul');
const view = createTaskSwitcher(list);

function open() {
  const sources: TaskSwitcherSources = {
    task: {
      getStatus: () => ({ children: 'Working' }),
      getTitle: () => 'On screen',
      getCurrentId: () => current,
      getDraftOpen: () => false,
      getInitialCommand: () => 'on screen',
      getCommand: () => '',
      getStartedAt: () => 1,
      getActionCommands: () => ({}),
      getPhaseSnapshot: () => ({ phase: 'working', resultStatus: '', pending: true }),
      hasFollowUp: (taskId) => taskId === followedUp,
      hasProposal: (taskId) => taskId === proposing,
      privacy: { isCurrent: () => isPrivate },
    },
    shell: {
      state: { snapshot: () => shell, presentation: () => ({}) } as unknown as WorkspaceState,
    },
    history: {
      getQuery: () => query,
      request: vi.fn(async () => Response.json(answer)),
      close: vi.fn(),
    },
    view: {
      ...view,
      setCollapsed: vi.fn(),
      isDefaultHome: () => shell.selectedTabDocumentKind === 'home',
    },
    format: {
      redact: (text) => text,
      authenticationService: () => null,
      failureStatus: () => 'Stopped',
      historyTime: () => '',
      titleFromCommand: (command) => command,
    },
  };
  const controller = taskSwitcherFeature.init(sources);
  onTestFinished(controller.dispose);
  return { controller, sources };
}

const rows = () =>
  [...list.querySelectorAll('button')].map(
    (row) => `${row.querySelector('strong')?.textContent}: ${row.querySelector('small')?.textContent}`,
  );

beforeEach(() => {
  answer = { ok: true, tasks: saved };
  current = null;
  isPrivate = false;
  query = '';
  followedUp = '';
  proposing = '';
  Object.assign(shell, { selectedTabDocumentKind: 'home', taskHistoryOpen: false });
});

test('Home offers the recent tasks, each title once', async () => {
  const { controller, sources } = open();
  await controller.refreshTaskSwitcher({ collapseOnHome: true });
  expect(view.isVisible()).toBe(true);
  expect(sources.view.setCollapsed).toHaveBeenCalledWith(true);
  expect(rows()).toEqual([
    'Book the dentist: Completed',
    'Send calendar invite: Needs input',
    'Running now: Working',
  ]);
  followedUp = '1';
  await controller.refreshTaskSwitcher();
  expect(rows()[0]).toBe('Book the dentist: Follow-up queued');
  proposing = '1';
  await controller.refreshTaskSwitcher();
  expect(rows()[0]).toBe('Book the dentist: Needs input');
});

test('the task on screen leads, follows its state, and cannot be chosen', async () => {
  current = '9';
  shell.selectedTabDocumentKind = 'task';
  const { controller } = open();
  const onSelect = vi.fn();
  view.configure({ onSelect });
  await controller.refreshTaskSwitcher();
  expect([rows()[0], rows().length]).toEqual(['On screen: Working', 4]);
  view.updateCurrent({ status: 'Done', statusClass: 'is-complete', showStatusDot: false });
  expect(rows()[0]).toBe('On screen: Done');
  for (const row of list.querySelectorAll('button')) row.click();
  expect(onSelect.mock.calls.map(([id]) => id)).toEqual(['1', '3', '4']);
});

test('the search looks at titles and at what was said last', async () => {
  shell.taskHistoryOpen = true;
  const { controller } = open();
  query = ' TUESDAY ';
  await controller.refreshTaskSwitcher();
  expect(rows()).toEqual(['Book the dentist: Completed']);
  query = 'nothing';
  controller.renderFilteredTaskHistory();
  expect(list.textContent).toBe('No matching tasks');
});

test('nothing is shown beside a private task or without any task, and an overtaken answer changes nothing', async () => {
  const { controller, sources } = open();
  isPrivate = true;
  await controller.refreshTaskSwitcher();
  expect([view.isVisible(), rows()]).toEqual([false, []]);
  isPrivate = false;
  answer = { ok: true, tasks: [] };
  await controller.refreshTaskSwitcher();
  expect([view.isVisible(), vi.mocked(sources.history.close).mock.calls.length]).toEqual([false, 1]);
  answer = { ok: true, tasks: saved };
  const overtaken = controller.refreshTaskSwitcher();
  current = 'another';
  await overtaken;
  expect(rows()).toEqual([]);
});

test('the button for the recent tasks stands on Home while Home is shown, and only when there are any', async () => {
  const [root, app, homeSlot] = [0, 1, 2].map(() => document.createElement('div'));
  app!.className = 'app is-internal-home';
  view.setVisible(false);
  const chrome = createTaskSwitcherChrome({ root: root!, app: app!, homeSlot: homeSlot! });
  const onExpand = vi.fn();
  chrome.configure({ onExpand });
  expect(homeSlot!.hidden).toBe(true);
  view.setVisible(true);
  expect(homeSlot!.hidden).toBe(false);
  homeSlot!.querySelector('button')?.click();
  expect(onExpand).toHaveBeenCalledOnce();
  app!.classList.remove('is-internal-home');
  await vi.waitFor(() => expect(root!.querySelector('#task-switcher-open')).not.toBeNull());
  expect(homeSlot!.childElementCount).toBe(0);
  chrome.setCollapsed(false);
  expect(root!.querySelector<HTMLElement>('#task-switcher-open')?.hidden).toBe(true);
});
