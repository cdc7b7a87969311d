import { expect, test, vi } from 'vitest';
import { pageLifetime } from '../../bundle/core/page-lifetime.ts';
import { focusOnceUsable } from './focus-once-usable.ts';

test('a form that waits after a restart is gone on with behind what was typed', () => {
  document.body.innerHTML = `<main><div class="task-input-card"><input value="tea.example"></div>
    <textarea id="command" hidden></textarea></main>`;
  const isShown = vi.fn(function (this: HTMLElement) {
    return !this.hidden;
  });
  Object.assign(HTMLElement.prototype, { checkVisibility: isShown });

  focusOnceUsable(document.querySelector('main'), pageLifetime.create(window));

  const { value, selectionStart } = document.activeElement as HTMLInputElement;
  expect([value, selectionStart]).toEqual(['tea.example', 11]);
});
