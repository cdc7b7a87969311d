import { expect, it, vi } from 'vitest';
import { besideTrigger, withinPage } from './menu-position.ts';
import { createTaskOptionsMenu } from './task-options-menu.tsx';

const labels = () => [...document.querySelectorAll('[role=menuitem]')].map(({ textContent }) => textContent);

it('opens for the task on screen and for listed tasks, and gives the focus back', () => {
  document.body.innerHTML = '<button id="options"></button><button data-task-history-id="a"></button><p></p>';
  const [trigger, listed] = document.querySelectorAll('button');
  const handlers = { onOpenNewTab: vi.fn(), onFeedback: vi.fn(), onCurrentMenuChange: vi.fn() };
  const menu = createTaskOptionsMenu(document);
  menu.configure(handlers);
  const press = (key: string) =>
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  const rightClick = (element: Element | null | undefined) =>
    element?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));

  menu.open({ id: 'current', trigger: trigger ?? null });
  expect(labels()).toEqual(['Give task feedback']);
  expect(handlers.onCurrentMenuChange).toHaveBeenLastCalledWith(true);
  press('Escape');
  expect([menu.isOpen(), document.activeElement]).toEqual([false, trigger]);

  expect(rightClick(listed)).toBe(false);
  expect(labels()).toEqual(['Open in new tab', 'Give task feedback']);
  press('ArrowUp');
  expect(document.activeElement?.textContent).toBe('Give task feedback');
  press('ArrowDown');
  (document.activeElement as HTMLElement).click();
  expect(handlers.onOpenNewTab).toHaveBeenCalledWith('a');

  rightClick(listed);
  expect(rightClick(document.querySelector('p'))).toBe(true);
  expect(menu.isOpen()).toBe(false);

  // Another task has taken the place of the one that the menu was opened for.
  rightClick(listed);
  listed?.setAttribute('data-task-history-id', 'b');
  document.getElementById('task-history-open-new-tab')?.click();
  expect(handlers.onOpenNewTab).toHaveBeenCalledOnce();
  menu.dispose();
  expect(labels()).toEqual([]);
});

it('stands under its button, above it at the end of the window, and never outside', () => {
  const menu = { width: 200, height: 100 };
  const page = { width: 800, height: 600 };
  expect(besideTrigger({ top: 10, bottom: 40, right: 500 }, menu, page)).toEqual({ left: 300, top: 46 });
  expect(besideTrigger({ top: 510, bottom: 540, right: 500 }, menu, page)).toEqual({ left: 300, top: 404 });
  expect(withinPage({ left: 790, top: -5 }, menu, page)).toEqual({ left: 592, top: 8 });
});
