/*
 * Defines three launches of an installed build that share one profile: the baseline, the updated
 * candidate and its restart. Each goes through `runWithFixtureTab`, which hands `run` a check of
 * the window, the saved tab, the cookie and the links. They must run in this order with the same
 * driver, because the first one sets the cookie and stores the tab's ID in `driver.savedId`, which
 * the later ones compare against.
 */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

import { readAddresses } from '../harness/host.ts';
import { wait } from '../harness/wait.ts';
import type { RunEntry, WindowsDriver } from './driver.ts';
import { capturePage, checkCookie, launchAgain, whilePainting } from './host-operations.ts';
import { deleteFixtureAccount, type Launch, opensOnce, type RunningBuild, run } from './run-build.ts';

const LOOK_EVERY_MS = 100;

/** Opens the tab that every later launch must still have. */
export function runBaseline(driver: WindowsDriver): Promise<void> {
  const { version } = driver.release.baseline;
  // Only this launch sets the cookie; the later ones merely read it, which shows that it outlived
  // the restart.
  return runWithFixtureTab(driver, { label: `installed-${version}`, version, setsCookie: true });
}

/** The first launch after the update. It ends when the person closes the last window. */
export async function runCandidate(driver: WindowsDriver): Promise<void> {
  const { site, evidence } = driver;
  const { step } = driver.release.limits;
  const { version } = driver.release.candidate;
  await runWithFixtureTab(driver, {
    label: `installed-${version}`,
    version,
    url: site.coldLaunchUrl,
    end: 'close-windows',
    // Runs while the first instance is still up: a second process gets the link, and the tab must
    // then appear in the first one.
    async tries({ host, listPages }) {
      const { system, installedFolder } = driver.release;
      const build = system.installed(installedFolder);
      await launchAgain(host, build, { url: site.warmLinkUrl, timeoutMs: step });
      await whilePainting(host, () =>
        opensOnce(listPages, site.warmLinkUrl, 'Warm second-instance native page', step),
      );
      await untilLoaded(driver, site.warmLinkUrl, 'Warm second-instance native page');
      evidence.warmSecondInstanceOpenedOnce = true;
    },
    async afterwards() {
      evidence.lastWindowCloseRequested = true;
    },
  });
  // Reached only when `run` has returned, so the process did quit after its windows were closed.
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
    // Comes last because the deletion is done through the running page, and the earlier checks
    // have used this account.
    async afterwards(running) {
      await deleteFixtureAccount(driver, running, { detailed: false });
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

/**
 * Adds the continuity checks to a plain `run`. `tries` comes before the calm period, so links that
 * it opens are watched for duplicates too; `afterwards` comes once the entry is in the evidence.
 */
async function runWithFixtureTab(driver: WindowsDriver, launch: FixtureLaunch): Promise<void> {
  const { label, url } = launch;
  const { evidence, site } = driver;
  const { step } = driver.release.limits;
  let entry: RunEntry | undefined;
  await run(driver, launch, async (running) => {
    const { host, windowId } = running;
    const file = join(driver.evidenceFolder, `${label}-home.png`);
    const look = await capturePage(host, windowId, { file, timeoutMs: step });
    // The entry below states `backgroundOnly` as a fact, and this check is what backs it.
    if (look.visible || look.focused)
      throw new Error('The build has shown its window in the background test mode');

    const savedId = await findFixtureTab(driver, running);
    const checkTabsCookie = () => checkCookie(host, site.persistedUrl, launch.setsCookie === true);
    await wait(checkTabsCookie, 'Native browser cookie continuity', step);
    if (url) {
      // `openHome` has counted this address once already, before Home was clicked; this counts
      // again afterwards.
      await opensOnce(running.listPages, url, 'Cold-launch link', step);
      await untilLoaded(driver, url, 'Cold native page request');
    }
    await launch.tries?.(running);
    await staysCalm(driver, running);

    const { engine, node, ...identity } = running.identity;
    // The flags are plain `true` values because a step that failed would have thrown before this
    // point.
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
  // The entry in the evidence is this same object, so the flag shows up there with the next save.
  // After a failed quit `run` throws, and the entry stays without it.
  if (entry) entry.normalQuit = true;
  driver.release.say(`Packaged runtime verified: ${label}`);
}

/** The same tab in every launch: that its address is open is not enough. */
async function findFixtureTab(driver: WindowsDriver, { page, listPages }: RunningBuild): Promise<string> {
  const url = driver.site.persistedUrl;
  const { step } = driver.release.limits;
  if (driver.savedId) {
    const isKept = async () => {
      // A missing tab gives false and is reported below as lost, while a kept tab with another
      // address throws.
      const kept = (await listPages()).find(({ id }) => id === driver.savedId);
      if (kept && kept.url !== url) throw new Error(`It shows ${kept.url}`);
      return kept !== undefined;
    };
    if (!(await wait(isKept, 'Prior native tab', step)))
      throw new Error('Prior native tab ID must survive the update');
    return driver.savedId;
  }
  await page.evaluate((address) => window.orvanBrowser!.open!({ url: address }), url);
  const find = async () => {
    const opened = (await listPages()).find((one) => one.url === url);
    if (!opened) throw new Error('It is not listed');
    return opened.id;
  };
  driver.savedId = await wait(find, 'Fixture tab', step);
  return driver.savedId;
}

/** Watches for a while that no link is opened twice. A build that does so does it soon. */
async function staysCalm({ site, release }: WindowsDriver, { host, listPages }: RunningBuild): Promise<void> {
  const end = performance.now() + release.limits.calm;
  while (performance.now() < end) {
    const listed = (await listPages()).map(({ url }) => url);
    // The two lists are searched separately, since an address may rightly stand once in each. In a
    // list a, b, a, the last item has index 2 but is first found at 0, so it is reported.
    // Addresses outside the driver's site are ignored.
    for (const urls of [listed, await readAddresses(host)]) {
      const again = urls.find((url, index) => site.owns(url) && urls.indexOf(url) !== index);
      if (again) throw new Error(`${again} was opened again`);
    }
    await sleep(LOOK_EVERY_MS);
  }
}

/**
 * A tab can be listed without having loaded anything, so this asks the site whether the request
 * arrived.
 */
async function untilLoaded({ site, release }: WindowsDriver, url: string, label: string): Promise<void> {
  const check = () => {
    if (!site.wasRequested(url)) throw new Error('Nothing has asked for it');
  };
  await wait(check, label, release.limits.step);
}
