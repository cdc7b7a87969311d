// The document that shows a web page's source, line by line.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { escapeHtml } from '#shared/text/html-text.ts';
import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type { Partition } from '#shell/types/index.ts';

export const VIEW_SOURCE = 'view-source:';

const STYLE = `
:root { color-scheme: light dark; --muted: color-mix(in srgb, CanvasText 50%, Canvas); }
body { margin: 0; background: Canvas; color: CanvasText; font: 13px/1.55 ui-monospace, monospace; }
header { position: sticky; top: 0; left: 0; display: flex; gap: 12px; padding: 10px 16px; background: Canvas;
  border-bottom: 1px solid color-mix(in srgb, CanvasText 15%, Canvas); font-family: system-ui, sans-serif; white-space: nowrap; }
header span { overflow: hidden; text-overflow: ellipsis; color: var(--muted); }
ol { margin: 12px 0; padding: 0 16px 0 9ch; white-space: pre; }
li::marker { color: var(--muted); }`;

/** The web address behind `view-source:`, else null. */
export function sourceViewTarget(url: string): URL | null {
  return url.toLowerCase().startsWith(VIEW_SOURCE) ? parseWebUrl(url.slice(VIEW_SOURCE.length)) : null;
}

/** Asks with the partition's cookies. When the source cannot be had, the document says why. */
export async function fetchSourceDocument(partition: Pick<Partition, 'fetch'>, url: URL): Promise<string> {
  try {
    const { status, body } = await partition.fetch(url.href);
    if (status < 200 || status > 299) throw new Error(`Source request failed with status ${status}.`);
    return renderBrowserPageSourceDocument(url, new TextDecoder().decode(body));
  } catch (error) {
    const reason = errorMessage(error) || 'The page source could not be retrieved.';
    return renderBrowserPageSourceDocument(
      url,
      `${BRAND_NAME} could not retrieve this page's source.\n\n${reason}`,
    );
  }
}

function renderBrowserPageSourceDocument(url: URL, source: string): string {
  const lines = source
    .split(/\r\n?|\n/)
    .map((line, index) => `<li id="line-${index + 1}">${escapeHtml(line)}</li>`);
  return `<!doctype html><html lang="en"><meta charset="utf-8">
<title>Source: ${escapeHtml(plainHostname(url) || 'page')}</title><style>${STYLE}</style>
<header><b>Page source</b><span>${escapeHtml(url.href)}</span></header><ol>${lines.join('')}</ol></html>`;
}
