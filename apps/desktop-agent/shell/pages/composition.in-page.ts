import type { IsolatedEnd } from './isolated-end.in-page.ts';

/**
 * Letters that are composed of several keys, as with an accent or an input method, are brought by the engine to the page
 * that was the last to tell of a change in its field. Whoever comes back to a field has changed nothing yet, and would
 * lose the first of them. So the field asks for another kind of keyboard while two frames are drawn.
 */
export function claimComposedLetters(end: IsolatedEnd): void {
  const ATTRIBUTE = 'inputmode';
  const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
  let isClaiming = false;

  function focused(): Element | null {
    let { activeElement } = document;
    while (activeElement?.shadowRoot?.activeElement) ({ activeElement } = activeElement.shadowRoot);
    return activeElement;
  }

  async function claim({ isTrusted, target }: FocusEvent): Promise<void> {
    const field = isTrusted && target === window && !isClaiming ? focused() : null;
    if (!field?.matches(':read-write')) return;
    isClaiming = true;
    const mode = field.getAttribute(ATTRIBUTE);
    field.setAttribute(ATTRIBUTE, mode === 'text' ? 'search' : 'text');
    await nextFrame();
    await nextFrame();
    if (mode === null) field.removeAttribute(ATTRIBUTE);
    else field.setAttribute(ATTRIBUTE, mode);
    isClaiming = false;
  }

  end.listen('focus', claim, true);
}
