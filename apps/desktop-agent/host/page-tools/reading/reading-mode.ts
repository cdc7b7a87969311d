// Reading mode: a page's article in a calm window of its own, which can also read it aloud.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { textOf } from '#shared/checks.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { PageView, Shell } from '#shell/types/index.ts';
import { showNativeNotification } from '../../app/native-notifications.ts';
import type { UiPreferences } from '../../app/preferences/ui-preferences.ts';
import { selectMarkup } from '../../app/select-controls.ts';
import type { Bridge } from '../../bridge/bridge.ts';
import { createSurfaceIpc } from '../../bridge/surface-ipc.ts';
import type { Tab } from '../../tabs/contract.ts';
import { TOOL_PAGE, writeToolPage } from '../tool-pages.ts';
import { extractArticle } from './extract-article.in-page.ts';
import { runReader } from './reader.in-page.ts';

const PREFERENCE = 'readingModePreferences';
const LONGEST_PREFERENCES = 120;
const NOT_READABLE = 'Reading Mode is not available for this page. Try an article with more text.';

const STYLE = `
:root { color-scheme: light; --paper: #f8f8f6; --ink: #18233b; --face: Georgia, Cambria, "Times New Roman", serif; }
:root[data-theme="sepia"] { --paper: #f8f1e4; --ink: #37291f; }
:root[data-theme="dark"] { color-scheme: dark; --paper: #17151f; --ink: #f4f1ff; }
:root[data-font="sans"] { --face: var(--font); }
:root[data-font="mono"] { --face: ui-monospace, Consolas, monospace; }
body { background: var(--paper); color: var(--ink); }
#progress { position: fixed; top: 0; left: 0; z-index: 2; height: 3px; background: var(--accent); transition: width 100ms; }
nav { position: sticky; top: 0; z-index: 1; display: flex; align-items: center; gap: var(--space-3);
  padding: var(--space-2) var(--space-4); border-bottom: 1px solid var(--border); background: var(--paper); }
#notice { flex: 1; color: var(--text-muted); text-align: end; }
#aloud, #panel div { display: flex; gap: var(--space-1); }
#panel { inset: 53px auto auto var(--space-4); width: 312px; margin: 0; padding: var(--space-4); color: var(--text); }
#panel:popover-open { display: grid; grid-template-columns: auto 1fr; align-items: center; gap: var(--space-2) var(--space-3); }
#panel h2 { grid-column: 1 / -1; margin: 0; font-size: var(--text-body); }
#panel div > *, #panel select { flex: 1; width: 100%; }
#links[aria-pressed="true"] { background: var(--accent-soft); color: var(--accent-text); }
header, main { max-width: 760px; margin: 0 auto; padding: 0 var(--space-5); box-sizing: content-box; overflow-wrap: break-word; }
header { padding-block: var(--space-7) var(--space-4); }
header p { margin: 0; color: var(--text-muted); }
h1 { margin: var(--space-3) 0; font-size: 2.25rem; line-height: var(--leading-tight); }
main { padding-bottom: var(--space-8); font: 20px / 1.72 var(--face); }
[data-spacing="compact"] main { line-height: 1.5; letter-spacing: -0.01em; }
[data-spacing="relaxed"] main { line-height: 1.95; letter-spacing: 0.015em; }
main :is(h1, h2, h3, h4, h5, h6) { font-family: var(--font); line-height: var(--leading-tight); }
main a[href] { color: var(--accent-text); }
main.hides-links a { color: inherit; text-decoration: none; pointer-events: none; }
blockquote { margin-inline: 0; padding-inline-start: var(--space-4); border-inline-start: 3px solid var(--border-strong); }
pre { overflow-x: auto; font-size: 0.8em; }
.is-spoken { border-radius: var(--radius-small); background: var(--accent-soft); box-shadow: 0 0 0 var(--space-2) var(--accent-soft); }
@media (width <= 760px) { main { font-size: 18px; } }`;

const button = (id: string, text: string, label = '') =>
  `<button id="${id}" class="ui-button ui-button--secondary"${label && ` aria-label="${label}" title="${label}"`}>${text}</button>`;

function select(id: string, label: string, options: Readonly<Record<string, string>>): string {
  const list = Object.entries(options).map(([value, text]) => `<option value="${value}">${text}</option>`);
  return selectMarkup(`<select id="${id}" aria-label="${label}">${list.join('')}</select>`);
}

const BODY = `<div id="progress" role="progressbar" aria-label="Reading progress"></div>
<nav aria-label="Reading controls">
<button class="ui-button ui-button--secondary" popovertarget="panel"><span aria-hidden="true">⚙</span>Appearance</button>
<div id="panel" class="ui-popover" popover><h2>Appearance</h2>
<span>Text size</span><div>${button('smaller', 'A-', 'Decrease text size')}${button('reset', 'A', 'Reset text size')}
${button('larger', 'A+', 'Increase text size')}</div>
<span>Theme</span>${select('theme', 'Reading theme', { light: 'Light theme', sepia: 'Sepia theme', dark: 'Dark theme' })}
<span>Font</span>${select('font', 'Reading font', { serif: 'Serif', sans: 'Sans serif', mono: 'Monospace' })}
<span>Spacing</span>${select('spacing', 'Line and letter spacing', {
  comfortable: 'Comfortable spacing',
  compact: 'Compact spacing',
  relaxed: 'Relaxed spacing',
})}
<span>Links</span>${button('links', 'Links')}</div>
<span id="notice" role="status"></span>
<div id="aloud" role="group" aria-label="Read aloud">
<button id="play" class="ui-button ui-button--primary" aria-pressed="false">Read aloud</button>
${button('previous', '‹', 'Previous sentence')}${button('next', '›', 'Next sentence')}</div></nav>
<header><p>${BRAND_NAME} · Reading mode</p><h1 id="title"></h1><p id="source"></p></header><main id="text"></main>`;

/** Answers the reading windows' pages, and gives the function that opens one for a tab. */
export function connectReadingMode({
  shell,
  bridge,
  preferences,
  watchKeys,
}: {
  readonly shell: Pick<Shell, 'windows' | 'notifications'>;
  readonly bridge: Pick<Bridge, 'authorizedIpc' | 'events'>;
  readonly preferences: Pick<UiPreferences, 'getUiPreference' | 'writeUiPreference'>;
  readonly watchKeys: (view: PageView) => void;
}): (tab: Tab) => Promise<void> {
  const readers = new WeakSet<PageView>();

  createSurfaceIpc(bridge.authorizedIpc, ({ view }) => readers.has(view)).on(
    'orvan-browser:reading-mode-preferences:set',
    (_, value) => preferences.writeUiPreference(PREFERENCE, textOf(value).slice(0, LONGEST_PREFERENCES)),
  );

  return async function showBrowserReadingMode({ view, currentUrl }) {
    const url = parseWebUrl(currentUrl);
    if (!url) return;
    const article = await view.call(extractArticle, []);
    if (!article) {
      const notice = { title: `${BRAND_NAME} Reading Mode`, body: NOT_READABLE };
      if (!(await showNativeNotification(notice, shell.notifications)))
        bridge.events.pushToWindow(view.window, 'orvan-window:notice', NOT_READABLE);
      return;
    }
    const window = await shell.windows.open({
      title: `Reading Mode · ${BRAND_NAME}`,
      parent: view.window,
      bounds: { width: 960, height: 780 },
      minSize: { width: 620, height: 540 },
      page: TOOL_PAGE,
    });
    readers.add(window.page);
    watchKeys(window.page);
    const title = article.title || 'Reading mode';
    const data = {
      ...article,
      title,
      baseUrl: (parseWebUrl(article.baseUrl) ?? url).href,
      sourceHost: url.hostname,
      preferences: preferences.getUiPreference(PREFERENCE),
    };
    const page = { title: `${title} · ${BRAND_NAME}`, style: STYLE, body: BODY, script: runReader, data };
    await writeToolPage(window.page, page);
    await window.show({ focus: true });
  };
}
