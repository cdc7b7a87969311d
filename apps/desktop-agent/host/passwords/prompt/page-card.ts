// A small page of the host's own that lies over a website's page, beside what it is about.
import type { Bounds, PageView, Views } from '#shell/types/index.ts';
import { TOOL_PAGE, type ToolPage, tellMoved, writeToolPage } from '../../page-tools/contract.ts';

export interface PageCard {
  readonly view: PageView;
  place(bounds: Bounds): Promise<void>;
  /** The keyboard stays where it is until the person turns to the card. */
  show(): Promise<void>;
  /** The keyboard goes back to whoever had it before the card. */
  close(): Promise<void>;
}

/** Around the card, for its shadow. */
const MARGIN = 4;

/** The content of such a page stands in one `<main>`. */
const CARD_STYLE = `
html, body { overflow: hidden; background: none; }
body { padding: ${MARGIN}px; }
main { max-height: calc(100vh - ${2 * MARGIN}px); overflow: auto; border: 1px solid var(--border-strong); border-radius: var(--radius-large);
  background: var(--surface-raised); box-shadow: var(--shadow-raised); }`;

/** Makes the page of a card. It is hidden, and empty until `writePageCard`. */
export async function createPageCard(views: Pick<Views, 'create'>, page: PageView): Promise<PageCard> {
  const card = await views.create({ ...TOOL_PAGE, window: page.window, background: 'transparent' });
  card.answerWindowOpen(() => ({ action: 'deny' }));
  return Object.freeze<PageCard>({
    view: card,
    async place({ x, y, width, height }) {
      await card.setBounds({
        x: x - MARGIN,
        y: y - MARGIN,
        width: width + 2 * MARGIN,
        height: height + 2 * MARGIN,
      });
      if (card.state.visible) tellMoved(card);
    },
    async show() {
      await card.raise();
      await card.setVisible(true);
      tellMoved(card);
    },
    async close() {
      await card.close().catch(() => {});
    },
  });
}

export function writePageCard<Data>({ view }: PageCard, page: ToolPage<Data>): Promise<void> {
  return writeToolPage(view, { ...page, comesUnasked: true, style: `${CARD_STYLE}${page.style}` });
}
