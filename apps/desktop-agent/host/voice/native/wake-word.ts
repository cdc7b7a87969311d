// Starting a question by a spoken phrase on macOS: a program of ours listens on this computer, and writes what it hears
// into a file of its own.
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, unwatchFile, watchFile } from 'node:fs';
import { mkdir, open, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { brand } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { WakeWordSettings, WakeWordStatus } from '#shared/voice/contract.ts';
import { hostLog } from '../../app/host-log.ts';
import { createLineReader } from './line-reader.ts';

export const WAKE_WORD_PHRASES: readonly string[] = Object.freeze([...brand.wakePhrases]);
export const WAKE_WORD_LABEL = WAKE_WORD_PHRASES.join(' or ');

const READ_EVERY_MS = 100;
const PROBE_EVERY_MS = 1_000;
const START_LIMIT_MS = 5_000;
const RESTART_MS = 2_000;
const LONGEST_COMMAND = 2000;
const LAUNCHER = '/usr/bin/open';

export interface WakeWord {
  wakeWordSettings(): WakeWordSettings & { readonly ok: true };
  writeWakeWordEnabled(enabled: unknown): WakeWordSettings & { readonly ok: true };
  reconcileWakeWordAvailability(): WakeWordSettings & { readonly ok: true };
  stopWakeWordMonitor(next?: { readonly nextStatus: WakeWordStatus; readonly message: string }): void;
  publishWakeWordStatus(status: WakeWordStatus, message: string): WakeWordSettings & { readonly ok: true };
}

export interface WakeWordParts {
  /** False but on macOS, outside its store. */
  readonly wakeWordPlatformAvailable: boolean;
  /** The listener's application bundle. */
  readonly bundle: string;
  readonly launcher?: string;
  /** For the files that the listener writes. */
  readonly folder: string;
  readonly locale: string;
  readonly preference: { read(): boolean; write(enabled: unknown): unknown };
  /** Nothing is open or runs in the overlay, and its page is there. */
  readonly overlay: {
    readonly ready: () => boolean;
    readonly busy: () => boolean;
    readonly load: () => Promise<unknown>;
  };
  readonly quitting: () => boolean;
  /** Settles when the question has begun, or could not. */
  readonly heard: (command: string) => Promise<void>;
  readonly publish: (settings: WakeWordSettings) => void;
}

/** One launch of the listener. */
interface Listener {
  readonly file: string;
  readonly read: (text: string) => void;
  launcher?: ChildProcess;
  launchTimer?: NodeJS.Timeout;
  probe?: NodeJS.Timeout;
  pid?: number;
  offset: number;
}

/** What the listener reports of itself. */
const REPORTS: Readonly<Record<string, readonly [WakeWordStatus, string]>> = {
  'status:requesting-permission': [
    'permission',
    `Allow microphone and speech recognition access to enable ${WAKE_WORD_LABEL}.`,
  ],
  'status:permission-denied': [
    'permission-denied',
    'Microphone or speech recognition permission is off. Enable it in System Settings.',
  ],
  'status:unavailable': [
    'unavailable',
    `On-device recognition for ${WAKE_WORD_LABEL} is unavailable on this Mac.`,
  ],
  'status:microphone-unavailable': [
    'unavailable',
    `No usable microphone is available for ${WAKE_WORD_LABEL}.`,
  ],
  'status:error': ['error', `${WAKE_WORD_LABEL} could not start its local listener.`],
};

export function createWakeWord(parts: WakeWordParts): WakeWord {
  const { overlay, preference, quitting } = parts;
  const executable = join(parts.bundle, 'Contents/MacOS/orvan-wake-listener');
  let current: Listener | undefined;
  let restartTimer: NodeJS.Timeout | undefined;
  let isActivating = false;
  let status: WakeWordStatus = 'off';
  let message = 'Wake word is off.';

  const isAvailable = () => parts.wakeWordPlatformAvailable && existsSync(executable);
  const canListenForWakeWord = () =>
    parts.wakeWordPlatformAvailable &&
    preference.read() &&
    overlay.ready() &&
    !overlay.busy() &&
    !isActivating &&
    !quitting();

  function wakeWordSettings() {
    return {
      ok: true,
      available: isAvailable(),
      enabled: preference.read(),
      phrase: WAKE_WORD_PHRASES[0] ?? '',
      phrases: WAKE_WORD_PHRASES,
      localOnly: true,
      status,
      message,
    } as const;
  }

  function publishWakeWordStatus(next: WakeWordStatus, text: string) {
    status = next;
    message = text;
    const settings = wakeWordSettings();
    parts.publish(settings);
    return settings;
  }

  function stopWakeWordMonitor(next?: {
    readonly nextStatus: WakeWordStatus;
    readonly message: string;
  }): void {
    clearTimeout(restartTimer);
    const stopped = current;
    current = undefined;
    if (stopped) dispose(stopped, { terminate: true });
    if (next) publishWakeWordStatus(next.nextStatus, next.message);
  }

  function reconcileWakeWordAvailability() {
    const stop = (nextStatus: WakeWordStatus, text: string) =>
      stopWakeWordMonitor({ nextStatus, message: text });
    if (!preference.read()) stop('off', 'Wake word is off.');
    else if (!isAvailable())
      stop('unavailable', `The local ${WAKE_WORD_LABEL} listener is unavailable in this build.`);
    else if (!overlay.ready() && !quitting()) {
      stop('paused', 'Starting Voice Assistant…');
      // Its page reconciles again when it is there.
      overlay
        .load()
        .catch(() =>
          publishWakeWordStatus('unavailable', 'Voice Assistant could not open. Toggle wake word to retry.'),
        );
    } else if (!canListenForWakeWord())
      stop('paused', 'Wake word is paused while Voice Assistant is active.');
    else startWakeWordMonitor();
    return wakeWordSettings();
  }

  function startWakeWordMonitor(): void {
    if (current || !canListenForWakeWord()) return;
    if (!isAvailable()) {
      publishWakeWordStatus(
        'unavailable',
        `The local ${WAKE_WORD_LABEL} listener is not included in this build.`,
      );
      return;
    }
    publishWakeWordStatus('starting', `Starting the local ${WAKE_WORD_LABEL} listener…`);
    const listener: Listener = {
      file: join(parts.folder, `${process.pid}-${Date.now()}.log`),
      read: createLineReader((line) => {
        if (current === listener && line.trim()) handleLine(listener, line.trim());
      }),
      offset: 0,
    };
    current = listener;
    launch(listener).catch((error) => stoppedByItself(listener, errorMessage(error)));
  }

  async function launch(listener: Listener): Promise<void> {
    const { file } = listener;
    await mkdir(parts.folder, { recursive: true, mode: 0o700 });
    await (await open(file, 'wx', 0o600)).close();
    if (current !== listener) return rm(file, { force: true });
    watchFile(file, { interval: READ_EVERY_MS }, () => void readReports(listener));
    const output = ['-g', '-n', '-o', file, '--stderr', file, parts.bundle];
    const own = ['--args', '--locale', parts.locale, '--control-file', file];
    const launcher = spawn(parts.launcher ?? LAUNCHER, [...output, ...own], {
      stdio: ['ignore', 'ignore', 'pipe'],
    });
    listener.launcher = launcher;
    launcher.stderr.setEncoding('utf8').on('data', (piece: string) => {
      if (piece.trim()) hostLog.warn(`Wake word launcher: ${piece.trim()}`);
    });
    launcher.on('error', (error) => stoppedByItself(listener, errorMessage(error)));
    launcher.on('exit', (code) => {
      if (code) stoppedByItself(listener, `Launch Services exited with code ${code}.`);
    });
    listener.launchTimer = setTimeout(
      () => stoppedByItself(listener, 'The helper did not start in time.'),
      START_LIMIT_MS,
    ).unref();
  }

  async function readReports(listener: Listener): Promise<void> {
    const text = await readFile(listener.file, 'utf8').catch(() => undefined);
    if (text === undefined || current !== listener) return;
    const news = text.slice(text.length < listener.offset ? 0 : listener.offset);
    listener.offset = text.length;
    listener.read(news);
  }

  function handleLine(listener: Listener, line: string): void {
    const report = REPORTS[line];
    if (report) publishWakeWordStatus(...report);
    const [, pid] = /^status:pid:(\d+)$/.exec(line) ?? [];
    if (Number(pid) > 0) watchProcess(listener, Number(pid));
    const [, locale] = /^status:listening:(.*)$/.exec(line) ?? [];
    if (locale !== undefined)
      publishWakeWordStatus(
        'listening',
        `Listening locally for ${WAKE_WORD_LABEL}${locale ? ` · ${locale}` : ''}.`,
      );
    const [, command] = /^wake-command:(.*)$/.exec(line) ?? [];
    if (line === 'wake') void activateWakeWord('');
    else if (command !== undefined) void activateWakeWord(Buffer.from(command, 'base64').toString('utf8'));
  }

  function watchProcess(listener: Listener, pid: number): void {
    listener.pid = pid;
    clearTimeout(listener.launchTimer);
    clearInterval(listener.probe);
    listener.probe = setInterval(() => {
      if (!isAlive(pid)) stoppedByItself(listener);
    }, PROBE_EVERY_MS).unref();
  }

  async function activateWakeWord(command: string): Promise<void> {
    if (!canListenForWakeWord()) return;
    isActivating = true;
    stopWakeWordMonitor({
      nextStatus: 'activating',
      message: 'Wake phrase heard. Starting Voice Assistant…',
    });
    await parts.heard(command.trim().slice(0, LONGEST_COMMAND)).catch(() => {});
    isActivating = false;
    // Otherwise the end of the question does it.
    if (!overlay.busy()) reconcileWakeWordAvailability();
  }

  function stoppedByItself(listener: Listener, detail?: string): void {
    if (current !== listener) return;
    current = undefined;
    dispose(listener, { terminate: false });
    if (!canListenForWakeWord()) return;
    if (detail) hostLog.warn(`Wake word listener: ${detail}`);
    publishWakeWordStatus('error', `The local ${WAKE_WORD_LABEL} listener stopped. Restarting…`);
    clearTimeout(restartTimer);
    restartTimer = setTimeout(startWakeWordMonitor, RESTART_MS).unref();
  }

  return Object.freeze<WakeWord>({
    wakeWordSettings,
    writeWakeWordEnabled(enabled) {
      preference.write(enabled);
      return reconcileWakeWordAvailability();
    },
    reconcileWakeWordAvailability,
    stopWakeWordMonitor,
    publishWakeWordStatus,
  });
}

function dispose(listener: Listener, { terminate }: { readonly terminate: boolean }): void {
  clearTimeout(listener.launchTimer);
  clearInterval(listener.probe);
  unwatchFile(listener.file);
  if (terminate && listener.pid !== undefined) end(listener.pid);
  listener.launcher?.kill();
  rm(listener.file, { force: true }).catch(() => {});
}

function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}

function end(pid: number): void {
  try {
    process.kill(pid);
  } catch {
    // It has ended by itself.
  }
}
