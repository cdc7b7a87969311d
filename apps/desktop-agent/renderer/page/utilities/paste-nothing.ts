/**
 * Keeps a press of the middle button from pasting: once it is released, Linux puts what is selected anywhere into the
 * field that has the keyboard, wherever the pointer is.
 */
export function pasteNothing(): void {
  function stop(event: Event): void {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  function released(): void {
    window.addEventListener('paste', stop, true);
    setTimeout(() => window.removeEventListener('paste', stop, true));
  }
  window.addEventListener('mouseup', released, { capture: true, once: true });
}
