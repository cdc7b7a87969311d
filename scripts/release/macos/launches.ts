import type { ChildProcess } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';

import type { RemoteConfigSource } from '#shared/app/contract.ts';
import type { HostBridge } from '../../../apps/desktop-agent/renderer/contracts/globals/host.ts';
import { findFreePort } from '../../testing/free-port.ts';
import { hashFolder } from '../harness/digests.ts';
import {
  askToQuit,
  type HostIdentity,
  type HostModule,
  type RunningHost,
  readIdentity,
  runningHost,
} from '../harness/host.ts';
import { type Inspector, inspector } from '../harness/inspector.ts';
import { launchBuild, quitNormally, terminate } from '../harness/launch.ts';
import type { InstalledBuild, ReleaseSystem } from '../harness/system.ts';
import { wait } from '../harness/wait.ts';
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
import type { AcceptedRelease, EvidenceReport } from './installed-acceptance.ts';
import { prepareHost, untilPaused } from './prepare-host.ts';

/** What one launch has shown. */
export interface RunEntry extends HostIdentity, Retained {
  readonly label: string;
  readonly remoteConfigSource: RemoteConfigSource;
  readonly remoteConfigVersion: string | null;
  readonly browserCookieRetained: true;
  readonly encryptedCredentialsRetained: true;
  readonly credentialIdentityRetained: true;
  readonly backgroundOnly: true;
  readonly profileIsolation: true;
  readonly sourceFilesMatch: boolean;
  coldLinkOpenedOnce?: true;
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

export interface Launches {
  run(build: InstalledBuild, label: string, version: string, options?: RunOptions): Promise<RunEntry>;
}

/** In milliseconds. */
export interface Limits {
  /** For whatever a build does by itself after its start. */
  readonly patience: number;
  /** For what was kept, once Home is there. */
  readonly retained: number;
  readonly quit: number;
}

export const RELEASE_MACHINE: Limits = { patience: 60_000, retained: 60_000, quit: 30_000 };

const UPDATE_MS = 180_000;
const COMMAND_MS = 20_000;
const ACCOUNT_MS = 5_000;
const CONNECT_MS = 5_000;
const ATTACH_MS = 500;
const CALM_MS = 1_000;
const SIGNED_SOURCES: readonly RemoteConfigSource[] = ['backend', 'validated_cache', 'cache'];

/** A launch on its way from the first line to the last. */
interface Launch {
  readonly child: ChildProcess;
  inspector?: Inspector;
  browser?: Browser;
  home?: Page;
  /** It is known to run on the profile in the isolated home. */
  isIsolated?: true;
  hasQuit?: true;
}

/** Launches one build after the other on the same profile; the first one fills it. */
export function createLaunches(parts: {
  readonly release: AcceptedRelease;
  readonly system: ReleaseSystem;
  readonly home: string;
  readonly fixtures: Pick<FixtureServer, 'pageUrl' | 'feedUrl'>;
  readonly report: EvidenceReport;
  readonly writeReport: () => Promise<void>;
  readonly say: (line: string) => void;
  readonly limits?: Limits;
}): Launches {
  const { release, system, home, fixtures, report, say, limits = RELEASE_MACHINE } = parts;
  const coldUrl = `${fixtures.pageUrl}?cold=1`;
  const cookie = cookieFixture(fixtures.pageUrl);
  /** What the first launch has put into the profile. */
  let seeded: (Seeded & { readonly tabId: string }) | undefined;
  let credentialFingerprint: string | undefined;

  async function run(
    build: InstalledBuild,
    label: string,
    version: string,
    options: RunOptions = {},
  ): Promise<RunEntry> {
    const progress = (step: string) => say(`${label}: ${step}`);
    const [inspectorPort, debuggingPort] = await Promise.all([findFreePort(), findFreePort()]);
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
    const launch: Launch = { child };
    try {
      progress('connecting inspector');
      const link = await inspector(inspectorPort, {
        timeoutMs: limits.patience,
        commandTimeoutMs: COMMAND_MS,
      });
      launch.inspector = link;
      await untilPaused(link);
      progress('configuring isolated native runtime and candidate feed');
      await prepare(link, build, version, options);
      const host = await runningHost(link, build, limits.patience);
      progress('connecting renderer');
      const page = await openHome(launch, host, limits.patience);
      progress('loading signed Home');
      const { source, version: configVersion } = await loadSignedHome(page, limits.patience);
      progress('inspecting native identity');
      const identity = await readIdentity(host);
      if (!`${identity.userData}/`.startsWith(`${home}/`)) throw new Error('Native home isolation failed');
      launch.isIsolated = true;
      await checkCredentials(host);
      progress('checking credentials and synthetic continuity fixtures');
      seeded ??= await seed(launch, host, page);
      progress('checking retained local stores');
      const retained = await wait(() => checkRetained(page), 'Seeded local stores retained', limits.retained);
      if (!(await host.run(hasCookie, cookie))) throw new Error('Browser cookie retained');
      const sourceFilesMatch = await matchesCanonical(build, identity.arch);
      if (version === release.version && !sourceFilesMatch)
        throw new Error('Exact packaged archive retained');

      const entry: RunEntry = {
        label,
        ...identity,
        remoteConfigSource: source,
        remoteConfigVersion: configVersion,
        ...retained,
        browserCookieRetained: true,
        encryptedCredentialsRetained: true,
        credentialIdentityRetained: true,
        backgroundOnly: true,
        profileIsolation: true,
        sourceFilesMatch: version === release.version,
      };
      report.runs.push(entry);
      await page.screenshot({ path: join(release.evidenceFolder, `${label}-home.png`) });
      if (options.cold) {
        await checkColdLink(page);
        entry.coldLinkOpenedOnce = true;
      }
      if (options.deletesAccount) {
        await deleteAccount(page);
        report.syntheticAccountDeleted = true;
      }

      const updating = 'downloading and installing candidate update';
      if (options.feedUpgrade) {
        progress(updating);
        await downloadUpdate(host, page);
      }
      await quitNormally(
        child,
        {
          ask: () => (options.feedUpgrade ? installUpdate(page) : askToQuit(host)),
          leave: () => leave(launch),
        },
        limits.quit,
        'Normal quit timeout',
      );
      launch.hasQuit = true;
      entry.normalQuit = true;
      if (options.feedUpgrade) {
        progress(updating);
        await wait(() => checkInstalled(build), 'Native candidate-feed installation', UPDATE_MS);
        await system.verifySignature(build);
        entry.candidateFeedUpgradeInstalled = true;
      }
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
    if (!found.packaged || found.version !== version)
      throw new Error(`This is ${found.packaged ? 'a package' : 'no package'} of version ${found.version}.`);
  }

  /** The identity at the hosted service, which every launch must find again. */
  async function checkCredentials(host: RunningHost): Promise<void> {
    const found = await host.run(fingerprintIdentity);
    credentialFingerprint ??= found;
    if (found !== credentialFingerprint) throw new Error('Encrypted hosted identity retained');
  }

  async function seed(launch: Launch, host: RunningHost, page: Page) {
    const ids = await page.evaluate(seedProfile, release.savedAppUrl);
    if (!ids.onboarding) throw new Error('Onboarding state recorded');
    const tabId = await page.evaluate(openTab, fixtures.pageUrl);
    const tab = await wait(
      () => pagesOf(launch).find((one) => one.url() === fixtures.pageUrl) ?? missing('no such page'),
      'Native browser fixture',
      limits.patience,
    );
    await tab.fill('#draft', 'Synthetic retained draft');
    await host.run(seedCookie, cookie);
    return { ...ids, tabId };
  }

  async function checkRetained(page: Page): Promise<Retained> {
    if (!seeded) return missing('Nothing was put into the profile.');
    const { tabId } = seeded;
    const retained = await page.evaluate(readRetained, { seeded, pageUrl: fixtures.pageUrl, tabId });
    const lost = Object.entries(retained).find(([, isThere]) => !isThere);
    if (lost) throw new Error(lost[0]);
    return retained;
  }

  async function matchesCanonical(build: InstalledBuild, arch: string): Promise<boolean> {
    const canonical = release.packages.find((one) => one.arch === arch)?.canonicalFolder;
    if (!canonical) return false;
    const builds = [build, system.installed(canonical)];
    const [found, expected] = await Promise.all(builds.map((one) => hashFolder(one.applicationFolder)));
    return found === expected;
  }

  /** One that opens a link again does so soon. */
  async function checkColdLink(page: Page): Promise<void> {
    const count = () => page.evaluate(countPages, coldUrl);
    await wait(async () => (await count()) || missing('it is not open'), 'Cold link', limits.patience);
    await sleep(CALM_MS);
    const opened = await count();
    if (opened !== 1) throw new Error(`Cold link opened ${opened} times`);
  }

  async function checkInstalled(build: InstalledBuild): Promise<void> {
    const version = await system.versionOf(build);
    if (version !== release.version) throw new Error(`the version is ${version}`);
  }

  return Object.freeze({ run });
}

/** Waits for the UI page, and ends its welcome. */
async function openHome(launch: Launch, host: RunningHost, patience: number): Promise<Page> {
  launch.browser = await wait(
    async () => chromium.connectOverCDP(await host.run(openAutomation), { timeout: CONNECT_MS }),
    'Page automation',
    patience,
  );
  const page = await wait(() => findHome(launch), 'Packaged Home', patience);
  launch.home = page;
  const welcome = page.locator('#onboarding-welcome');
  if (await welcome.isVisible()) {
    const detail = { skipGuidedTour: true };
    await welcome.dispatchEvent('capability-carousel:finish', { bubbles: true, detail });
    await welcome.waitFor({ state: 'hidden', timeout: patience });
  }
  return page;
}

async function findHome(launch: Launch): Promise<Page> {
  const page = pagesOf(launch).find((one) => /^http:\/\/127\.0\.0\.1:\d+\/$/.test(one.url()));
  if (!page) return missing('no page shows the UI');
  await page.locator('#profile-menu-button').waitFor({ state: 'attached', timeout: ATTACH_MS });
  return page;
}

function pagesOf({ browser }: Launch): Page[] {
  return browser?.contexts().flatMap((context) => context.pages()) ?? [];
}

async function loadSignedHome(page: Page, patience: number) {
  await page.evaluate(() =>
    window.OrvanApi.request('/api/suggestions/retry', { method: 'POST' }).then(() => {}),
  );
  return wait(
    async () => {
      const { remoteConfig } = await page.evaluate(() => window.OrvanApi.json('/api/status'));
      const { source, error } = remoteConfig;
      return SIGNED_SOURCES.includes(source) ? remoteConfig : missing(`${source} ${error ?? ''}`);
    },
    'Backend-signed production Home',
    patience,
  );
}

async function deleteAccount(page: Page): Promise<void> {
  const { deleted } = await page.evaluate(() =>
    window.OrvanApi.json('/api/release/access', { method: 'DELETE' }),
  );
  if (deleted !== true) throw new Error('Synthetic production account deleted');
}

/** Where the build would look for updates. */
async function readReleasedFeed({ resourcesFolder }: InstalledBuild): Promise<string> {
  const { updateUrl } = JSON.parse(await readFile(join(resourcesFolder, 'release-config.json'), 'utf8'));
  return `${updateUrl}`.replace(/\/?$/, '/');
}

async function downloadUpdate(host: RunningHost, page: Page): Promise<void> {
  await host.run(keepFromStartingAgain);
  const { ok } = await page.evaluate(async () => window.orvanBrowser!.checkForUpdates!());
  if (!ok) throw new Error('The candidate feed could not be read.');
  await wait(
    async () => {
      const { status, message } = await host.run(({ host: { areas } }) => areas.installation.updaterState());
      if (status !== 'ready') throw new Error(message);
    },
    'Verified candidate feed download',
    UPDATE_MS,
  );
}

/** Its answer may not come any more. */
async function installUpdate(page: Page): Promise<void> {
  void page.evaluate(() => void window.orvanBrowser!.installUpdate!()).catch(() => {});
}

async function leave({ inspector: link, browser }: Launch): Promise<void> {
  link?.close();
  await browser?.close().catch(() => {});
}

/** Nothing of a launch may stay, and no hosted account of one that went wrong. */
async function tearDown(launch: Launch): Promise<void> {
  const { child, home, isIsolated, hasQuit } = launch;
  if (!hasQuit && isIsolated && home)
    await Promise.race([deleteAccount(home).catch(() => {}), sleep(ACCOUNT_MS, undefined, { ref: false })]);
  await leave(launch);
  if (!hasQuit) await terminate(child);
}

function missing(message: string): never {
  throw new Error(message);
}

// Sent to where they run.

/** In the host: lets a page-automation library see every page, the application's own among them. */
function openAutomation({ shell }: HostModule): Promise<string> {
  const secret = process.getBuiltinModule('node:crypto').randomUUID();
  return shell.automation.open({ port: 0, secret, offers: () => true }).then(({ url }) => url);
}

/** In the host, which leaves that to a parent whom it can tell. */
function keepFromStartingAgain(): void {
  process.send ??= () => true;
}

/** In the UI page. */
async function openTab(url: string): Promise<string> {
  const { open, listPages } = window.orvanBrowser as Required<HostBridge>;
  const { id } = await open({ url });
  const { pages } = await listPages();
  const listed = pages.find((page) => page.url === url);
  if (!id || !listed) throw new Error('The fixture has no tab.');
  return listed.id;
}

/** In the UI page. */
async function countPages(url: string): Promise<number> {
  const { pages } = await (window.orvanBrowser as Required<HostBridge>).listPages();
  return pages.filter((page) => page.url === url).length;
}
