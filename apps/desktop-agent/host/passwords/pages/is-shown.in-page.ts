/** Whether it is somewhere on the page where a person can see it. Runs in websites as source text. */
export function isShown(element: Element): boolean {
  if (!element.checkVisibility({ visibilityProperty: true, opacityProperty: true })) return false;
  const { width, height, right, bottom } = element.getBoundingClientRect();
  if (width <= 1 || height <= 1 || right + scrollX <= 0 || bottom + scrollY <= 0) return false;

  // A box without any size may cut off all that is in it, but nothing that is placed by a box further out.
  let position = '';
  let opacity = 1;
  for (let box: Element | null = element; box; box = box.parentElement) {
    const style = getComputedStyle(box);
    opacity *= Number(style.opacity);
    if (opacity < 0.1 || /^inset\((50|100)%\)/.test(style.clipPath)) return false;
    const placesAll = style.transform !== 'none' || style.filter !== 'none' || style.contain !== 'none';
    const isPassedBy = position === 'fixed' || (position === 'absolute' && style.position === 'static');
    if (isPassedBy && !placesAll) continue;
    position = style.position;
    const { offsetWidth, offsetHeight } = box as HTMLElement;
    const isCutX = style.overflowX !== 'visible' && offsetWidth <= 1;
    const isCutY = style.overflowY !== 'visible' && offsetHeight <= 1;
    if ((isCutX || isCutY) && !['inline', 'contents'].includes(style.display)) return false;
  }
  return true;
}
