// A page's address as a QR code, in a small window that keeps its place beside the workspace window.
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { Bounds, PageView, ShellWindow, Windows } from '#shell/types/index.ts';
import type { NativeClipboard } from '../app/native-clipboard.ts';
import type { Theme } from '../app/theme.ts';
import type { AuthorizedIpcRegistrar } from '../bridge/authorized-ipc.ts';
import { createSurfaceIpc } from '../bridge/surface-ipc.ts';
import type { Tab } from '../tabs/contract.ts';
import type { PageSaving } from './page-saving.ts';
import { type QrCodeChannel, runQrCode } from './qr-code.in-page.ts';
import { TOOL_PAGE, writeToolPage } from './tool-pages.ts';

const SIZE = Object.freeze({ width: 348, height: 404 });

const STYLE = `
body { display: grid; grid-template: auto 1fr auto auto / minmax(0, 1fr); gap: var(--space-3); height: 100vh;
  padding: var(--space-4); background: var(--surface-raised); }
h1 { margin: 0; font-size: var(--text-title); font-weight: var(--weight-strong); }
img { place-self: center; box-sizing: content-box; padding: var(--space-2); border: 1px solid var(--border);
  border-radius: var(--radius-large); background: white; }
p { margin: 0; padding: var(--space-2) var(--space-3); overflow: hidden; border-radius: var(--radius);
  background: var(--surface-sunken); font: var(--text-small) var(--font-code); text-overflow: ellipsis; white-space: nowrap; }
footer { display: grid; grid-template-columns: 1fr 1fr; gap: var(--space-2); }`;

/** The window's content. The system draws its close button. */
const BODY = `<h1>Scan QR code</h1>
<img id="code" width="190" height="190"><p id="address"></p>
<footer><button id="copy" class="ui-button ui-button--secondary" aria-live="polite">Copy</button>
<button id="download" class="ui-button ui-button--primary">Download</button></footer>`;

interface Preview {
  readonly parent: ShellWindow;
  readonly url: URL;
  readonly png: Buffer;
}

/** Answers the QR windows' pages, and gives the function that opens one for a tab. */
export function connectQrCodes(parts: {
  readonly ipc: AuthorizedIpcRegistrar;
  readonly windows: Pick<Windows, 'open'>;
  readonly clipboard: Pick<NativeClipboard, 'writeText'>;
  readonly saving: Pick<PageSaving, 'savePicture'>;
  readonly theme: Pick<Theme, 'appWindowBackground'>;
  readonly watchKeys: (view: PageView) => void;
}): (tab: Tab) => Promise<void> {
  const previews = new Map<PageView, Preview>();

  const ipc = createSurfaceIpc<QrCodeChannel>(parts.ipc, ({ view }) => previews.has(view));
  ipc.handle(
    'orvan-browser:qr-copy',
    async ({ view }) => (await parts.clipboard.writeText(previews.get(view)?.url.href ?? '')).ok,
  );
  ipc.on('orvan-browser:qr-close', ({ view }) => view.window.destroy());
  // The dialog is drawn inside its window, and this one is too small for it.
  ipc.on('orvan-browser:qr-download', async ({ view }) => {
    const preview = previews.get(view);
    if (!preview) return;
    const { parent, url, png } = preview;
    await parent.focus();
    await parts.saving.savePicture(parent, 'Download QR code', `qr-code-${url.hostname}.png`, png);
  });

  return async function showBrowserPageQrCode(tab) {
    const url = parseWebUrl(tab.currentUrl);
    if (!url) return;
    const parent = tab.view.window;
    const { default: generator } = await import('qrcode');
    const color = { dark: '#101828ff', light: '#ffffffff' };
    const png = await generator.toBuffer(url.href, {
      errorCorrectionLevel: 'M',
      margin: 2,
      width: 320,
      color,
    });
    for (const [page, preview] of previews) if (preview.parent === parent) void page.window.destroy();

    const window = await parts.windows.open({
      title: 'QR code',
      parent,
      bounds: placeBeside(parent),
      minSize: SIZE,
      resizable: false,
      background: parts.theme.appWindowBackground(),
      page: TOOL_PAGE,
    });
    previews.set(window.page, { parent, url, png });
    parts.watchKeys(window.page);
    const stopFollowing = parent.on('resized', () => window.setBounds(placeBeside(parent)).catch(() => {}));
    window.on('closed', () => {
      previews.delete(window.page);
      stopFollowing();
    });
    const data = { url: url.href, imageUrl: `data:image/png;base64,${png.toString('base64')}` };
    await writeToolPage(window.page, { title: 'QR code', style: STYLE, body: BODY, script: runQrCode, data });
    await window.show({ focus: true });
    await window.setInTaskbar(false);
  };
}

function placeBeside({ state: { bounds } }: ShellWindow): Bounds {
  return { x: bounds.x + Math.max(12, bounds.width - SIZE.width - 18), y: bounds.y + 92, ...SIZE };
}
