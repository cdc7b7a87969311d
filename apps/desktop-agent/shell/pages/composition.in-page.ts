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

export interface ComposedLetters {
  /** Whether the engine makes a letter of this key and others, which it brings by itself if the key is left to it. */
  takes(event: KeyboardEvent): boolean;
  /** The key is up, and nothing has come of it. */
  released(event: KeyboardEvent): void;
  /** Puts the field back to what it was, before another key acts. */
  settle(): void;
}

/**
 * Takes a composed letter that was meant for another page out of the field again. It comes without a key of its own: as
 * a character where there is no field, else as an insertion or a composition, which can't be refused.
 */
export function keepComposedLetters(
  end: IsolatedEnd,
  isStray: () => boolean,
  tell: (text: string) => void,
): ComposedLetters {
  const composing = /^(Dead|Process)$/;
  const ACCENTS: Record<string, string> = {
    '`': '\u0300',
    '´': '\u0301',
    '^': '\u0302',
    '~': '\u0303',
    '¨': '\u0308',
  };
  let lastKey = '';
  let lastCode = '';
  /** Whether no other key has been pressed since. */
  let isAwaited = false;
  /** What the composition under way has replaced. */
  let replaced: string | undefined;
  let settle = () => {};

  function extendOver(text: string): void {
    for (const _ of new Intl.Segmenter().segment(text))
      getSelection()?.modify('extend', 'backward', 'character');
  }

  function keep(event: Event, text: string): void {
    event.preventDefault();
    event.stopImmediatePropagation();
    isAwaited = false;
    for (const letter of text) tell(letter);
  }

  function takeOut(text: string, meant: string): void {
    settle = () => {};
    extendOver(text);
    // Whoever has ended it by a click elsewhere keeps it where it is.
    if (getSelection()?.toString() !== text) {
      getSelection()?.collapseToEnd();
    } else {
      document.execCommand('delete');
      if (replaced) document.execCommand('insertText', false, replaced);
      extendOver(replaced ?? '');
      for (const letter of meant) tell(letter);
    }
    replaced = undefined;
  }

  end.listen(
    'keypress',
    (event) => {
      if (event.isTrusted && isAwaited && isStray()) keep(event, event.key);
    },
    true,
  );
  end.listen(
    'compositionstart',
    (event) => {
      if (event.isTrusted && isAwaited && isStray()) replaced = event.data;
    },
    true,
  );
  for (const type of ['compositionstart', 'compositionupdate', 'beforeinput', 'input'] as const)
    end.listen(type, (event) => replaced !== undefined && event.stopImmediatePropagation(), true);
  end.listen(
    'beforeinput',
    (event) => {
      const isComposed = event.isTrusted && isAwaited && event.inputType === 'insertText';
      if (isComposed && replaced === undefined && isStray()) keep(event, event.data ?? '');
    },
    true,
  );
  end.listen(
    'compositionend',
    (event) => {
      if (replaced === undefined) return;
      event.stopImmediatePropagation();
      const { data } = event;
      const isLeft = !document.hasFocus();
      // Timers of a page that has gone wait. The letter of an accent that was pressed last here comes to another page.
      if (isLeft) for (const letter of ACCENTS[data] ?? data) tell(letter);
      // The engine has yet to place the caret.
      settle = () => takeOut(data, isLeft ? '' : data);
      setTimeout(() => settle());
    },
    true,
  );

  return {
    takes({ key, code, ctrlKey, altKey, metaKey }) {
      const isLetter = key.length === 1 && !ctrlKey && !altKey && !metaKey;
      const isTaken = composing.test(key) || (lastKey === 'Dead' && isLetter);
      lastKey = key;
      lastCode = code;
      isAwaited = isTaken;
      return isTaken;
    },
    released(event) {
      // Its accent was pressed in a page with a field, and there is none here.
      const isLost = isAwaited && event.code === lastCode && document.activeElement === document.body;
      if (isLost && event.key.length === 1) keep(event, event.key);
    },
    settle() {
      isAwaited = false;
      settle();
    },
  };
}
