import type { BrowserMoreMenuFeature } from '../tabs/chrome/toolbar.ts';

/** Casting a tab, a window or the screen to a television. */
export interface CastingContract {
  features: {
    browserCast: CastFeature;
  };
}

/** The toolbar's button, there while a cast runs, with the panel that starts and stops one. */
export interface CastFeature {
  /** Lets the menu of more actions open the panel too, and gives the function that ends everything. */
  bind(menu: Pick<BrowserMoreMenuFeature, 'setCastPresentation' | 'setCastHandler'>): () => void;
}
