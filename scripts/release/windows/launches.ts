import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

import { wait } from '../harness/wait.ts';
import type { RunEntry, WindowsDriver } from './driver.ts';
import { capturePage, checkCookie, launchAgain } from './host-operations.ts';
import {
  deleteFixtureAccount,
  type Launch,
  opensOnce,
  type RunningBuild,
  run,
  WAIT_MS,
} from './run-build.ts';

/** Whatever else a build does of itself would be seen by then. */
const SETTLE_MS = 1_000;

/** Opens the tab that every later launch must still have. */
export function runBaseline(driver: WindowsDriver): Promise<void> {
  const { version } = driver.release.baseline;
  return runWithFixtureTab(driver, { label: `installed-${version}`, version, setsCookie: true });
}

/** The first launch after the update. It ends when the person closes the last window. */
export async function runCandidate(driver: WindowsDriver): Promise<void> {
  const { site, evidence } = driver;
  const { version } = driver.release.candidate;
  await runWithFixtureTab(driver, {
    label: `installed-${version}`,
    version,
    url: site.coldLaunchUrl,
    end: 'close-windows',
    async tries({ host, listPages }) {
      await launchAgain(host, site.warmLinkUrl);
      await opensOnce(listPages, site.warmLinkUrl, 'Warm second-instance native page', WAIT_MS);
      await isLoaded(driver, site.warmLinkUrl, 'Warm second-instance native page');
      evidence.warmSecondInstanceOpenedOnce = true;
    },
    async afterwards() {
      evidence.lastWindowCloseRequested = true;
    },
  });
  evidence.lastWindowCloseQuitNormally = true;
}

/** The launch after that one. The account that all of them have used goes with it. */
export async function runRestartedCandidate(driver: WindowsDriver): Promise<void> {
  const { site, evidence } = driver;
  const { version } = driver.release.candidate;
  await runWithFixtureTab(driver, {
    label: `restarted-${version}`,
    version,
    url: site.reopenedLinkUrl,
    async afterwards(running) {
      await deleteFixtureAccount(running, { detailed: false });
      evidence.syntheticAccountDeleted = true;
    },
  });
  evidence.reopenedAfterLastWindow = true;
}

interface FixtureLaunch extends Launch {
  readonly setsCookie?: boolean;
  readonly tries?: (running: RunningBuild) => Promise<void>;
  /** When the launch stands in the evidence, right before its end. */
  readonly afterwards?: (running: RunningBuild) => Promise<void>;
}

async function runWithFixtureTab(driver: WindowsDriver, launch: FixtureLaunch): Promise<void> {
  const { label, url } = launch;
  const { evidence, site } = driver;
  let entry: RunEntry | undefined;
  await run(driver, launch, async (running) => {
    const { host, windowId, listPages } = running;
    const picture = join(driver.evidenceFolder, `${label}-home.png`);
    const look = await wait(() => capturePage(host, windowId, picture), 'Home picture', WAIT_MS);
    if (look.visible || look.focused)
      throw new Error('The build has shown its window in the background test mode');

    const savedId = await findFixtureTab(driver, running);
    const checkTabsCookie = () => checkCookie(host, site.persistedUrl, launch.setsCookie === true);
    await wait(checkTabsCookie, 'Native browser cookie continuity', WAIT_MS);
    if (url) {
      await opensOnce(listPages, url, 'Cold-launch link', WAIT_MS);
      await isLoaded(driver, url, 'Cold native page request');
    }
    await launch.tries?.(running);
    await sleep(SETTLE_MS);

    const { engine, node, ...identity } = running.identity;
    entry = {
      label,
      ...identity,
      versions: { engine, node },
      interactionMode: 'host-inspector-owned-window-page',
      signedProductionHome: true,
      browserCookieRetained: true,
      backgroundOnly: true,
      persistedNativeTabId: savedId,
      ...(url && { coldLinkOpenedOnce: true }),
    };
    evidence.runs.push(entry);
    await launch.afterwards?.(running);
  });
  if (entry) entry.normalQuit = true;
  console.log('Packaged runtime verified:', label);
}

/** The same tab in every launch: that its address is open is not enough. */
async function findFixtureTab(driver: WindowsDriver, { page, listPages }: RunningBuild): Promise<string> {
  const url = driver.site.persistedUrl;
  if (driver.savedId) {
    const kept = (await listPages()).find(({ id }) => id === driver.savedId);
    if (kept?.url !== url) throw new Error('Prior native tab ID must survive the update');
    return driver.savedId;
  }
  await page.evaluate((address) => window.orvanBrowser!.open!({ url: address }), url);
  const find = async () => {
    const opened = (await listPages()).find((one) => one.url === url);
    if (!opened) throw new Error('It is not listed');
    return opened.id;
  };
  driver.savedId = await wait(find, 'Fixture tab', WAIT_MS);
  return driver.savedId;
}

async function isLoaded({ site }: WindowsDriver, url: string, label: string): Promise<void> {
  const check = () => {
    if (!site.wasRequested(url)) throw new Error('Nothing has asked for it');
  };
  await wait(check, label, WAIT_MS);
}
