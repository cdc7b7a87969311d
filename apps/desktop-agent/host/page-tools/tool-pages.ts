// The small pages that the host writes itself: find bar, page composer, QR code and reading mode.
import { readFile } from 'node:fs/promises';

import { ignoreEarlyPresses } from '#shared/questions/early-presses.in-page.ts';
import type { PageConnection, PageView, ViewOptions } from '#shell/types/index.ts';
import { selectPresentationStyles } from '../app/select-controls.ts';
import { TYPEFACE_FILE } from '../app/typeface.ts';
import { writeDocument } from '../tabs/contract.ts';

const CONNECTION = 'globalThis.toolPageConnection';
const POLICY = "default-src 'none'; img-src data:; font-src data:; style-src 'unsafe-inline'";

const BASE_STYLE = `
* { box-sizing: border-box; }
[hidden] { display: none !important; }
body { margin: 0; color: var(--text); font: var(--text-body) / var(--leading) var(--font); }
button, input, select, textarea { color: inherit; font: inherit; }
:focus-visible { outline: 2px solid var(--focus-ring); outline-offset: 1px; }`;

let typeface: Promise<string> | undefined;

/** The UI's typeface as a style. Where the pages were never built, the system's own has to do. */
function typefaceStyle(): Promise<string> {
  typeface ??= readFile(TYPEFACE_FILE, 'base64').then(
    (font) =>
      `@font-face { font-family: "Inter"; font-weight: 100 900; src: url("data:font/woff2;base64,${font}"); }`,
    () => '',
  );
  return typeface;
}

/** Options for the view of a tool's page. It shares storage with neither the UI nor websites. */
export const TOOL_PAGE = Object.freeze({
  partition: 'page-tools',
  developerTools: false,
  scripts: [{ world: 'isolated', frames: 'main', source: `(connection) => { ${CONNECTION} = connection; }` }],
} satisfies Omit<ViewOptions, 'window'>);

export interface ToolPage<Data> {
  readonly title: string;
  /** On top of the UI's tokens and controls. */
  readonly style: string;
  /** Markup of our own. Whatever comes from outside travels in `data`, and the script puts it in as text. */
  readonly body: string;
  /** Self-contained; it runs unseen by the document, which may run no script at all. */
  readonly script: (host: PageConnection, data: Data) => unknown;
  readonly data: Data;
  /** It appears over a page unasked, and its `<main>` or dialog takes no press that was meant for that page. */
  readonly comesUnasked?: boolean;
}

/** Fills a new view that was made with `TOOL_PAGE`. It goes nowhere else afterwards. */
export async function writeToolPage<Data>(view: PageView, page: ToolPage<Data>): Promise<void> {
  const [shared, typeface] = await Promise.all([
    selectPresentationStyles(),
    typefaceStyle(),
    view.load('about:blank'),
  ]);
  view.guardNavigation(() => 'block');
  await view.call(writeDocument, [
    `<!doctype html><html lang="en"><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${POLICY}">
<style>${typeface}${shared}${BASE_STYLE}${page.style}</style><body>${page.body}</body></html>`,
  ]);
  await view.evaluate(
    `document.title = ${JSON.stringify(page.title)}; (${page.script})(${CONNECTION}, ${JSON.stringify(page.data)})`,
  );
  if (page.comesUnasked)
    await view.evaluate(`void (${ignoreEarlyPresses})(document.querySelector('main, [role=dialog]'))`);
}

/** Tells a page that it lies somewhere else now or has just been shown, because it comes unasked. */
export function tellMoved(view: PageView): void {
  view.evaluate(`dispatchEvent(new Event('moved'))`).catch(() => {});
}

const ICONS = {
  up: 'm18 15-6-6-6 6',
  down: 'm6 9 6 6 6-6',
  close: 'M18 6 6 18M6 6l12 12',
  minus: 'M5 12h14',
  grip: 'M9 6v.1M9 12v.1M9 18v.1M15 6v.1M15 12v.1M15 18v.1',
  expand: 'M15 3h6v6M9 21H3v-6M21 3l-7 7M3 21l7-7',
  microphone: 'M12 19v3M19 10v2a7 7 0 0 1-14 0v-2M9 5a3 3 0 0 1 6 0v7a3 3 0 0 1-6 0z',
  voice: 'M4 10v4M8 6v12M12 3v18M16 8v8M20 10v4',
  send: 'm5 12 7-7 7 7M12 19V5',
};

export function iconButton(id: string, icon: keyof typeof ICONS, label: string, tooltip = label): string {
  return `<button type="button" id="${id}" class="ui-icon-button" aria-label="${label}" title="${tooltip}">
<svg width="16" height="16" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2"
stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><path d="${ICONS[icon]}"/></svg></button>`;
}
