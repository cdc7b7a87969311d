import { lstat } from 'node:fs/promises';
import { basename, dirname } from 'node:path';

import { textOf } from '#shared/checks.ts';
import { codedError, errorMessage } from '#shared/coded-error.ts';
import { acquireNativeBrowserRenderLease, type WithBrowserPageLock } from '../browser/contract.ts';
import { getRequestCancellationSignal } from '../execution/request-cancellation.ts';
import type { BrowserPage } from '../runtime/browser-runtimes.ts';
import { COMMAND_TIMEOUT_MS } from './commands/run-program.ts';
import {
  answering,
  askForLeave,
  askToReplace,
  failed,
  localEvidence,
  type ToolInputs,
  type ToolResult,
  type Workspace,
} from './tool-results.ts';
import { resolveWorkspacePath } from './workspace-path.ts';
import { writeInside } from './write-files.ts';

export interface OpenPages {
  pages(): Promise<readonly BrowserPage[]>;
  readonly withBrowserPageLock: WithBrowserPageLock;
}

const ACTION = 'save_page_screenshot';
/** A style without the pen of AI Write, which stands in the page, but isn't part of it. */
const WITHOUT_PEN = 'orvanta-writing { display: none !important; }';
const MAX_SCREENSHOT_BYTES = 25 * 1024 * 1024;

export function savePageScreenshot(
  workspace: Workspace & OpenPages,
  parameters: ToolInputs,
): Promise<ToolResult> {
  return answering('workspace_path_invalid', async () => {
    const page = selectScreenshotPage(await workspace.pages(), textOf(parameters.url));
    if (!page)
      return failed('browser_page_required', 'Open the page you want to capture, then try again.', true);
    const url = page.url();
    const title = await page.title().catch(() => 'page');
    const target = await resolveWorkspacePath(
      textOf(parameters.path).trim() || defaultPath(title),
      workspace,
    );
    const { path } = target;
    if (!/\.png$/i.test(path))
      return failed('screenshot_format_not_supported', 'Screenshot paths must end in .png.');
    const overwrite = (await lstat(path).catch(() => null)) !== null;
    if (overwrite && parameters.overwrite !== true) {
      return askToReplace(`The screenshot path already exists: ${path}`, {
        ...parameters,
        action: ACTION,
        path,
        url,
        overwrite: true,
      });
    }
    const fullPage = parameters.fullPage !== false;
    const asked = await askForLeave(workspace, parameters, {
      action: ACTION,
      targetPath: path,
      details: { pageUrl: url, fullPage, overwrite },
      label: `Save screenshot as ${basename(path)}`,
      what: `Save a screenshot of ${new URL(url).host} as ${basename(path)}`,
      where: dirname(path),
      question: `Review and approve saving a screenshot to ${path}.`,
      pendingTask: { ...parameters, action: ACTION, path, url, fullPage },
    });
    if (asked) return asked;

    const bytes = await workspace
      .withBrowserPageLock(page, () => capture(page, fullPage))
      .then(async (image) => {
        await writeInside(target, image);
        return image.length;
      })
      .catch((error) => Promise.reject(codedError('screenshot_save_failed', errorMessage(error))));
    return {
      ok: true,
      path,
      bytes,
      url,
      title,
      verified: true,
      message: `Saved a screenshot of ${title || url} to ${path}.`,
      evidenceCache: localEvidence(ACTION, path, `Screenshot saved from ${url}`),
    };
  });
}

function selectScreenshotPage(pages: readonly BrowserPage[], url: string): BrowserPage | undefined {
  const open = pages.filter((page) => !page.isClosed() && /^https?:\/\//i.test(page.url()));
  if (!url) return open.at(-1);
  return open.find((page) => page.url() === url) ?? open.find((page) => page.url().startsWith(url));
}

function defaultPath(title: string): string {
  const name = title
    .normalize('NFKD')
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 80);
  return `screenshots/${name || 'page'}-${new Date().toISOString().replace(/[:.]/g, '-')}.png`;
}

/** Takes a picture of a page. A tab that is not on the screen draws nothing without a lease. */
async function capture(page: BrowserPage, fullPage: boolean): Promise<Buffer> {
  const lease = await acquireNativeBrowserRenderLease(page, getRequestCancellationSignal());
  const image = await page
    .screenshot({ type: 'png', fullPage, style: WITHOUT_PEN, timeout: COMMAND_TIMEOUT_MS })
    .finally(() => lease.release());
  if (image.length > MAX_SCREENSHOT_BYTES)
    throw new Error('The screenshot exceeds the 25 MB local capture limit.');
  return image;
}
