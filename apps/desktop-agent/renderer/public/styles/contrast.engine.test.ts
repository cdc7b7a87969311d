import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PagesInBrowser, startPagesInBrowser } from '../../testing/pages-in-browser.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

const GROUNDS = ['surface-frame', 'surface', 'surface-raised', 'surface-sunken'];

/** What stands on what, and how far it must stand out: 4.5 to be read, 3 to be made out. */
const PAIRS: readonly (readonly [front: string, ground: string, ratio: number])[] = [
  ...GROUNDS.flatMap((ground) => [
    ['text', ground, 7] as const,
    ['text-muted', ground, 4.5] as const,
    ['accent-text', ground, 4.5] as const,
    ['focus-ring', ground, 3] as const,
    ['danger', ground, 4.5] as const,
    ['warning', ground, 4.5] as const,
    ['success', ground, 4.5] as const,
  ]),
  ['border-control', 'surface', 3],
  ['border-control', 'surface-raised', 3],
  ['text-inverse', 'surface-inverse', 7],
  ['on-accent', 'accent', 4.5],
  ['on-accent', 'accent-hover', 4.5],
  ['accent-text', 'accent-soft', 4.5],
  ['on-danger', 'danger', 4.5],
  ['on-danger', 'danger-hover', 4.5],
  ['danger', 'danger-soft', 4.5],
  ['warning', 'warning-soft', 4.5],
  ['success', 'success-soft', 4.5],
];

test.each(['light', 'dark'] as const)('everything can be read in %s', async (colorScheme) => {
  const page = await pages.open({ colorScheme });
  const tooFaint = await page.evaluate((pairs) => {
    const context = new OffscreenCanvas(1, 1).getContext('2d')!;
    const probe = document.body.appendChild(document.createElement('i'));

    function luminance(token: string): number {
      probe.style.color = `var(--${token})`;
      context.fillStyle = getComputedStyle(probe).color;
      context.fillRect(0, 0, 1, 1);
      const [red = 0, green = 0, blue = 0] = [...context.getImageData(0, 0, 1, 1).data].map((byte) => {
        const part = byte / 255;
        return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
      });
      return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
    }

    return pairs
      .map(([front, ground, wanted]) => {
        const [darker = 0, lighter = 0] = [luminance(front), luminance(ground)].sort((a, b) => a - b);
        return { front, ground, wanted, ratio: (lighter + 0.05) / (darker + 0.05) };
      })
      .filter(({ ratio, wanted }) => !(ratio >= wanted));
  }, PAIRS);
  expect(tooFaint).toEqual([]);
});
