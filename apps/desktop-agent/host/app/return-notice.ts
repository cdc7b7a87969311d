import { BRAND_NAME } from '#shared/brand-config.ts';

const PART_IS_BACK = `Part of ${BRAND_NAME} stopped working and was started again. Your tabs and what you hadn’t sent are still here.`;
const PAGE_IS_BACK = `Part of ${BRAND_NAME} stopped working and was started again. Your tabs are still here. Check what you were writing: the last words may be missing.`;
const BROWSER_IS_BACK =
  'The browser had to restart. Your tabs are back, except for private ones. Check what you were writing in them: some of it may be missing.';

/** Tells the person why a window was gone for a moment, once it can. `show` answers false while none can. */
export function createReturnNotice(show: (notice: string) => boolean) {
  let untold = '';
  /**
   * Whether all windows have gone and are yet to come back. The windows come back one by one, and one that
   * follows may cover the notice.
   */
  let areWindowsGone = false;

  function tell(): void {
    if (!areWindowsGone && untold && show(untold)) untold = '';
  }

  return Object.freeze({
    tell,
    partEnded(): void {
      untold ||= PART_IS_BACK;
    },
    /**
     * Notes that a window's page has ended. Until a window's page is back, keys pressed there reach nobody.
     */
    pageEnded(): void {
      if (untold !== BROWSER_IS_BACK) untold = PAGE_IS_BACK;
    },
    /** Notes that the browser has ended, which takes everything with it. */
    browserEnded(): void {
      untold = BROWSER_IS_BACK;
      areWindowsGone = true;
    },
    windowsAreBack(): void {
      areWindowsGone = false;
      tell();
    },
  });
}
