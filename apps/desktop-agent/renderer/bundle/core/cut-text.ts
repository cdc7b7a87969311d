/** Fields that take a limited text cut what is pasted, and take no more keys, without a word. */
export function tellOfCutText(page: Document, tell: (message: string) => void): () => void {
  const listening = new AbortController();
  function look({ target, data }: InputEvent): void {
    const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
    if (!isField || !data || target.maxLength < 0) return;
    const { value, selectionStart, selectionEnd, maxLength } = target;
    const kept = value.length - ((selectionEnd ?? 0) - (selectionStart ?? 0));
    if (kept + data.length > maxLength)
      tell(`This field takes ${maxLength.toLocaleString()} characters at most. The rest was left out.`);
  }
  page.addEventListener('beforeinput', look, { capture: true, signal: listening.signal });
  return () => listening.abort();
}
