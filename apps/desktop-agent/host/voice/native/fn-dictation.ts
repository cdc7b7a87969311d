// Dictation into any application on macOS: a small program of ours watches for Fn Space and says where the person types.
import { type ChildProcess, spawn } from 'node:child_process';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { DictationSettings, DictationStatus } from '#shared/voice/contract.ts';
import { hostLog } from '../../app/host-log.ts';
import { isFrame, type VoiceAnchor } from '../overlay/placement.ts';
import { createLineReader } from './line-reader.ts';
import type { MacAccess } from './mac-access.ts';

export const VOICE_DICTATION_SHORTCUT_LABEL = 'Fn Space';
const READY_LIMIT_MS = 3_000;
const RESTART_MS = 750;
const RECOVERY_RESTART_MS = 250;

export interface FnDictation {
  readonly dictationAvailable: () => boolean;
  dictationSettings(): Promise<DictationSettings & { readonly ok: true }>;
  /** Tries once more to start the program when it had given up, then tells how it stands. */
  readDictationSettings(): Promise<DictationSettings & { readonly ok: true }>;
  writeDictationEnabled(enabled: unknown): Promise<DictationSettings & { readonly ok: true }>;
  reconcileDictationAvailability(): Promise<DictationSettings & { readonly ok: true }>;
  stopFnShortcutMonitor(): void;
}

export interface FnDictationParts {
  /** False but on macOS, outside its store. */
  readonly crossAppDictationAvailable: boolean;
  readonly program: string;
  readonly macAccess: Pick<MacAccess, 'isTrustedForAccessibility' | 'microphoneStatus'>;
  readonly preference: { read(): boolean; write(enabled: unknown): unknown };
  readonly quitting: () => boolean;
  readonly pressed: (anchor: VoiceAnchor) => void;
  readonly publish: (settings: DictationSettings) => void;
  /** Dictation was switched off or on. */
  readonly changed: (available: boolean) => void;
}

export function createFnDictation(parts: FnDictationParts): FnDictation {
  const { crossAppDictationAvailable, macAccess, preference, quitting } = parts;
  let monitor: ChildProcess | undefined;
  let restartTimer: NodeJS.Timeout | undefined;
  let readyTimer: NodeJS.Timeout | undefined;
  /**
   * Whether the program was started again since the last `ready`: the permission came while the program ran,
   * and it was started again for that.
   */
  let hasRecovered = false;
  let status: DictationStatus = 'off';
  let message = 'Dictation is off.';

  const dictationAvailable = () => crossAppDictationAvailable && preference.read();

  async function dictationSettings() {
    const needsRestart =
      status === 'restart_required' ||
      (status === 'permission_required' && (await macAccess.isTrustedForAccessibility()));
    const asksPermission = status === 'permission_required' ? 'open_accessibility' : null;
    return {
      ok: true,
      available: crossAppDictationAvailable,
      enabled: preference.read(),
      active: status === 'ready',
      status,
      message,
      shortcut: VOICE_DICTATION_SHORTCUT_LABEL,
      recoveryAction: needsRestart ? 'restart' : asksPermission,
    } as const;
  }

  function publishDictationStatus(next: DictationStatus, text: string): void {
    status = next;
    message = text;
    void dictationSettings().then(parts.publish);
  }

  function startFnShortcutMonitor(): void {
    if (!dictationAvailable() || monitor || restartTimer) return;
    void logPermissions();
    publishDictationStatus('starting', 'Starting Fn Space…');
    const started = spawn(parts.program, ['--debug'], { stdio: ['ignore', 'pipe', 'pipe'] });
    monitor = started;
    /**
     * Makes a listener that hears only the present program. What a stopped or replaced one still says means
     * nothing.
     */
    const whileCurrent =
      <Args extends unknown[]>(listener: (...args: Args) => void) =>
      (...args: Args) => {
        if (monitor === started) listener(...args);
      };

    readyTimer = setTimeout(
      whileCurrent(() => {
        if (status === 'ready') return;
        forget();
        started.kill('SIGKILL');
        publishDictationStatus('restarting', 'Fn Space did not start. Retrying…');
        scheduleFnShortcutMonitorRestart();
      }),
      READY_LIMIT_MS,
    );
    started.stdout.setEncoding('utf8').on('data', whileCurrent(createLineReader(readLine)));
    started.stderr.setEncoding('utf8').on('data', whileCurrent(readComplaint));
    started.on(
      'error',
      whileCurrent((error: Error) => {
        forget();
        publishDictationStatus('error', 'Fn Space could not start. Retrying…');
        scheduleFnShortcutMonitorRestart();
        hostLog.warn(`Fn Space could not start: ${errorMessage(error)}`);
      }),
    );
    started.on(
      'exit',
      whileCurrent((code: number | null, signal: string | null) => {
        forget();
        if (quitting() || !dictationAvailable()) return;
        hostLog.warn(`Voice dictation shortcut monitor stopped (${signal || code || 'unknown'}).`);
        // Those wait for the person.
        if (status === 'permission_required' || status === 'restart_required') return;
        publishDictationStatus('restarting', 'Fn Space stopped. Restarting…');
        scheduleFnShortcutMonitorRestart();
      }),
    );
  }

  async function logPermissions(): Promise<void> {
    const accessibility = await macAccess.isTrustedForAccessibility();
    const microphone = await macAccess.microphoneStatus();
    hostLog.info(`Permission status: accessibility=${accessibility} microphone=${microphone}`);
  }

  function readLine(line: string): void {
    if (line.startsWith('key=')) hostLog.detail(line);
    if (line === 'ready') {
      clearTimeout(readyTimer);
      hasRecovered = false;
      hostLog.info('Fn Space is ready.');
      publishDictationStatus('ready', 'Fn Space is ready');
    }
    const press = parseFnShortcutEvent(line);
    if (press && dictationAvailable()) parts.pressed(press);
  }

  function readComplaint(piece: string): void {
    const text = piece.trim();
    if (!text) return;
    hostLog.warn(`Fn shortcut monitor: ${text}`);
    if (text.includes('accessibility-permission-required')) void recoverPermission();
  }

  async function recoverPermission(): Promise<void> {
    clearTimeout(readyTimer);
    const asked = monitor;
    const isTrusted = await macAccess.isTrustedForAccessibility();
    if (monitor !== asked) return;
    if (!isTrusted)
      return publishDictationStatus('permission_required', 'Allow Accessibility access to use Fn Space');
    if (hasRecovered)
      return publishDictationStatus(
        'restart_required',
        `Accessibility is on. Restart ${BRAND_NAME} to finish enabling Fn Space.`,
      );
    hasRecovered = true;
    publishDictationStatus('restarting', 'Accessibility is on. Finishing Fn Space setup…');
    stopFnShortcutMonitor();
    scheduleFnShortcutMonitorRestart(RECOVERY_RESTART_MS);
  }

  function scheduleFnShortcutMonitorRestart(delay = RESTART_MS): void {
    if (quitting() || !dictationAvailable() || restartTimer) return;
    restartTimer = setTimeout(() => {
      restartTimer = undefined;
      startFnShortcutMonitor();
    }, delay);
  }

  function forget(): void {
    monitor = undefined;
    clearTimeout(readyTimer);
  }

  function stopFnShortcutMonitor(): void {
    clearTimeout(restartTimer);
    restartTimer = undefined;
    const stopped = monitor;
    forget();
    if (stopped && !stopped.killed) stopped.kill();
  }

  function reconcileDictationAvailability() {
    const available = dictationAvailable();
    if (available) startFnShortcutMonitor();
    else {
      stopFnShortcutMonitor();
      hasRecovered = false;
      publishDictationStatus('off', 'Dictation is off');
    }
    parts.changed(available);
    return dictationSettings();
  }

  return Object.freeze<FnDictation>({
    dictationAvailable,
    dictationSettings,
    readDictationSettings() {
      if (status !== 'restart_required') startFnShortcutMonitor();
      return dictationSettings();
    },
    writeDictationEnabled(enabled) {
      preference.write(enabled);
      return reconcileDictationAvailability();
    },
    reconcileDictationAvailability,
    stopFnShortcutMonitor,
  });
}

/** Reads a line of the program: `fn-space`, and after a tab perhaps where the field and its caret are on the screen. */
export function parseFnShortcutEvent(line: string) {
  const [name, text = '{}', ...more] = line.split('\t');
  if (name !== 'fn-space') return undefined;
  const frames: unknown = parseJson([text, ...more].join('\t'));
  if (frames === undefined) return undefined;
  return {
    type: 'fn-space',
    inputFrame: frameIn(frames, 'inputFrame'),
    caretFrame: frameIn(frames, 'caretFrame'),
  } as const satisfies VoiceAnchor & { type: string };
}

function frameIn(record: unknown, name: string) {
  const frame: unknown = typeof record === 'object' && record !== null ? Reflect.get(record, name) : null;
  if (!isFrame(frame)) return null;
  const { x, y, width, height } = frame;
  return { x, y, width, height };
}
