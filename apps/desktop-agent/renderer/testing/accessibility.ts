import axe from 'axe-core';
import type { Page } from 'playwright-core';

/**
 * What `axe-core` finds wrong with the page, or with the parts that the selectors name, one line for each element:
 *
 *     expect(await accessibilityFindings(page, '#browser-more-menu')).toEqual([]);
 */
export async function accessibilityFindings(page: Page, ...within: readonly string[]): Promise<string[]> {
  await page.evaluate(axe.source);
  return page.evaluate(async (selectors) => {
    // Contrast is measured on what is painted, so nothing may be fading in, or begin to.
    const still = new CSSStyleSheet();
    still.replaceSync('*, ::before, ::after { transition: none !important; }');
    document.adoptedStyleSheets.push(still);
    const ending = document.getAnimations().filter(({ effect }) => effect?.getTiming().iterations === 1);
    await Promise.allSettled(ending.map(({ finished }) => finished));
    const { run } = (window as unknown as { axe: typeof axe }).axe;
    const { violations } = await run(selectors.length > 0 ? { include: [...selectors] } : document);
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((sheet) => sheet !== still);
    return violations.flatMap(({ id, nodes }) =>
      nodes.map(({ target, failureSummary }) => `${id} at ${target.join(' ')}: ${failureSummary}`),
    );
  }, within);
}
