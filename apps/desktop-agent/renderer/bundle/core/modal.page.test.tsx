import { render } from 'preact';
import { useRef } from 'preact/hooks';
import { expect, test, vi } from 'vitest';
import { useModal } from './modal.ts';

test('Escape reaches the dialog when nothing has the focus, and nobody else then', () => {
  const [close, other] = [vi.fn(), vi.fn()];
  function Dialog() {
    const own = useRef<HTMLDivElement>(null);
    useModal(own);
    const closeOnEscape = (event: KeyboardEvent) => {
      event.preventDefault();
      event.stopPropagation();
      close(event.key);
    };
    return <div ref={own} role="dialog" tabIndex={-1} onKeyDown={closeOnEscape} />;
  }
  const press = (key: string) =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));

  const root = document.body.appendChild(document.createElement('div'));
  render(<Dialog />, root);
  document.addEventListener('keydown', other);
  press('a');
  press('Escape');
  expect(close.mock.calls).toEqual([['Escape']]);
  expect(other).toHaveBeenCalledOnce();

  render(null, root);
  press('Escape');
  expect(close).toHaveBeenCalledOnce();
  document.removeEventListener('keydown', other);
});
