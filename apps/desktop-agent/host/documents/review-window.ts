// The window in which the person sees a saved document before a website gets it.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { Bounds, Shell, ShellWindow } from '#shell/types/index.ts';
import { selectPresentationStyles } from '../app/select-controls.ts';
import type { Theme } from '../app/theme.ts';
import { TOOL_PAGE } from '../page-tools/contract.ts';
import { workAreaMatching } from '../windows/contract.ts';
import { type ReviewOperation, type ReviewState, runReviewPage } from './review-page.in-page.ts';

export interface Review {
  render(state: ReviewState): void;
  close(): void;
}

export interface ReviewOptions {
  readonly host: ShellWindow;
  readonly state: ReviewState;
  onChoose(id: unknown): Promise<void>;
  onApprove(): Promise<void>;
  onCancel(): void;
  onFallback(): void;
}

export type CreateReview = (options: ReviewOptions) => Review;

const TITLE = 'Review file upload';
const MARGIN = 16;

/** Where the review stands: centred near the top of its parent, and whole on its display. */
export function reviewWindowBounds(parent: Bounds, workArea: Bounds): Bounds {
  const within = (value: number, least: number, most: number) =>
    Math.round(Math.max(least, Math.min(most, value)));
  const width = Math.min(660, workArea.width - 2 * MARGIN);
  const height = Math.min(430, workArea.height - 2 * MARGIN);
  const left = parent.x + (parent.width - width) / 2;
  const top = parent.y + within(parent.height * 0.14, 24, 112);
  return {
    x: within(left, workArea.x + MARGIN, workArea.x + workArea.width - width - MARGIN),
    y: within(top, workArea.y + MARGIN, workArea.y + workArea.height - height - MARGIN),
    width,
    height,
  };
}

export function createDocumentUploadReviewFactory(
  shell: Pick<Shell, 'windows' | 'messages' | 'screens'>,
  theme: Theme,
): CreateReview {
  let count = 0;

  return ({ host, state: first, onChoose, onApprove, onCancel, onFallback }) => {
    const channel = `upload-review-${++count}`;
    let state = first;
    let window: ShellWindow | undefined;
    let isClosed = false;

    const stopAnswering = shell.messages.handle(channel, ({ frame }, asked, id) => {
      if (frame !== window?.page.mainFrame) return undefined;
      const operation = asked as ReviewOperation;
      if (operation === 'state') return state;
      if (operation === 'choose') return onChoose(id);
      if (operation === 'approve') return onApprove();
      if (operation === 'cancel') return onCancel();
      return operation === 'fallback' ? onFallback() : undefined;
    });

    async function open(): Promise<void> {
      const markup = reviewMarkup(await selectPresentationStyles(), theme.currentTheme().resolved);
      const source = `(host) => (${runReviewPage})(host, '${channel}')`;
      window = await shell.windows.open({
        title: TITLE,
        parent: host,
        bounds: reviewWindowBounds(host.state.bounds, workAreaMatching(shell.screens, host.state.bounds)),
        minSize: { width: 440, height: 400 },
        resizable: false,
        background: theme.appWindowBackground(),
        page: {
          // Out of the agent's reach.
          partition: TOOL_PAGE.partition,
          scripts: [{ world: 'isolated', frames: 'main', source }],
        },
      });
      if (isClosed) return window.destroy();
      window.on('closed', onCancel);
      window.page.answerWindowOpen(() => ({ action: 'deny' }));
      const loaded = await window.page.load(`data:text/html;charset=utf-8,${encodeURIComponent(markup)}`);
      if (!loaded.ok) throw new Error('The review page did not load.');
      window.page.guardNavigation(() => 'block');
      await window.show({ focus: true });
    }
    // Without a review there is still the website's own picker.
    open().catch(onFallback);

    return {
      render(next) {
        state = next;
        if (!isClosed) window?.page.send(`${channel}:state`, state);
      },
      close() {
        isClosed = true;
        stopAnswering();
        window?.destroy().catch(() => {});
      },
    };
  };
}

const POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; img-src data:; base-uri 'none'; form-action 'none'";

const STYLES = `
* { box-sizing: border-box; margin: 0 }
body { display: flex; flex-direction: column; gap: var(--space-3); block-size: 100vh; padding: var(--space-4);
  background: var(--surface); color: var(--text); font: var(--text-body) / var(--leading) var(--font) }
h1 { font-size: var(--text-title); font-weight: var(--weight-strong) }
h2, small, #field, #preview p { color: var(--text-muted); font-size: var(--text-small) }
h2, strong { font-weight: var(--weight-medium) }
header p, strong { overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
main { display: grid; flex: 1; grid-template-columns: minmax(0, 2fr) minmax(0, 3fr); gap: var(--space-4); min-block-size: 0 }
section { display: flex; flex-direction: column; gap: var(--space-1); min-block-size: 0 }
main :is(strong, small) { display: block }
#documents, #preview { flex: 1; overflow: auto }
#documents button { display: block; inline-size: 100%; margin-block-end: var(--space-1); padding: var(--space-2) var(--space-3);
  border: 1px solid var(--border); border-radius: var(--radius); background: none; color: inherit; font: inherit;
  text-align: start; outline-offset: -2px }
#documents button:hover { background: var(--surface-hover) }
#documents button[aria-pressed='true'] { border-color: var(--accent); background: var(--accent-soft) }
#preview { padding: var(--space-3); border-radius: var(--radius); background: var(--surface-sunken) }
#preview :is(img, pre) { max-inline-size: 100%; margin-block-start: var(--space-2) }
#preview pre { font: inherit; font-size: var(--text-small); white-space: pre-wrap; overflow-wrap: anywhere }
#error { color: var(--danger); font-size: var(--text-small) }
#error:empty { position: absolute }
footer { display: flex; gap: var(--space-2) }
footer button { font-family: inherit }
#fallback { margin-inline-end: auto }`;

/** The window's page, still empty. What comes from the website or the library is filled in as text. */
function reviewMarkup(sharedStyles: string, scheme: string): string {
  return `<!doctype html><html lang="en" data-theme="${scheme}" style="color-scheme: ${scheme}">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<title>${TITLE}</title><style>${sharedStyles}${STYLES}</style>
<header>
  <small>${BRAND_NAME.toUpperCase()} DOCUMENTS</small><h1>Attach a document</h1>
  <p>Attach to <strong id="origin"></strong></p><p id="field"></p>
</header>
<main>
  <section><h2>Saved in ${BRAND_NAME}</h2><div id="documents"></div></section>
  <section><h2>Preview</h2><div id="preview" tabindex="0"><p>Select a document to preview</p></div></section>
</main>
<p id="error" role="alert"></p>
<footer>
  <button id="fallback" class="ui-button ui-button--quiet">Choose from computer…</button>
  <button id="cancel" class="ui-button ui-button--secondary">Cancel</button>
  <button id="approve" class="ui-button ui-button--primary" disabled>Attach document</button>
</footer></html>`;
}
