import { expect, it, vi } from 'vitest';
import { createBrowserFallback } from './browser-fallback.tsx';

const url = 'https://a.example/';
const problem = { title: 'Slow', detail: 'Still loading', url };

it.each([
  ['a slow page', { ...problem, kind: 'load' }, ['Keep waiting', 'Reload', 'Open in default browser']],
  [
    'one that can only be loaded again',
    { ...problem, kind: 'load', allowKeepWaiting: false, allowExternalBrowser: false },
    ['Reload'],
  ],
  ['a failed page', { ...problem, kind: 'error' }, ['Try again', 'Open in default browser']],
  ['a page of the product', { ...problem, kind: 'error', url: 'orvanta://tasks/a' }, ['Try again']],
  ['how a task stands', { kind: 'status', state: 'interrupted', title: 'Stopped' }, []],
])('%s offers what can be done', (_what, card, buttons) => {
  const root = document.createElement('div');
  const { render, clear, clearTaskStatus } = createBrowserFallback(root);
  const isHidden = () => root.querySelector<HTMLElement>('#browser-fallback')?.hidden;
  expect(isHidden()).toBe(true);
  render(card);
  expect(isHidden()).toBe(false);
  expect([...root.querySelectorAll('button')].map(({ textContent }) => textContent)).toEqual(buttons);
  expect(root.querySelector('.execution-placeholder.is-interrupted') !== null).toBe(card.kind === 'status');
  // The answer of the task beside it says nothing of the page.
  clearTaskStatus();
  expect(isHidden()).toBe(card.kind === 'status');
  clear();
  expect(isHidden()).toBe(true);
});

it('hands a press with its card to its handler and to nobody else', () => {
  const root = document.createElement('div');
  const around = vi.fn();
  root.addEventListener('click', around);
  const retry = vi.fn();
  const { render, configure } = createBrowserFallback(root);
  const card = { ...problem, kind: 'error' };
  render(card);
  configure({ retry });
  root.querySelector<HTMLElement>('[data-retry-in-app-browser]')?.click();
  expect(retry).toHaveBeenCalledWith(card);
  expect(around).not.toHaveBeenCalled();
});
