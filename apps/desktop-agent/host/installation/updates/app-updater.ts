import { errorMessage } from '#shared/coded-error.ts';
import type { UpdaterState } from '#shared/installation/contract.ts';
import { validVersion } from '#shared/installation/update-feed.ts';
import { hostLog } from '../../app/host-log.ts';
import type { UpdateConfiguration, UpdateManager } from './update-configuration.ts';

/** Looks for updates, downloads what it finds by itself, and installs it when told to. */
export interface UpdateClient {
  listen(listener: (notice: UpdateNotice) => void): void;
  /** Settles when the feed has answered; the download goes on. */
  checkForUpdates(): Promise<void>;
  /** Ends the application and starts the new version. Fails while this one still runs. */
  quitAndInstall(): Promise<void>;
}

export type UpdateNotice =
  | { readonly type: 'checking' }
  | { readonly type: 'current' }
  | { readonly type: 'available'; readonly version: string }
  | { readonly type: 'downloaded'; readonly version: string }
  | { readonly type: 'progress'; readonly percent: number }
  | { readonly type: 'error'; readonly error: unknown };

type UpdateResult = { readonly ok: boolean; readonly state: UpdaterState };

/** Keeps this installation current, and tells in one record how things stand. */
export interface AppUpdater {
  /** Checks soon, and then every few hours. */
  start(): UpdaterState;
  /** Callers who come while a check runs share it. */
  check(): Promise<UpdateResult>;
  /** Only a ready update can be installed. The application ends when this works. */
  install(): Promise<UpdateResult>;
  /** Ends the automatic checks; what runs goes on. */
  stop(): void;
  getState(): UpdaterState;
}

const DEFAULT_INITIAL_CHECK_DELAY_MS = 15_000;
const DEFAULT_CHECK_INTERVAL_MS = 6 * 3600 * 1000;
const ATTEMPTS = 2;

const MANAGED: Readonly<Record<UpdateManager, string>> = {
  'microsoft-store': 'Updates are installed through the Microsoft Store.',
  'mac-app-store': 'Updates are installed through the Mac App Store.',
  packages: 'Updates are installed through your system’s package manager.',
  administrator: 'Updates are installed by the administrator of this computer.',
};

export function createAppUpdaterController(options: {
  /** Names the application in what the person reads. */
  readonly name: string;
  readonly configuration: UpdateConfiguration | null;
  /** Whoever installs updates in this application's place. */
  readonly manager: UpdateManager | null;
  /** Called once, and only when there is a configuration. */
  readonly createUpdater: (configuration: UpdateConfiguration) => UpdateClient;
  readonly onStatus?: (state: UpdaterState) => void;
  /** Stops everything that the application runs. When it fails, nothing is installed. */
  readonly beforeInstall?: (update: { readonly targetVersion: string | null }) => Promise<void>;
  readonly afterInstallFailure?: (error: unknown) => Promise<void>;
  readonly logger?: Pick<typeof hostLog, 'warn' | 'error'>;
  readonly initialCheckDelayMs?: number;
  readonly checkIntervalMs?: number;
}): AppUpdater {
  const { name, configuration, manager, onStatus, logger = hostLog } = options;
  const { initialCheckDelayMs = DEFAULT_INITIAL_CHECK_DELAY_MS } = options;
  const { checkIntervalMs = DEFAULT_CHECK_INTERVAL_MS } = options;

  let state = stateWith(firstState());
  /** The update that is ready. A trouble with a later check does not take it away. */
  let readyState: UpdaterState | null = null;
  let client: UpdateClient | undefined;
  let pendingCheck: Promise<UpdateResult> | undefined;
  let isRetryAhead = false;
  let hasRecovered = false;
  let timers: NodeJS.Timeout[] = [];

  function firstState(): Pick<UpdaterState, 'status' | 'message'> {
    if (manager) return { status: 'managed', message: MANAGED[manager] };
    return configuration
      ? { status: 'idle', message: 'Updates are checked automatically.' }
      : { status: 'unavailable', message: 'Automatic updates are available in signed production builds.' };
  }

  function stateWith(members: Partial<UpdaterState> & Pick<UpdaterState, 'status' | 'message'>) {
    const nothing = { availableVersion: null, progressPercent: null };
    return Object.freeze<UpdaterState>({ enabled: configuration !== null, ...nothing, ...members });
  }

  function publish(members: Parameters<typeof stateWith>[0]): void {
    state = stateWith(members);
    onStatus?.(state);
  }

  function publishReady(availableVersion: string | null, message: string): void {
    publish({ status: 'ready', message, availableVersion, progressPercent: 100 });
    readyState = state;
  }

  function publishFailure(): void {
    if (readyState) publish(readyState);
    else if (state.status !== 'error')
      publish({ status: 'error', message: 'Update check unavailable. We’ll retry automatically.' });
  }

  function hear(notice: UpdateNotice): void {
    // A check that ran already changes nothing any more.
    if (state.status === 'installing' && notice.type !== 'error') return;
    if (notice.type === 'checking') publish({ status: 'checking', message: 'Checking for updates…' });
    else if (notice.type === 'current') hearNothingNew();
    else if (notice.type === 'available') hearVersion(notice.version);
    else if (notice.type === 'progress') hearProgress(notice.percent);
    else if (notice.type === 'downloaded') hearDownloaded(notice.version);
    else hearError(notice.error);
  }

  function hearNothingNew(): void {
    readyState = null;
    publish({ status: 'current', message: `${name} is up to date.` });
  }

  function hearVersion(given: string): void {
    const version = validVersion(given);
    const message = version ? `Downloading ${name} ${version}…` : 'Downloading the update…';
    publish({ status: 'downloading', message, availableVersion: version || null });
  }

  function hearProgress(percent: number): void {
    const progressPercent = Number.isFinite(percent) ? Math.round(Math.min(100, Math.max(0, percent))) : null;
    const message =
      progressPercent === null ? 'Downloading the update…' : `Downloading update… ${progressPercent}%`;
    publish({
      status: 'downloading',
      message,
      availableVersion: state.availableVersion,
      progressPercent,
    });
  }

  function hearDownloaded(given: string): void {
    const version = validVersion(given) || state.availableVersion;
    publishReady(version, `${version ? `${name} ${version}` : 'The update'} is ready to install.`);
  }

  function hearError(error: unknown): void {
    if (state.status === 'installing') void recoverInstallFailure(error);
    logger.error(`Update error: ${loggedError(error)}`);
    if (!isRetryAhead) publishFailure();
  }

  function updateClient(to: UpdateConfiguration): UpdateClient {
    if (!client) {
      client = options.createUpdater(to);
      client.listen(hear);
    }
    return client;
  }

  async function runCheck(feed: UpdateConfiguration): Promise<UpdateResult> {
    hear({ type: 'checking' });
    for (let attempt = 1; ; attempt++) {
      isRetryAhead = attempt < ATTEMPTS;
      try {
        await updateClient(feed).checkForUpdates();
        isRetryAhead = false;
        return { ok: true, state };
      } catch (error) {
        if (isRetryAhead) {
          logger.warn(`Update check will retry after a temporary failure: ${loggedError(error)}`);
          continue;
        }
        logger.error(`Update check failed: ${loggedError(error)}`);
        if (state.status !== 'installing') publishFailure();
        return { ok: false, state };
      }
    }
  }

  async function check(): Promise<UpdateResult> {
    if (!configuration || state.status === 'installing') return { ok: false, state };
    pendingCheck ??= runCheck(configuration).finally(() => {
      pendingCheck = undefined;
    });
    return pendingCheck;
  }

  async function install(): Promise<UpdateResult> {
    if (!client || state.status !== 'ready') return { ok: false, state };
    const { availableVersion } = state;
    hasRecovered = false;
    readyState = null;
    const message = 'Restarting to install the update…';
    publish({ status: 'installing', message, availableVersion, progressPercent: 100 });
    try {
      await options.beforeInstall?.({ targetVersion: availableVersion });
      await client.quitAndInstall();
      return { ok: true, state };
    } catch (error) {
      logger.error(`Update install failed: ${loggedError(error)}`);
      publishReady(availableVersion, `The update is ready. Restart ${name} to try again.`);
      await recoverInstallFailure(error);
      return { ok: false, state };
    }
  }

  /** Deals with an update that could not be installed: once for each attempt, whoever notices first. */
  async function recoverInstallFailure(error: unknown): Promise<void> {
    if (hasRecovered) return;
    hasRecovered = true;
    try {
      await options.afterInstallFailure?.(error);
    } catch (failure) {
      logger.error(`Update recovery failed: ${loggedError(failure)}`);
    }
  }

  function start(): UpdaterState {
    if (!configuration || timers.length > 0) return state;
    const checkNow = () => void check();
    timers = [setTimeout(checkNow, initialCheckDelayMs), setInterval(checkNow, checkIntervalMs)];
    for (const timer of timers) timer.unref();
    return state;
  }

  function stop(): void {
    for (const timer of timers) clearTimeout(timer);
    timers = [];
  }

  return Object.freeze({ start, check, install, stop, getState: () => state });
}

/** An error for the log, without the feed's address. */
function loggedError(error: unknown): string {
  const text = errorMessage(error) || String(error ?? '') || 'unknown error';
  return text.replace(/https?:\/\/[^\s)\]}]*/g, '[update-url]').slice(0, 500);
}
