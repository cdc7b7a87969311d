import { render } from 'preact';
import { useRef } from 'preact/hooks';
import { expect, test } from 'vitest';
import { flushSync } from '../core/flush-sync.ts';
import { useReturnToField } from './form-parts.tsx';

function Form({ isSending }: { readonly isSending: boolean }) {
  const form = useRef<HTMLFormElement>(null);
  useReturnToField(form, isSending);
  return (
    <form ref={form}>
      <input name="site" disabled={isSending} />
      <input name="password" disabled={isSending} />
    </form>
  );
}

test('whoever corrects what was refused goes on typing where they were', () => {
  const draw = (isSending: boolean) => flushSync(() => render(<Form isSending={isSending} />, document.body));
  draw(false);
  const field = document.querySelector<HTMLInputElement>('[name=password]')!;
  field.focus();
  draw(true);
  // As the browser does with a field that is off.
  field.blur();
  draw(false);
  expect(document.activeElement).toBe(field);
});
