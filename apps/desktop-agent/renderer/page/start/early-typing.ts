/**
 * Keeps what a person types while the application opens and there is no field for it yet. The answer, called when the
 * first screen is there, writes it into Home's composer.
 */
export function keepEarlyTyping({ document }: Window): () => void {
  let text = '';

  function keep({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): void {
    if (ctrlKey || metaKey || altKey) return;
    if (key === 'Backspace') text = text.slice(0, -1);
    else if ([...key].length === 1) text += key;
  }

  document.addEventListener('keydown', keep);
  return () => {
    document.removeEventListener('keydown', keep);
    const composer = document.querySelector<HTMLTextAreaElement>('#start-command');
    if (!text.trim() || !composer?.checkVisibility()) return;
    composer.focus({ preventScroll: true });
    composer.setSelectionRange(composer.value.length, composer.value.length);
    // As if it were typed now: the composer hears of it, and the person can take it back.
    document.execCommand('insertText', false, text);
  };
}
