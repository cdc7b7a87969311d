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

test.each([
  ['nothing', '', 'password'],
  ['the message field, unused', '', 'password'],
  ['the message field, in which somebody writes', 'Hello', 'command'],
])(
  'after a refusal, with the keyboard meanwhile in %s, typing goes on in the right field',
  (place, text, focused) => {
    Element.prototype.checkVisibility ??= () => true;
    document.body.innerHTML =
      '<div class="composer"><textarea name="command">Draft</textarea></div><main></main>';
    const main = document.querySelector('main')!;
    const draw = (isSending: boolean) => flushSync(() => render(<Form isSending={isSending} />, main));
    draw(false);
    const field = document.querySelector<HTMLInputElement>('[name=password]')!;
    field.focus();
    draw(true);
    // As the browser does with a field that is off.
    field.blur();
    const composer = document.querySelector('textarea')!;
    if (place !== 'nothing') composer.focus();
    composer.value += text;
    draw(false);
    expect(document.activeElement?.getAttribute('name')).toBe(focused);
  },
);
