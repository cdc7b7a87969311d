/*
 * Raises one number on begin and invalidate alike, so a number kept from earlier is current only
 * until the next call of either, and none is while hidden.
 */
import type { BrowserPresentation } from '../../contracts/tabs/pages/surface.ts';

/** Counts the presentations of the content area. */
export class BrowserPresentationController implements BrowserPresentation {
  #epoch = 0;
  #visible = false;

  begin() {
    this.#visible = true;
    return ++this.#epoch;
  }

  invalidate() {
    this.#visible = false;
    return ++this.#epoch;
  }

  current() {
    return this.#visible ? this.#epoch : null;
  }

  isCurrent(epoch: number | null | undefined) {
    return this.#visible && epoch === this.#epoch;
  }
}
