import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TaskStarterFeature } from '../../../contracts/tasks/composer/task-starter.ts';
import { surfaceState } from '../../core/surface-state.ts';

Reflect.set(window, 'OrvanApi', { json: async () => ({ ok: false }) });
const { createTaskStarter } = await import('./task-starter-feature.tsx');

let starter: TaskStarterFeature;
beforeEach(() => {
  const root = document.body.appendChild(document.createElement('div'));
  starter = createTaskStarter(root);
});
afterEach(() => {
  starter.privacy.setDraft(false);
  starter.dispose();
});

const field = () => document.querySelector<HTMLTextAreaElement>('#start-command')!;
const press = (init: KeyboardEventInit) =>
  field().dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...init }));

test('Enter starts the task; with Shift, while composing, or taken by the suggestions it does not', () => {
  const onSubmit = vi.fn();
  let isTaken = false;
  starter.configure({ onSubmit });
  starter.configure({ onKeyDown: () => isTaken });
  press({ key: 'Enter', shiftKey: true });
  press({ key: 'Enter', isComposing: true });
  isTaken = true;
  press({ key: 'Enter' });
  expect(onSubmit).not.toHaveBeenCalled();
  isTaken = false;
  expect(press({ key: 'Enter' })).toBe(false);
  document.querySelector<HTMLElement>('#start-send')?.click();
  expect(onSubmit).toHaveBeenCalledTimes(2);
});

test('the button says what it will do', () => {
  const label = () => document.querySelector('#start-send')?.getAttribute('aria-label');
  starter.setIntent({ kind: 'navigate', domain: 'example.com' });
  expect(label()).toBe('Open example.com');
  expect(surfaceState('taskStarter').get('start-command-form')['data-submit-intent']).toBe('navigate');
  starter.setIntent();
  expect(label()).toBe('Start task');
});

test('a private draft shows itself until its pill is pressed', () => {
  const pill = () => document.querySelector<HTMLElement>('.composer-private-pill')!;
  const onPrivateToggle = vi.fn();
  starter.configure({ onPrivateToggle });
  expect(pill().hidden).toBe(true);
  expect(starter.privacy.setDraft(1)).toBe(true);
  expect([pill().hidden, field().placeholder]).toEqual([false, 'Ask privately…']);
  pill().click();
  expect([starter.privacy.isDraft(), field().placeholder]).toEqual([
    false,
    'Open a website or describe a task…',
  ]);
  expect(onPrivateToggle).toHaveBeenCalledOnce();
});

test('typing ends a demonstration at once', async () => {
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  const demonstration = starter.demonstrate('a long prompt');
  field().value = 'mine';
  field().dispatchEvent(new InputEvent('input', { bubbles: true }));
  expect(await demonstration).toBe(false);
  expect(field().value).toBe('mine');
});
