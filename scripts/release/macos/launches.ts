/*
 * Takes one installed build from its start to its quit on a shared isolated home, and records what
 * it showed. `run` starts the host paused, prepares it through the inspector, connects to its
 * pages, lets `check` compare identity and stored data, then asks it to quit. A `Launch` collects
 * the handles as they are obtained, so that `tearDown` can tell how far a failed launch had come.
 * The seeded data and the credential fingerprint of the first launch are kept between calls, so
 * launches must run one after the other on the same profile.
 */
import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import { findFreePort } from '#common/network/free-port.ts';
import type { RemoteConfigSource } from '#shared/app/contract.ts';
import { hashFolder } from '../harness/digests.ts';
import {
  askToQuit,
  type HostIdentity,
  type RunningHost,
  readAddresses,
  readIdentity,
  runningHost,
} from '../harness/host.ts';
import { type Inspector, inspector } from '../harness/inspector.ts';
import { launchBuild, quitNormally, terminate } from '../harness/launch.ts';
import type { InstalledBuild, ReleaseSystem } from '../harness/system.ts';
import { wait } from '../harness/wait.ts';
import { downloadUpdate, installUpdate, readReleasedFeed } from './candidate-update.ts';
import {
  cookieFixture,
  fingerprintIdentity,
  hasCookie,
  type Retained,
  readRetained,
  type Seeded,
  seedCookie,
  seedProfile,
} from './continuity.ts';
import type { FixtureServer } from './fixture-server.ts';
import {
  connectPages,
  countTabs,
  deleteAccount,
  findPage,
  loadSignedHome,
  openHome,
  openTab,
} from './home.ts';
import type { AcceptedRelease, EvidenceReport } from './installed-acceptance.ts';
import { prepareHost, untilPaused } from './prepare-host.ts';

/** What one launch has shown. */
export interface RunEntry extends HostIdentity, Retained {
  /**
   * Also names the picture, `<label>-home.png`, so two launches with the same label would
   * overwrite each other's evidence.
   */
  readonly label: string;
  readonly remoteConfigSource: RemoteConfigSource;
  readonly remoteConfigVersion: string | null;
  /**
   * Cannot be false: a missing cookie makes `check` throw before there is an entry.
   */
  readonly browserCookieRetained: true;
  readonly encryptedCredentialsRetained: true;
  readonly credentialIdentityRetained: true;
  readonly backgroundOnly: true;
  readonly profileIsolation: true;
  /**
   * False means that no comparison was made, because the build is not of the release's version. A
   * comparison that fails throws instead.
   */
  readonly sourceFilesMatch: boolean;
  readonly coldLinkOpenedOnce?: true;
  /**
   * Set after the entry has joined `report.runs`. A launch that fails while quitting therefore
   * stays in the report without this mark.
   */
  normalQuit?: true;
  candidateFeedUpgradeInstalled?: true;
  installedFromFinalDmg?: true;
}

export interface RunOptions {
  /** Ends by installing the candidate, which the build finds by itself. */
  readonly feedUpgrade?: boolean;
  /** Is opened with a link. */
  readonly cold?: boolean;
  /** Leaves no hosted account behind. */
  readonly deletesAccount?: boolean;
}

/**
 * Calls must not overlap: `seeded` is only set once seeding has finished, so two launches at once
 * would both fill the profile.
 */
export interface Launches {
  run(build: InstalledBuild, label: string, version: string, options?: RunOptions): Promise<RunEntry>;
}

/** How long things may take, in milliseconds. */
export interface Limits {
  /** Until the host stands before its first line. */
  readonly pause: number;
  /** A single question to the running build. */
  readonly command: number;
  /** Whatever a build does by itself after its start. */
  readonly patience: number;
  /** Until everything that was kept is there, once Home is. */
  readonly retained: number;
  /** In which a link could be opened once more. */
  readonly calm: number;
  /**
   * Granted twice in an upgrade: once for the download, and again for the new version to appear on
   * disk after the quit.
   */
  readonly update: number;
  readonly quit: number;
}

export const RELEASE_MACHINE: Limits = {
  pause: 30_000,
  command: 20_000,
  patience: 60_000,
  retained: 60_000,
  calm: 1_000,
  update: 180_000,
  quit: 30_000,
};

/**
 * Bounds the account deletion of a failed launch, so that a page that no longer answers cannot
 * hold up the end of the process.
 */
const ACCOUNT_MS = 5_000;
/**
 * With a `calm` of 1,000 there are at most about ten looks, fewer when the host is slow to answer.
 */
const LOOK_MS = 100;
const UPDATING = 'downloading and installing candidate update';

/** A launch on its way from the first line to the last. */
interface Launch {
  readonly child: ChildProcess;
  inspector?: Inspector;
  browser?: Browser;
  home?: Page;
  /** It is known to run on the profile in the isolated home. */
  isIsolated?: true;
  /**
   * Set only once `quitNormally` has succeeded. Until then `tearDown` has to end the process
   * itself.
   */
  hasQuit?: true;
}

/** Launches one build after the other on the same profile; the first one fills it. */
export function createLaunches(parts: {
  readonly release: AcceptedRelease;
  readonly system: ReleaseSystem;
  readonly home: string;
  readonly fixtures: Pick<FixtureServer, 'pageUrl' | 'feedUrl'>;
  /**
   * Shared with the caller: entries are pushed into its `runs`, and later changes to an entry show
   * up in the next written report.
   */
  readonly report: EvidenceReport;
  readonly writeReport: () => Promise<void>;
  readonly say: (line: string) => void;
  readonly limits?: Limits;
}): Launches {
  const { release, system, home, fixtures, report, say, limits = RELEASE_MACHINE } = parts;
  // The query tells the link apart from the plain `pageUrl`, which `seed` opens as a tab. Without
  // it, that tab could be counted as a link that was opened.
  const coldUrl = `${fixtures.pageUrl}?cold=1`;
  const cookie = cookieFixture(fixtures.pageUrl);
  /** What the first launch has put into the profile. */
  let seeded: Seeded | undefined;
  // Taken from the first launch that gets this far, and compared with in the later ones.
  let credentialFingerprint: string | undefined;

  async function run(
    build: InstalledBuild,
    label: string,
    version: string,
    options: RunOptions = {},
  ): Promise<RunEntry> {
    const progress = (step: string) => say(`${label}: ${step}`);
    const [inspectorPort, debuggingPort] = await Promise.all([findFreePort(), findFreePort()]);
    // Pausing gives `prepare` the chance to change the host's environment before the application's
    // first line. A cold launch gets its link here, at the start, and not from a page later.
    const child = launchBuild(build, {
      inspectorPort,
      paused: true,
      debuggingPort,
      // Nothing is shown or brought to the front while somebody works on the machine.
      env: { ...system.homeVariables(home), ORVAN_RELEASE_CHANNEL: undefined, ORVAN_HEADLESS: '1' },
      switches: ['--no-first-run'],
      url: options.cold ? coldUrl : undefined,
      workingFolder: release.buildFolder,
    });
    // Nothing that can fail may come between the start and `try`, since only the `finally` ends
    // the child.
    const launch: Launch = { child };
    try {
      progress('connecting inspector');
      const link = await inspector(inspectorPort, {
        timeoutMs: limits.patience,
        commandTimeoutMs: limits.command,
      });
      // Kept at once, so that the connection is closed even if the host never pauses.
      launch.inspector = link;
      await untilPaused(link, limits.pause);
      progress('configuring isolated native runtime and candidate feed');
      // Lets the host go on when it is done; waiting for the running host any earlier would be in
      // vain.
      await prepare(link, build, version, options);
      const host = await runningHost(link, build, limits.patience);
      progress('connecting renderer');
      launch.browser = await connectPages(host, limits.patience);
      const page = await openHome(launch.browser, limits.patience);
      launch.home = page;

      const entry = await check({ launch, host, page, build, label, version, options, progress });
      // Recorded before the picture and the quit, so that a failure there does not lose what was
      // already found.
      report.runs.push(entry);
      await page.screenshot({ path: join(release.evidenceFolder, `${label}-home.png`) });
      // Has to come before the quit, which takes the page away, and belongs to the last launch,
      // because every later one would miss the identity.
      if (options.deletesAccount) {
        await deleteAccount(page);
        report.syntheticAccountDeleted = true;
      }
      await quit(launch, { host, page }, options, progress);
      entry.normalQuit = true;
      if (options.feedUpgrade) {
        await checkUpdated(build, progress);
        entry.candidateFeedUpgradeInstalled = true;
      }
      // Written after each launch, so the evidence so far is on disk before the next one starts.
      await parts.writeReport();
      say(JSON.stringify(entry));
      return entry;
    } finally {
      await tearDown(launch);
    }
  }

  async function prepare(
    link: Inspector,
    build: InstalledBuild,
    version: string,
    { feedUpgrade }: RunOptions,
  ): Promise<void> {
    const released = feedUpgrade && (await readReleasedFeed(build));
    const found = await prepareHost(link, {
      home,
      applicationFolder: build.applicationFolder,
      feed: released ? { released, candidate: fixtures.feedUrl } : undefined,
    });
    // Also shows whether an update really took hold: if 2.0.0 is expected and the bundle still
    // holds 1.9.0, this throws "This is a package of version 1.9.0."
    if (!found.packaged || found.version !== version)
      throw new Error(`This is ${found.packaged ? 'a package' : 'no package'} of version ${found.version}.`);
  }

  /** The build must be the one that was packed, and show everything that its profile was given. */
  async function check(running: {
    readonly launch: Launch;
    readonly host: RunningHost;
    readonly page: Page;
    readonly build: InstalledBuild;
    readonly label: string;
    readonly version: string;
    readonly options: RunOptions;
    readonly progress: (step: string) => void;
  }): Promise<RunEntry> {
    const { launch, host, page, build, label, version, options, progress } = running;
    progress('loading signed Home');
    const remoteConfig = await loadSignedHome(page, limits.patience);
    progress('inspecting native identity');
    const identity = await readIdentity(host);
    // The added slashes compare whole folder names: for a home `/tmp/a`, both `/tmp/a` and
    // `/tmp/a/data` pass, but `/tmp/ab` does not.
    if (!`${identity.userData}/`.startsWith(`${home}/`)) throw new Error('Native home isolation failed');
    // From here on `tearDown` may delete the account. Earlier it could not know whose profile the
    // page belongs to.
    launch.isIsolated = true;
    await checkCredentials(host);
    // Before anything else is opened.
    if (options.cold) await checkColdLink(host, page);

    progress('checking credentials and synthetic continuity fixtures');
    // Only the first launch seeds. If later ones did, they would find fresh data and prove nothing
    // about what was kept.
    const known = seeded ?? (await seed(host, page));
    seeded = known;
    progress('checking retained local stores');
    const checkStores = () => checkRetained(page, known);
    const retained = await wait(checkStores, 'Seeded local stores retained', limits.retained);
    if (!(await host.run(hasCookie, cookie))) throw new Error('Browser cookie retained');
    const isCandidate = version === release.version;
    // The canonical folders hold builds of the candidate, so the previous release has nothing to
    // be compared with.
    if (isCandidate) await checkSources(build, identity.arch);

    return {
      label,
      ...identity,
      remoteConfigSource: remoteConfig.source,
      remoteConfigVersion: remoteConfig.version,
      ...retained,
      browserCookieRetained: true,
      encryptedCredentialsRetained: true,
      credentialIdentityRetained: true,
      backgroundOnly: true,
      profileIsolation: true,
      sourceFilesMatch: isCandidate,
      ...(options.cold && { coldLinkOpenedOnce: true }),
    };
  }

  /** The identity at the hosted service, which every launch must find again. */
  async function checkCredentials(host: RunningHost): Promise<void> {
    const found = await host.run(fingerprintIdentity);
    // The first launch stores its own fingerprint and so passes; a later one that finds another
    // value throws.
    credentialFingerprint ??= found;
    if (found !== credentialFingerprint) throw new Error('Encrypted hosted identity retained');
  }

  async function seed(host: RunningHost, page: Page): Promise<Seeded> {
    const ids = await page.evaluate(seedProfile, release.savedAppUrl);
    if (!ids.onboarding) throw new Error('Onboarding state recorded');
    const tabId = await openTab(page, fixtures.pageUrl);
    const findTab = () => findPage(page.context().browser(), (url) => url === fixtures.pageUrl);
    const tab = await wait(findTab, 'Native browser fixture', limits.patience);
    // A longer one is asked about before the application quits.
    await tab.fill('#draft', 'A draft', { timeout: limits.patience });
    await host.run(seedCookie, cookie);
    return { ...ids, tabId };
  }

  // The name of the first entry that is not there becomes the error: `{ a: true, b: false }`
  // throws `b`.
  async function checkRetained(page: Page, seeded: Seeded): Promise<Retained> {
    const retained = await page.evaluate(readRetained, { seeded, pageUrl: fixtures.pageUrl });
    const lost = Object.entries(retained).find(([, isThere]) => !isThere);
    if (lost) throw new Error(lost[0]);
    return retained;
  }

  async function checkSources(build: InstalledBuild, arch: string): Promise<void> {
    const built = release.packages.find((one) => one.arch === arch);
    // Without a package for this processor the list is empty and both digests are undefined. They
    // would be equal, which is why `found` is tested first below.
    const builds = built ? [build, system.installed(built.canonicalFolder)] : [];
    const [found, expected] = await Promise.all(builds.map((one) => hashFolder(one.applicationFolder)));
    if (!found || found !== expected) throw new Error('Exact packaged archive retained');
  }

  // First waits until the link is open at all, then watches for the length of `calm` that it stays
  // open exactly once. Two tabs end the wait but fail the first look.
  async function checkColdLink(host: RunningHost, page: Page): Promise<void> {
    const checkOpen = async () => {
      if ((await countTabs(page, coldUrl)) === 0) throw new Error('it is not open');
    };
    await wait(checkOpen, 'Cold link', limits.patience);
    const end = performance.now() + limits.calm;
    while (performance.now() < end) {
      const shown = (await readAddresses(host)).filter((url) => url === coldUrl).length;
      // The host and the page are both asked, and the larger count holds: 1 and 2 give 2, which
      // throws, as does 0 when the tab has gone.
      const opened = Math.max(shown, await countTabs(page, coldUrl));
      if (opened !== 1) throw new Error(`Cold link opened ${opened} times`);
      await sleep(LOOK_MS);
    }
  }

  async function quit(
    launch: Launch,
    { host, page }: { readonly host: RunningHost; readonly page: Page },
    { feedUpgrade }: RunOptions,
    progress: (step: string) => void,
  ): Promise<void> {
    if (feedUpgrade) {
      progress(UPDATING);
      await downloadUpdate(host, page, limits.update);
    }
    // An upgrade leaves through the installer, so the download above must be complete before this
    // is asked.
    const ask = () => (feedUpgrade ? installUpdate(host, page) : askToQuit(host));
    const steps = { ask, leave: () => leave(launch) };
    await quitNormally(launch.child, steps, limits.quit, 'Normal quit timeout');
    launch.hasQuit = true;
  }

  // Reads the version from the bundle on disk, as the host has already quit. The signature comes
  // last, since before the new version is there it would be that of the old bundle.
  async function checkUpdated(build: InstalledBuild, progress: (step: string) => void): Promise<void> {
    progress(UPDATING);
    const checkVersion = async () => {
      const version = await system.versionOf(build);
      if (version !== release.version) throw new Error(`the version is ${version}`);
    };
    await wait(checkVersion, 'Native candidate-feed installation', limits.update);
    await system.verifySignature(build);
  }

  return Object.freeze({ run });
}

/**
 * May run twice for one launch, in the quit and in `tearDown`. A browser that fails to close is
 * ignored, so that it neither hides the first error nor prevents `terminate`.
 */
async function leave({ inspector: link, browser }: Launch): Promise<void> {
  link?.close();
  await browser?.close().catch(() => {});
}

/** Nothing of a launch may stay, and no hosted account of one that went wrong. */
async function tearDown(launch: Launch): Promise<void> {
  // Deletes the account only if the profile is known to be the isolated one. Its failure is
  // swallowed, and the timer without a reference does not keep the process alive.
  const { child, home, isIsolated, hasQuit } = launch;
  if (!hasQuit && isIsolated && home)
    await Promise.race([deleteAccount(home).catch(() => {}), sleep(ACCOUNT_MS, undefined, { ref: false })]);
  await leave(launch);
  if (!hasQuit) await terminate(child);
}
