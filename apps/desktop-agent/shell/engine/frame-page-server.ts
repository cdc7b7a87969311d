import { createReadStream } from 'node:fs';
import type { ServerResponse } from 'node:http';

import { isForOwnListener } from '#shared/processes/own-listener.ts';
import { ignoreEarlyPresses } from '#shared/questions/early-presses.in-page.ts';
import { shortcutKey } from '#shared/windows/shortcut-key.ts';
import { againMark } from '../pages/keys.in-page.ts';
import type { ShellOptions } from '../types/index.ts';
import { framePage } from '../windows/frame-page.in-page.ts';
import { INSTALL_HOST } from './installation.ts';
import { plainIcon } from './plain-icon.ts';

// The server, loaded only when it is needed. An import would load the whole HTTP client with it, and whoever
// starts the application would wait for that.
const { createServer } = process.getBuiltinModule('node:http');

export interface FramePageServer {
  readonly port: number;
  close(): Promise<void>;
}

/** The path of the blank page in which views begin whose pages come from this computer. */
export const BLANK_PATH = '/blank-view';

const TYPEFACE_PATH = '/typeface.woff2';

const FRAME_SCRIPT = `globalThis.ignoreEarlyPresses = ${ignoreEarlyPresses};
(${framePage})(${shortcutKey}, ${againMark});`;

interface ServedFile {
  readonly type: string;
  readonly body: string | Uint8Array;
}

/** Serves the document that holds the views of a window: the one page that is an application for the engine. */
export async function startFramePageServer({
  name,
  icon,
  typeface,
}: Pick<ShellOptions, 'name' | 'icon' | 'typeface'>): Promise<FramePageServer> {
  const files: Record<string, ServedFile> = {
    [BLANK_PATH]: { type: 'text/html', body: '<!doctype html>' },
    '/frame.js': { type: 'text/javascript', body: FRAME_SCRIPT },
    '/icon.png': { type: 'image/png', body: icon ?? plainIcon(144) },
    '/.well-known/manifest.webmanifest': {
      type: 'application/manifest+json',
      body: JSON.stringify(manifest(name)),
    },
  };
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '/', `http://${INSTALL_HOST}`);
    if (!url || !isForOwnListener(request, [INSTALL_HOST]))
      return void response.writeHead(url ? 403 : 400).end();
    const { pathname, searchParams } = url;
    if (pathname === TYPEFACE_PATH && typeface) return void sendFile(typeface, response);
    const file = pathname === '/' ? frameDocument(searchParams.getAll('background')) : files[pathname];
    response.writeHead(file ? 200 : 404, { 'content-type': file?.type ?? 'text/plain' });
    response.end(file?.body);
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('The frame page has no port.');

  return Object.freeze({
    port: address.port,
    close: () =>
      new Promise<void>((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  });
}

function sendFile(path: string, response: ServerResponse): void {
  const file = createReadStream(path);
  file.once('error', () => response.writeHead(404).end());
  file.once('open', () => response.writeHead(200, { 'content-type': 'font/woff2' }));
  file.pipe(response);
}

/** The document of the frame page, which has the window's colour from its first frame on. */
function frameDocument(colors: readonly string[]): ServedFile {
  const [light = '#ffffff', dark = light] = colors.filter((color) => /^#[\da-f]{6}$/i.test(color));
  return { type: 'text/html', body: DOCUMENT.replace('BACKGROUND', `light-dark(${light}, ${dark})`) };
}

const DOCUMENT = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title></title>
<meta name="theme-color" content="#fff">
<style>
  @font-face { font-family: Inter; font-weight: 100 900; font-display: swap; src: url(${TYPEFACE_PATH}); }
  html { height: 100%; overflow: hidden; color-scheme: light dark; }
  html { background: var(--background); --background: BACKGROUND; }
  /* The engine greys selected views for good. Fields keep their own selection. */
  html { user-select: none; }
  body { margin: 0; height: 100%; display: flex; flex-direction: column; }
  /*
   * The engine draws its window buttons over the right end of the title, 14 pixels below the window's top. An ordinary
   * window has 4 pixels of frame above the page, a maximised one has none.
   */
  header {
    display: none; flex: none; height: 24px; align-items: center; padding: 0 112px 4px 12px; box-sizing: border-box;
    font: 13px Inter, system-ui; white-space: nowrap; overflow: hidden; app-region: drag;
    color: oklch(from var(--background) round(calc(1 - l)) 0 0 / 80%);
  }
  .titled header { display: flex; }
  @media (display-state: maximized) { header { height: 28px; padding-bottom: 0; } }
  main { position: relative; flex: 1; min-height: 0; }
  controlledframe { position: absolute; border: 0; outline: 0; }
  @media (display-mode: fullscreen) { .titled header { display: none; } }
</style>
<script src="/frame.js" defer></script>
<body><header></header><main></main></body>
</html>`;

/**
 * The manifest by which the frame page is installed as an application. The engine reads this once, when it
 * installs the application into a profile. What is missing here can only be added by an update, so everything
 * that may ever be needed is asked for.
 */
function manifest(name: string): object {
  const own = (...features: string[]) => Object.fromEntries(features.map((feature) => [feature, ['*']]));
  return {
    id: '/',
    name,
    short_name: name,
    version: '1.0.0',
    start_url: '/',
    scope: '/',
    display: 'standalone',
    display_override: ['unframed'],
    icons: [{ src: '/icon.png', sizes: '144x144', type: 'image/png', purpose: 'any' }],
    permissions_policy: {
      ...own('controlled-frame', 'cross-origin-isolated', 'window-management', 'fullscreen'),
      ...own('clipboard-read', 'clipboard-write', 'geolocation', 'camera', 'microphone', 'display-capture'),
      ...own(
        'hid',
        'usb',
        'serial',
        'bluetooth',
        'midi',
        'encrypted-media',
        'autoplay',
        'picture-in-picture',
      ),
      ...own('publickey-credentials-get', 'publickey-credentials-create', 'idle-detection', 'storage-access'),
    },
  };
}
