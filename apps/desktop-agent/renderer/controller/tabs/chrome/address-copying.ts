import { writtenAddress } from '#shared/web/readable-addresses.ts';
import { directBrowserUrl } from '../../../page/utilities/url-utils.ts';
import type { PageParts } from '../../page-parts.ts';

interface AddressPlace {
  /** The address of the tab that the box stands for. */
  shownUrl(): string;
  open(url: string): void;
}

/** Copies, pastes and drops in the address box, where an address is more than its letters. */
export function wireAddressCopying(
  page: PageParts,
  box: HTMLInputElement,
  { shownUrl, open }: AddressPlace,
): void {
  /**
   * Whether what is pasted replaces the address, as after a press of the middle button on one that nobody is
   * writing.
   */
  let isPastedOver = false;

  /**
   * Copies the address as a link. Elsewhere one may end before a letter that only the box shows as it is
   * written.
   */
  function copyAddress(event: ClipboardEvent): void {
    const url = shownUrl();
    const isWhole = box.selectionStart === 0 && box.selectionEnd === box.value.length;
    if (!isWhole || box.value !== writtenAddress(url)) return;
    event.preventDefault();
    event.clipboardData?.setData('text/plain', url);
  }

  /**
   * Pastes an address in one line. The line breaks of one that was too long for its line are none of its
   * blanks. What stands below a whole one is no part of it.
   */
  function pasteAddress(event: ClipboardEvent): void {
    const text = event.clipboardData?.getData('text/plain').trim() ?? '';
    const [first = '', ...others] = text.split(/\s*[\r\n]\s*/);
    // The engine would empty the box.
    if (!first) event.preventDefault();
    const isAddress = others.length > 0 && directBrowserUrl(first) !== '';
    if (!first || !(isAddress || isPastedOver)) return;
    const isWrapped = /[/?#]/.test(first) && !others.some((line) => /\s|:\/\//.test(line));
    const address = isWrapped ? first + others.join('') : first;
    event.preventDefault();
    if (isPastedOver) box.select();
    isPastedOver = false;
    document.execCommand('insertText', false, isAddress ? address : [first, ...others].join(' '));
  }

  /**
   * Opens a link that is dropped on the address box, and begins a search with other text. The engine would put both into
   * the middle of the address there, which is right only for somebody who is writing it.
   */
  function takeDropped(event: DragEvent): void {
    const url = directBrowserUrl(event.dataTransfer?.getData('URL'));
    const text = event.dataTransfer?.getData('text/plain').trim();
    if (!url && (!text || box.matches(':focus'))) return;
    event.preventDefault();
    if (url) {
      open(url);
      return;
    }
    void page.keyboard.toThisPage();
    box.focus();
    box.select();
    document.execCommand('insertText', false, text);
  }

  /** Selects the whole address with the first press, for whoever copies or replaces it. */
  function selectAll(event: MouseEvent): void {
    isPastedOver = event.button === 1 && !box.matches(':focus');
    // The right button, too: its menu is to copy the address.
    if (event.button === 1 || box.matches(':focus')) return;
    event.preventDefault();
    // Else the engine puts the caret where an earlier press left it, and what is typed is appended.
    window.addEventListener('mouseup', (release) => release.preventDefault(), { once: true });
    box.focus();
    box.select();
  }

  const { listen } = page.lifetime;
  listen(box, 'copy', copyAddress);
  listen(box, 'paste', pasteAddress);
  listen(box, 'drop', takeDropped);
  listen(box, 'mousedown', selectAll);
  listen(box, 'keydown', () => (isPastedOver = false), { capture: true });
}
