import { BRAND_NAME } from '#shared/brand-config.ts';

const BACK = `Part of ${BRAND_NAME} stopped working and was started again. Your tabs and what you hadn’t sent are still here.`;

/** Tells the person why the window was gone for a moment, once it can. `show` answers false while none can. */
export function createReturnNotice(show: (notice: string) => boolean) {
  let isUntold = false;
  return Object.freeze({
    broke(): void {
      isUntold = true;
    },
    tell(): void {
      if (isUntold && show(BACK)) isUntold = false;
    },
  });
}
