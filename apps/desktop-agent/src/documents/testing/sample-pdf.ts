import { sharedBrowser } from '#shell/testing/shared-browser.ts';

/** Lines break where the machine's fonts want it, but not in a `nobr`. */
const FACTS: Readonly<Record<number, string>> = {
  40: 'The emergency valve of the northern boiler opens at a pressure of <nobr>17 bar</nobr>, and must be inspected every second winter by a licensed engineer.',
  150: 'Spare gaskets are stored in the cellar of the gatehouse.',
};

const ROUTINE =
  'The crew walks the hall in the morning and notes what it sees in the log. Doors stay closed while the machines run. ';

/** A handbook as the browser prints it, with embedded fonts and packed streams. Pages 40 and 150 each hold one fact. */
export async function printHandbook(pageCount = 200): Promise<Buffer> {
  const context = await (await sharedBrowser()).newContext();
  try {
    const page = await context.newPage();
    const sheets = Array.from(
      { length: pageCount },
      (_, index) => `<p>${ROUTINE.repeat(12)}${FACTS[index + 1] ?? ''}</p>`,
    );
    await page.setContent(
      `<title>Handbook</title><style>p + p { break-before: page }</style>${sheets.join('')}`,
    );
    return await page.pdf();
  } finally {
    await context.close();
  }
}
