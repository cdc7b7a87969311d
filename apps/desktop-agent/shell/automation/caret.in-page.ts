interface CaretScope {
  restoreCaret?: () => void;
}

/** What has the focus in this document: one of its own elements, a frame, or nothing. */
export function focusedPart(): 'element' | 'frame' | null {
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  if (!active || (active === document.body && !document.body.isContentEditable)) return null;
  return active.matches('iframe, frame, object, embed') ? 'frame' : 'element';
}

/** False where another document has the caret. */
export function insertText(text: string): boolean {
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  if (!active || active.matches('iframe, frame, object, embed')) return false;
  return document.execCommand('insertText', false, text);
}

/** Notes the focused element, which is about to lose the focus for a moment. The page is not to act on that. */
export function holdCaret(): void {
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  const held = active as HTMLElement | null;
  const signal = AbortSignal.timeout(1000);
  const over = new AbortController();
  const options = { capture: true, signal: AbortSignal.any([signal, over.signal]) };
  for (const type of ['blur', 'focusout', 'focus', 'focusin'])
    addEventListener(type, (event) => event.stopImmediatePropagation(), options);
  (globalThis as CaretScope).restoreCaret = () => {
    held?.focus({ preventScroll: true });
    over.abort();
  };
}

export function restoreCaret(): void {
  (globalThis as CaretScope).restoreCaret?.();
}
