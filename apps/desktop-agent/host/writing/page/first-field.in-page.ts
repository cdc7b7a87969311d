import type { PageConnection } from '#shell/types/index.ts';

/** What the program of a page is called with. `isOpening`: the keys that open AI Write were just pressed there. */
export type PageProgram = (host: PageConnection, isOpening: boolean) => void;

/**
 * Waits until somebody writes in this frame, and only then asks the host for the program that does the work. All that
 * most pages ever run of the writing assistant is this.
 *
 * Runs in websites as source text, unseen by them.
 */
export function awaitFirstField(host: PageConnection, request: string, entry: string): void {
  /**
   * The events at which the host is asked for the program. It refuses a page that it doesn't know yet, as
   * after a restart. Then the next of them asks again.
   */
  const OCCASIONS = ['focusin', 'keydown'];
  // Editors write into blank frames, which are of their page's origin.
  if (!/^https?:/.test(origin) || !isOwnPage()) return;
  (globalThis as unknown as Record<string, unknown>)[entry] = (program: PageProgram) => {
    for (const type of OCCASIONS) document.removeEventListener(type, look, true);
    rewriting.disconnect();
    program(host, isOpening);
  };
  let isAsked = false;
  let isOpening = false;
  const listen = () => {
    for (const type of OCCASIONS) document.addEventListener(type, look, true);
  };
  listen();
  // Filling a frame with `document.open()` drops all listeners.
  const rewriting = new MutationObserver(listen);
  rewriting.observe(document, { childList: true });

  function look(event: Event): void {
    const { isTrusted, altKey, shiftKey, code } = event as KeyboardEvent;
    isOpening = isTrusted && altKey && shiftKey && code === 'KeyA';
    const target = event.composedPath()[0];
    const isField =
      target instanceof HTMLTextAreaElement ||
      target instanceof HTMLInputElement ||
      (target instanceof HTMLElement && target.isContentEditable);
    if (!isField || isAsked) return;
    isAsked = true;
    host
      .request(request)
      .catch(() => {})
      .finally(() => (isAsked = false));
  }

  /** Whether a frame is served: only where it and everything around it are of one origin. */
  function isOwnPage(): boolean {
    try {
      for (let frame: Window = window; frame !== frame.top; frame = frame.parent)
        if (frame.parent.origin !== origin) return false;
      return true;
    } catch {
      return false;
    }
  }
}
