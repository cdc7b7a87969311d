/*
 * Launches an installed build, brings it to an open Home, lets a caller's check work with it, and
 * ends it. `run` owns the process and the inspector connection and releases both however the check
 * ends, while `openHome` does the waiting that turns a bare host into a `RunningBuild`. The
 * functions at the end are evaluated in the page, so they reach only page globals and the
 * arguments passed along. A `RunningBuild` is usable only until the check returns, because the
 * build is then asked to quit.
 */
import { findFreePort } from '#common/network/free-port.ts';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import {
  askToQuit,
  type HostIdentity,
  type RunningHost,
  readIdentity,
  runningHost,
  untilReady,
} from '../harness/host.ts';
import { type Inspector, inspector } from '../harness/inspector.ts';
import { launchBuild, quitNormally, terminate } from '../harness/launch.ts';
import { wait } from '../harness/wait.ts';
import {
  findOwnedWindow,
  removeAnonymousAccount,
  type WindowPage,
  windowPage,
} from '../harness/window-page.ts';
import { type WindowsDriver, withSlashes } from './driver.ts';
import { closeAllWindows, readCommandLine, whilePainting } from './host-operations.ts';

export interface Launch {
  /** Names the launch in the evidence. */
  readonly label: string;
  /**
   * The running build must report exactly this version, or the launch fails before Home is opened.
   */
  readonly version: string;
  /** An address on its command line. */
  readonly url?: string;
  /** How it is ended; by a plain quit unless told. */
  readonly end?: 'close-windows';
  readonly quitTimeoutMessage?: string;
}

/** An installed build whose Home is open, and which the hosted service knows. */
export interface RunningBuild {
  readonly host: RunningHost;
  readonly identity: HostIdentity;
  readonly windowId: number;
  readonly page: WindowPage;
  listPages(): Promise<readonly PageListEntry[]>;
}

const HOME_TAB = '[data-open-browser-page="__orvanta_home__"]';
const SIGNED_SOURCES: readonly string[] = ['backend', 'cache', 'validated_cache'];

/** Starts the installed build, lets `check` try it, and ends it like a person would: it must quit without an error. */
export async function run(
  driver: WindowsDriver,
  launch: Launch,
  check: (running: RunningBuild) => Promise<void>,
): Promise<void> {
  const { release, evidence } = driver;
  const { limits } = release;
  const build = release.system.installed(release.installedFolder);
  const inspectorPort = await findFreePort();
  const debuggingPort = await findFreePort();
  // The two variables come after `release.env` in the spread, so they win over entries of the same
  // name there.
  const child = launchBuild(build, {
    inspectorPort,
    debuggingPort,
    env: { ...release.env, ORVAN_RELEASE_CHANNEL: 'test', ORVAN_E2E_BACKGROUND: '1' },
    switches: ['--remote-debugging-address=127.0.0.1', `--remote-debugging-port=${debuggingPort}`],
    url: launch.url,
  });
  let connection: Inspector | undefined;
  // Turns true only after the quit has succeeded, so a failure at any earlier point is recorded as
  // a launch without a normal quit.
  let hasQuit = false;
  try {
    if ((await release.system.sessionOf(child.pid ?? 0)) !== driver.session)
      throw new Error('The build runs in another session than the driver');
    // A host that hangs answers nothing, and must fail like one that answers wrongly.
    connection = await inspector(inspectorPort, { timeoutMs: limits.step, commandTimeoutMs: limits.home });
    const host = await runningHost(connection, build, limits.step);
    await check(await openHome(driver, launch, host));
    await quitNormally(
      child,
      {
        // Closing the windows sends no quit request: the application has to end by itself once the
        // last one is gone.
        ask: () => (launch.end === 'close-windows' ? closeAllWindows(host) : askToQuit(host)),
        leave: connection.close,
      },
      limits.quit,
      launch.quitTimeoutMessage ?? 'Packaged normal quit timed out',
    );
    hasQuit = true;
  } finally {
    // The connection is still undefined when the session check or the connecting has failed.
    connection?.close();
    await terminate(child);
    // A launch whose check passed but whose quit failed may thus have two entries with the same
    // label.
    if (!hasQuit) evidence.runs.push({ label: launch.label, normalQuit: false });
    await driver.saveEvidence();
  }
}

/**
 * Goes from cheap checks to slow ones: the host is ready, its identity fits, the window exists,
 * the page has its bridges, and only then is Home used. The catalog and the policy are read last,
 * with the longer limit because they need the hosted service.
 */
async function openHome(driver: WindowsDriver, launch: Launch, host: RunningHost): Promise<RunningBuild> {
  const { limits, say } = driver.release;
  const { step, home } = limits;
  await wait(() => untilReady(host), 'Packaged app ready', step);
  const identity = await readIdentity(host);
  // Comes before anything is clicked, so a wrong version or a foreign data folder stops the launch
  // early.
  checkIdentity(identity, launch.version, driver.isolatedHome);

  const windowId = await wait(() => findOwnedWindow(host), 'Owned packaged shell window', step);
  const page = windowPage(host, windowId);
  // Asks the page anew on each call, so callers that poll see tabs that were opened in the
  // meantime.
  const listPages = async () => {
    const { pages } = await page.evaluate(() => window.orvanBrowser!.listPages!());
    return pages;
  };
  await page.waitForFunction(
    (homeTab) => Boolean(window.__orvanApiBridge && window.orvanBrowser && document.querySelector(homeTab)),
    HOME_TAB,
    { timeout: home },
  );
  const diagnostic = await wait(() => page.evaluate(describeStart), 'Startup diagnostic', step);
  say(`Packaged startup diagnostic: ${JSON.stringify(diagnostic)}`);

  await whilePainting(host, async () => {
    if (launch.url) {
      say(`Cold-start argv: ${JSON.stringify(await readCommandLine(host))}`);
      // Counted before the welcome is finished and Home is clicked, which shows that the link
      // needed no interaction to open.
      await opensOnce(listPages, launch.url, 'Cold URL before Home interaction', home);
    }
    await page.evaluate(finishWelcome);
    await page.locator(HOME_TAB).first().click({ timeout: step });
  });
  await wait(() => page.evaluate(checkCatalog), 'Production Home catalog', home);
  // The list goes along as an argument because the function cannot see this module's constants
  // from inside the page.
  await wait(() => page.evaluate(checkPolicy, SIGNED_SOURCES), 'Signed production policy', home);
  return { host, identity, windowId, page, listPages };
}

function checkIdentity(
  { packaged, version, appData, userData }: HostIdentity,
  expected: string,
  home: string,
): void {
  if (!packaged) throw new Error('The build does not know that it is packaged');
  if (version !== expected) throw new Error(`The build is version ${version}, not ${expected}`);
  for (const folder of [appData, userData])
    if (!withSlashes(folder).toLowerCase().startsWith(`${home.toLowerCase()}/`))
      throw new Error(`The build keeps its data outside of the account's home, in ${folder}`);
}

/** An address that has been opened twice stays so: there is nothing to wait for. */
export async function opensOnce(
  listPages: RunningBuild['listPages'],
  url: string,
  label: string,
  timeoutMs: number,
): Promise<void> {
  // No match throws, with the listed pages as the message, so the wait can go on. Any match ends
  // the wait with its count, and a count of 2 then fails outside of it at once.
  const check = async () => {
    const pages = await listPages();
    const found = pages.filter((page) => page.url === url);
    if (found.length === 0) throw new Error(JSON.stringify(pages));
    return found.length;
  };
  const count = await wait(check, label, timeoutMs);
  if (count > 1) throw new Error(`${label}: opened ${count} times`);
}

/** Leaves no account behind that a launch has made, and never touches a person's. */
export async function deleteFixtureAccount(
  { release }: WindowsDriver,
  { page }: RunningBuild,
  { detailed }: { readonly detailed: boolean },
): Promise<void> {
  const found = await page.evaluate(removeAnonymousAccount, { detailed });
  if (detailed) release.say(`Prior fixture cleanup flags: ${JSON.stringify(found)}`);
  // Both flags are needed: an account that is not anonymous fails the launch, and so does one that
  // was not deleted.
  if (!found.anonymous || !found.deleted)
    throw new Error(`The fixture account was not deleted: ${JSON.stringify(found)}`);
}

// These run in the page.

async function describeStart(): Promise<object> {
  const { remoteConfig } = await window.OrvanApi.json('/api/status');
  const isVisible = (element: Element) => {
    const { width, height } = element.getBoundingClientRect();
    return width > 0 && height > 0;
  };
  // Describes the screen for the log only: buttons without an area are left out, and the number
  // and length of the texts are capped to keep the line short.
  const buttons = [...document.querySelectorAll('button')]
    .filter(isVisible)
    .slice(0, 30)
    .map((button) => button.textContent.trim().slice(0, 80));
  return { remoteConfig, buttons };
}

/**
 * Does nothing when the welcome is not on the page, so launches after the first can call it as
 * well.
 */
function finishWelcome(): void {
  const detail = { skipGuidedTour: true };
  document
    .querySelector('#onboarding-welcome')
    ?.dispatchEvent(new CustomEvent('capability-carousel:finish', { bubbles: true, detail }));
}

async function checkCatalog(): Promise<void> {
  const { agents } = await window.OrvanApi.json('/api/agents');
  if (agents.length === 0) throw new Error('It is empty');
}

/**
 * A policy from a cache counts as well as a fresh one; a source outside the list throws with its
 * name, so the failure tells what was used instead.
 */
async function checkPolicy(signedSources: readonly string[]): Promise<void> {
  const { remoteConfig } = await window.OrvanApi.json('/api/status');
  if (!signedSources.includes(remoteConfig.source)) throw new Error(`Its source is ${remoteConfig.source}`);
}
