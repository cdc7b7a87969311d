import type { ConsentWorld } from './marks.ts';

export type PromptAction = 'click' | 'hide' | 'exempt';

/**
 * Presses a control, hides a prompt without answering it, or frees one that is no consent prompt, by the id of the
 * latest search. False when it isn't in this document, or no longer what was described.
 */
export function actOnPrompt(action: PromptAction, id: string): boolean {
  const world = globalThis as ConsentWorld;
  const mark = action === 'click' ? 'data-orvanta-consent-control' : 'data-orvanta-consent-prompt';

  function find(root: Document | ShadowRoot): Element | undefined {
    const found = root.querySelector(`[${mark}="${CSS.escape(id)}"]`);
    if (found) return found;
    for (const { shadowRoot } of root.querySelectorAll('*')) {
      const inside = shadowRoot && find(shadowRoot);
      if (inside) return inside;
    }
    return undefined;
  }

  function click(control: Element): boolean {
    if (!world.__orvantaVerifyControl?.(control)) return false;
    if (control instanceof HTMLElement) control.click();
    else control.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, composed: true }));
    return true;
  }

  function hide(prompt: Element): boolean {
    // One that is shown modally leaves the rest of the page dead even when nobody sees it.
    for (const dialog of [prompt.closest('dialog'), prompt, ...prompt.querySelectorAll('dialog')])
      if (dialog instanceof HTMLDialogElement && dialog.matches(':modal')) dialog.close();
    (prompt as HTMLElement).style.setProperty('display', 'none', 'important');
    world.__orvantaQuarantine?.hideScrims();
    world.__orvantaQuarantine?.releaseLocks(prompt);
    return true;
  }

  const element = find(document);
  if (!element) return false;
  if (action === 'click') return click(element);
  if (action === 'hide') return hide(element);
  world.__orvantaQuarantine?.exempt(element);
  return true;
}

/** Frees a frame in which a prompt turned out to be none: its page may hold back the frame itself. */
export function exemptFrame(address: string): void {
  (globalThis as ConsentWorld).__orvantaQuarantine?.exemptFrame(address);
}

/** Shows whatever was held back, except what was hidden as an answer. */
export function releaseQuarantine(): void {
  const world = globalThis as ConsentWorld;
  world.__orvantaQuarantine?.release();
  delete world.__orvantaQuarantine;
}

/** Takes away the marks of the searches. */
export function cleanUp(): void {
  const marks = ['data-orvanta-consent-prompt', 'data-orvanta-consent-control'];
  function clean(root: Document | ShadowRoot): void {
    for (const element of root.querySelectorAll('*')) {
      for (const mark of marks) element.removeAttribute(mark);
      if (element.shadowRoot) clean(element.shadowRoot);
    }
  }
  clean(document);
  delete (globalThis as ConsentWorld).__orvantaVerifyControl;
}
