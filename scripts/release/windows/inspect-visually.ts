/*
 * Takes a picture of the candidate's Home after bringing its window up without focus, and records
 * how the window looked before and after. The work runs inside `drive`, which checks the machine
 * and saves the evidence, and is handed to `cleanUpFixture` as a callback that receives the
 * running build.
 */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

import { drive, type WindowsDriver, type WindowsRelease } from './driver.ts';
import { capturePage, showInactive } from './host-operations.ts';
import type { RunningBuild } from './run-build.ts';
import { cleanUpFixture } from './verify-installed-runtime.ts';

/** What the page still moves or fades in has settled by then. */
const SETTLE_MS = 1_500;
const LEAST = { width: 800, height: 500 };

/** Takes a picture of the installed candidate's Home as a person sees it, with the window on the screen. */
export function inspectVisually(release: WindowsRelease): Promise<void> {
  const { version } = release.candidate;
  return drive(release, 'windows-visual-diagnostic', (driver) =>
    cleanUpFixture(driver, { label: `visual-restarted-${version}`, version }, (running) =>
      captureVisibly(driver, running),
    ),
  );
}

/**
 * The order matters: the window is shown first, then the page must report itself ready, load its
 * fonts and settle before the capture.
 */
async function captureVisibly(driver: WindowsDriver, { host, windowId, page }: RunningBuild): Promise<void> {
  const { release, evidence, evidenceFolder } = driver;
  const before = await showInactive(host, windowId);
  const isReady = () => document.querySelector<HTMLElement>('.app')?.dataset.rendererReady === 'true';
  await page.waitForFunction(isReady, undefined, { timeout: release.limits.home });
  await page.evaluate(async () => {
    await document.fonts.ready;
  });
  await sleep(SETTLE_MS);

  const file = join(evidenceFolder, `visible-restarted-${release.candidate.version}-home.png`);
  const after = await capturePage(host, windowId, { file, timeoutMs: release.limits.step });
  // Recorded before the checks, so that a window that fails them still leaves its measurements in
  // the evidence.
  evidence.visualWindow = { before, after, scope: 'owned disposable Windows console' };
  release.say(`Owned Windows visual capture: ${JSON.stringify(evidence.visualWindow)}`);
  // Window and picture must each reach both minimums: 1024 by 480 fails on its height alone.
  for (const { width, height } of [after.bounds, after.image])
    if (width < LEAST.width || height < LEAST.height)
      throw new Error(
        `Home must be at least ${LEAST.width} by ${LEAST.height}, and is ${width} by ${height}`,
      );
  if (after.focused) throw new Error('The window has taken the focus');
}
