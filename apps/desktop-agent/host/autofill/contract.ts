import type { PageView } from '#shell/types/index.ts';

/** Personal details in websites. */
export interface Autofill {
  /** Closes the choice of details over a page: something more important wants the place. */
  closeChooser(): void;
  /** Whether the person is just choosing a detail in this page. Whoever only has the list open does so for some seconds. */
  isChoosingIn(page: PageView): boolean;
}
