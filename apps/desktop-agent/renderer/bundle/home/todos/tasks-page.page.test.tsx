import { render } from 'preact';
import { expect, onTestFinished, test, vi } from 'vitest';

import type { TodoRecord } from '#shared/home/contract.ts';
import type { TodoHandlers } from '../../../contracts/home/todos.ts';
import { TasksPage } from './tasks-page.tsx';
import { todos } from './todo-queue.ts';
import { todoMatchesDueFilter } from './todo-view.ts';

test('a failed load keeps the list, and a failed add gives back what was typed', async () => {
  const json = vi.fn().mockRejectedValue(new Error('The disk is full.'));
  json.mockResolvedValueOnce({ todos: [{ id: 'a', title: 'Call Ada', status: 'pending' }], activity: [] });
  vi.stubGlobal('OrvanApi', { json });
  onTestFinished(() => void vi.unstubAllGlobals());
  todos.configure({ finishDictation: () => true } as unknown as TodoHandlers);
  render(<TasksPage />, document.body);
  const text = (selector: string) => () => document.querySelector(selector)?.textContent;

  await todos.refresh();
  await todos.refresh();
  await expect.poll(text('[role=alert]')).toBe('Could not load the local work queue.');

  const [title, due] = document.querySelectorAll('input');
  [title!.value, due!.value] = ['Renew passport', '2030-01-02'];
  title?.dispatchEvent(new Event('input'));
  due?.focus();
  document.querySelector('form')?.requestSubmit();
  expect(title?.value).toBe('');
  expect(document.activeElement).toBe(title);
  await expect.poll(text('[role=alert]')).toBe('The disk is full.');
  await expect.poll(text('#todo-summary')).toBe('1 open · 0 done');
  expect([title?.value, due?.value, text('#todo-list strong')()]).toEqual([
    'Renew passport',
    '2030-01-02',
    'Call Ada',
  ]);
});

test.each([
  [true, ''],
  [false, 'That task was not added. It is in the field again.Milk'],
])('a task whose saving is cut off is in the list (%s) or in the field again', async (isSaved, told) => {
  const rows: object[] = [];
  vi.stubGlobal('OrvanApi', {
    async json(_path: string, request?: { readonly body: object }) {
      if (!request) return { todos: rows, activity: [] };
      const row = { ...request.body, id: 'new', status: 'pending', createdAt: new Date().toISOString() };
      if (isSaved) rows.push(row);
      throw Object.assign(new Error('The local runtime restarted.'), { status: 0 });
    },
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  todos.configure({ finishDictation: () => true } as unknown as TodoHandlers);
  render(<TasksPage />, document.body);
  const title = document.querySelector('input')!;
  title.value = 'Milk';
  document.querySelector('form')?.requestSubmit();
  const shown = () => `${document.querySelector('[role=alert]')?.textContent ?? ''}${title.value}`;
  await expect
    .poll(() => document.querySelector('#todo-summary')?.textContent)
    .toBe(`${isSaved ? 1 : 0} open · 0 done`);
  await expect.poll(shown).toBe(told);
});

test('a to-do that another window has done or deleted can no longer be run here', async () => {
  const list = (...titles: string[]) => ({
    todos: titles.map((title) => ({ id: title, title, status: 'pending' })),
    activity: [],
  });
  const json = vi.fn().mockResolvedValueOnce(list('Order badges')).mockResolvedValue(list('Call Ada'));
  vi.stubGlobal('OrvanApi', { json });
  onTestFinished(() => void vi.unstubAllGlobals());
  render(<TasksPage />, document.body);
  const title = () => document.querySelector('#todo-list strong')?.textContent;
  await todos.refresh();
  await expect.poll(title).toBe('Order badges');
  // All to-dos have the same buttons: who listens hears from this which one is deleted.
  const description = document.querySelector('.todo-delete')?.getAttribute('aria-describedby');
  expect(document.getElementById(description ?? '')?.textContent).toBe('Order badges');

  await todos.refresh();
  await expect.poll(title).toBe('Call Ada');
});

test('a list typed faster than it is saved becomes that many to-dos', async () => {
  const saved: unknown[] = [];
  const json = vi.fn(async (_path: string, request?: { readonly body: { readonly title: string } }) => {
    if (!request) return { todos: [], activity: [] };
    await new Promise((resolve) => setTimeout(resolve));
    if (request.body.title === 'Eggs') throw new Error('The disk is full.');
    return saved.push(request.body.title);
  });
  vi.stubGlobal('OrvanApi', { json });
  onTestFinished(() => void vi.unstubAllGlobals());
  todos.configure({ finishDictation: () => true } as unknown as TodoHandlers);
  render(<TasksPage />, document.body);
  const title = document.querySelector('input')!;
  const type = (text: string) => {
    title.value = text;
    title.dispatchEvent(new Event('input'));
  };

  for (const text of ['Milk', 'Eggs', 'Flour']) {
    type(text);
    document.querySelector<HTMLElement>('#todo-submit')?.click();
  }
  type('Sug');
  await expect.poll(() => saved).toEqual(['Milk', 'Flour']);
  expect(title.value).toBe('Eggs, Sug');
});

test('a new to-do is in the list, whatever was chosen to be shown before', async () => {
  const rows: object[] = [];
  vi.stubGlobal('OrvanApi', {
    async json(_path: string, request?: { readonly body: { readonly title: string } }) {
      if (request) rows.push({ ...request.body, id: 'new', status: 'pending' });
      return { todos: rows, activity: [] };
    },
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  todos.configure({ finishDictation: () => true } as unknown as TodoHandlers);
  render(<TasksPage />, document.body);
  const press = (name: string) =>
    [...document.querySelectorAll('button')].find((button) => button.textContent?.startsWith(name))?.click();
  press('Done');
  press('This week');
  document.querySelector('input')!.value = 'Milk';
  document.querySelector('form')?.requestSubmit();
  await expect.poll(() => document.querySelector('#todo-list .todo-delete')).not.toBeNull();
});

test('a double press deletes one to-do, not also the one that moved up', async () => {
  const rows = ['Milk', 'Eggs'].map((title) => ({ id: title, title, status: 'pending' }));
  const json = vi.fn(async () => ({ todos: rows, activity: [] }));
  vi.stubGlobal('OrvanApi', { json });
  onTestFinished(() => void vi.unstubAllGlobals());
  render(<TasksPage />, document.body);
  await todos.refresh();
  await expect.poll(() => document.querySelectorAll('.todo-delete').length).toBe(2);

  for (const [index, button] of document.querySelectorAll('.todo-delete').entries())
    button.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: index + 1 }));
  const deletions = () => json.mock.calls.filter(([path]: unknown[]) => path === '/api/todos/delete');
  await expect.poll(deletions).toEqual([['/api/todos/delete', { method: 'POST', body: { id: 'Milk' } }]]);
});

test('no row moves under the pointer when a to-do is deleted or ends by itself', async () => {
  const rows = [
    { id: 'Milk', title: 'Milk', status: 'pending' },
    { id: 'Eggs', title: 'Eggs', status: 'running' },
    { id: 'Flour', title: 'Flour', status: 'pending' },
  ];
  let listed: object[] = rows;
  vi.stubGlobal('OrvanApi', { json: async () => ({ todos: listed, activity: [] }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  render(<TasksPage />, document.body);
  const list = document.querySelector('#todo-list')!;
  const pointer = vi.spyOn(list, 'matches').mockReturnValue(false);
  await todos.refresh();
  const shown = () => [
    document.querySelector('.todo-running-state strong')?.textContent,
    ...Array.from(document.querySelectorAll('.todo-card'), (card) =>
      card.matches('.is-gone') ? '' : card.querySelector('strong')?.textContent,
    ),
  ];
  await expect.poll(shown).toEqual(['1 task running', 'Milk', 'Eggs', 'Flour']);

  pointer.mockReturnValue(true);
  listed = [{ ...rows[1], status: 'done' }, rows[2]!];
  await todos.refresh();
  await expect.poll(shown).toEqual(['No task is running', '', 'Eggs', 'Flour']);
  pointer.mockReturnValue(false);
  list.dispatchEvent(new Event('pointerleave'));
  await expect.poll(shown).toEqual([undefined, 'Flour', 'Eggs']);
});

test('the name of an update opens what was done, and starts nothing', async () => {
  const rows = [
    { id: 'Pay invoice', title: 'Pay invoice', status: 'done' },
    { id: 'Order badges', title: 'Order badges', status: 'done', taskHistoryId: 'task' },
  ];
  const activity = rows.map(({ id, title }) => ({ id, todoId: id, title, type: 'completed' }));
  vi.stubGlobal('OrvanApi', { json: async () => ({ todos: rows, activity }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const view = vi.fn();
  todos.configure({ view } as unknown as TodoHandlers);
  render(<TasksPage />, document.body);
  await todos.refresh();
  const names = () => Array.from(document.querySelectorAll('.todo-log-item a'), (link) => link.textContent);
  await expect.poll(names).toEqual(['Order badges']);
  document.querySelector<HTMLElement>('.todo-log-item a')?.click();
  expect(view).toHaveBeenCalledExactlyOnceWith(rows[1]);
});

test('on a Sunday, this week began six days ago', () => {
  const isThisWeek = (dueDate: string) =>
    todoMatchesDueFilter({ dueDate } as TodoRecord, 'week', new Date(2026, 2, 1));
  expect(['2026-02-22', '2026-02-23', '2026-03-01', '2026-03-02'].map(isThisWeek)).toEqual([
    false,
    true,
    true,
    false,
  ]);
});
