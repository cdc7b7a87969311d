// Questions and dictations in the voice overlay: what starts them, what a second press means, and how they end.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import {
  type ShortcutDictationMessage,
  VOICE_OVERLAY_EVENTS,
  type VoiceMode,
  type VoiceOverlayLayout,
  type VoiceOverlayState,
} from '#shared/voice/overlay.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../../app/host-log.ts';
import type { WakeWord } from '../native/wake-word.ts';
import type { PageField, VoiceDictationTarget } from '../target/dictation-target.ts';
import type { VoiceOrigin } from './origin.ts';
import type { OverlayWindow } from './overlay-window.ts';
import { type VoiceAnchor, type VoicePlacement, voiceShortcutFocusPoint } from './placement.ts';

const LONGEST_COMMAND = 2000;

export interface VoiceTrigger {
  readonly anchor?: VoiceAnchor | undefined;
  /** Click the field before the text is inserted. True unless told otherwise. */
  readonly restoreFocus?: boolean;
  /** A field of a web page in one of our own tabs. */
  readonly fieldTarget?: PageField;
  /** What was asked already, together with the wake phrase. */
  readonly command?: string;
}

export interface VoiceSessions {
  triggerVoiceShortcut(mode: VoiceMode, trigger?: VoiceTrigger): Promise<void>;
  triggerVoiceAskShortcut(trigger?: VoiceTrigger): Promise<void>;
  finishVoiceDictationShortcut(options?: { readonly hide?: boolean }): Promise<void>;
  /** Ends a dictation, but no question. */
  cancelDictation(): void;
  setVoiceOverlayExpanded(
    expanded: boolean,
    options?: { readonly preserveShortcut?: boolean },
  ): Promise<OverlayAnswer>;
  setVoiceOverlayLayout(layout: VoiceOverlayLayout): Promise<OverlayAnswer>;
  toggleVoiceOverlayVisibility(): Promise<unknown>;
  /** Gets the overlay out of the way of the application that is about to get keys. */
  stepAside(): Promise<void>;
  voiceOverlayState(): VoiceOverlayState;
  pushState(): void;
  readonly target: VoiceDictationTarget | undefined;
  readonly isExpanded: boolean;
  /** A question or dictation runs or is about to. */
  readonly isActive: boolean;
  readonly isStarting: boolean;
  /** Of what runs or is about to. */
  readonly mode: VoiceMode | undefined;
  /** For the window's events. */
  readonly overlayLostFocus: () => void;
  readonly overlayClosed: () => void;
}

export type OverlayAnswer =
  ({ readonly ok: true } & VoiceOverlayState) | { readonly ok: false; readonly error?: string };

export interface SessionParts {
  readonly overlay: () => OverlayWindow;
  readonly placement: VoicePlacement;
  readonly origin: VoiceOrigin;
  readonly wakeWord: () => WakeWord;
  readonly dictationAvailable: () => boolean;
  readonly captureVoiceOverlayTarget: () => Promise<VoiceDictationTarget | undefined>;
  readonly refreshTray: () => void;
  readonly quitting: () => boolean;
}

export function createVoiceSessions(parts: SessionParts): VoiceSessions {
  const { placement, origin, wakeWord, refreshTray, quitting } = parts;
  let expanded = false;
  let layout: VoiceOverlayLayout = 'ready';
  let target: VoiceDictationTarget | undefined;
  let active = false;
  let starting = false;
  let mode: VoiceMode | undefined;

  const liveWindow = () => parts.overlay().current;

  function voiceOverlayState(): VoiceOverlayState {
    return {
      expanded,
      layout,
      shortcutActive: active,
      targetName: target?.name ?? null,
      canDictate: parts.dictationAvailable() && target !== undefined,
      wakeWord: wakeWord().wakeWordSettings(),
    };
  }

  function pushState(): void {
    liveWindow()?.page.send(VOICE_OVERLAY_EVENTS.state, voiceOverlayState());
  }

  function pushShortcut(message: ShortcutDictationMessage): void {
    liveWindow()?.page.send(VOICE_OVERLAY_EVENTS.shortcut, message);
  }

  function resetVoiceShortcutState(): void {
    active = false;
    starting = false;
    mode = undefined;
  }

  async function triggerVoiceShortcut(wanted: VoiceMode, trigger: VoiceTrigger = {}): Promise<void> {
    if (quitting()) return;
    const { ready } = parts.overlay();
    hostLog.detail(`Voice shortcut: mode=${wanted} ready=${ready} active=${active} starting=${starting}`);
    if (starting) return;
    if (active) return pressAgain(wanted);
    origin.rememberVoiceOriginWindow();
    wakeWord().stopWakeWordMonitor({
      nextStatus: 'paused',
      message: 'Wake word is paused while Voice Assistant is active.',
    });
    starting = true;
    mode = wanted;
    try {
      await start(wanted, trigger);
    } catch (error) {
      resetVoiceShortcutState();
      wakeWord().publishWakeWordStatus(
        'unavailable',
        'Voice Assistant could not open. Try the shortcut again.',
      );
      hostLog.error(`Voice Assistant could not open: ${errorMessage(error)}`);
    } finally {
      starting = false;
    }
  }

  /** Deals with another press while something runs. The page ends that and tells when it has. */
  function pressAgain(wanted: VoiceMode): void {
    const action = secondPress(mode, wanted);
    if (action === 'ask') {
      mode = 'ask';
      refreshTray();
    }
    pushShortcut({ action });
  }

  async function start(wanted: VoiceMode, trigger: VoiceTrigger): Promise<void> {
    const { anchor, fieldTarget, restoreFocus = true, command = '' } = trigger;
    const found = fieldTarget
      ? { pid: process.pid, name: BRAND_NAME, fieldTarget }
      : await parts.captureVoiceOverlayTarget();
    const refocusPoint = wanted === 'dictate' && restoreFocus ? voiceShortcutFocusPoint(anchor) : undefined;
    target = found && { ...found, refocusPoint };
    const window = await parts.overlay().ensure();
    if (quitting()) return;

    expanded = false;
    active = true;
    const isDictation = wanted === 'dictate';
    await window.setBounds(
      await placement.voiceShortcutBounds(isDictation ? anchor : undefined, isDictation),
    );
    await window.show({ focus: false });
    pushState();
    pushShortcut({
      action: 'start',
      mode: wanted,
      targetName: target?.name ?? null,
      command: isDictation ? '' : command.trim().slice(0, LONGEST_COMMAND),
    });
    refreshTray();
  }

  async function finishVoiceDictationShortcut({ hide = true } = {}): Promise<void> {
    resetVoiceShortcutState();
    const window = liveWindow();
    if (!window) return;
    pushState();
    if (hide) await window.hide();
    wakeWord().reconcileWakeWordAvailability();
  }

  async function setVoiceOverlayExpanded(
    next: boolean,
    { preserveShortcut = false } = {},
  ): Promise<OverlayAnswer> {
    if (next && !quitting()) {
      try {
        await parts.overlay().ensure();
      } catch {
        return { ok: false, error: 'Voice Assistant could not open. Try again.' };
      }
    }
    const window = liveWindow();
    if (!window) return { ok: false };
    if (next && !expanded && !active) origin.rememberVoiceOriginWindow();
    expanded = next;
    if (next) {
      wakeWord().stopWakeWordMonitor({
        nextStatus: 'paused',
        message: 'Wake word is paused while Voice Assistant is open.',
      });
      if (!preserveShortcut) resetVoiceShortcutState();
      target = (await parts.captureVoiceOverlayTarget()) ?? target;
    } else layout = 'ready';
    await place(window);
    pushState();
    if (next) await window.show({ focus: true });
    else {
      await window.hide();
      wakeWord().reconcileWakeWordAvailability();
    }
    refreshTray();
    return { ok: true, ...voiceOverlayState() };
  }

  async function place(window: ShellWindow): Promise<void> {
    await window.setBounds(await placement.voiceOverlayBounds(expanded, layout, window.state.bounds));
  }

  async function setVoiceOverlayLayout(next: VoiceOverlayLayout): Promise<OverlayAnswer> {
    layout = next === 'result' ? 'result' : 'ready';
    const window = liveWindow();
    if (expanded && window) {
      await place(window);
      pushState();
    }
    return { ok: true, ...voiceOverlayState() };
  }

  async function stepAside(): Promise<void> {
    if (!active) {
      await setVoiceOverlayExpanded(false);
      return;
    }
    expanded = false;
    await liveWindow()?.hide();
  }

  /**
   * Has the text go to the application that somebody clicks into while the panel is open: they want to dictate there.
   */
  async function followFocus(): Promise<void> {
    if (!expanded || active) return;
    const found = await parts.captureVoiceOverlayTarget();
    if (!found || !liveWindow()) return;
    target = found;
    pushState();
  }

  function overlayClosed(): void {
    wakeWord().stopWakeWordMonitor({
      nextStatus: wakeWord().wakeWordSettings().enabled ? 'paused' : 'off',
      message: 'Voice Assistant is unavailable.',
    });
    expanded = false;
    layout = 'ready';
    target = undefined;
    resetVoiceShortcutState();
  }

  return Object.freeze<VoiceSessions>({
    triggerVoiceShortcut,
    triggerVoiceAskShortcut: (trigger) => triggerVoiceShortcut('ask', trigger),
    finishVoiceDictationShortcut,
    cancelDictation() {
      if (active && mode === 'dictate') pushShortcut({ action: 'cancel' });
    },
    setVoiceOverlayExpanded,
    setVoiceOverlayLayout,
    toggleVoiceOverlayVisibility: () =>
      setVoiceOverlayExpanded(!(expanded && liveWindow()?.state.visible === true)),
    stepAside,
    voiceOverlayState,
    pushState,
    get target() {
      return target;
    },
    get isExpanded() {
      return expanded;
    },
    get isActive() {
      return active;
    },
    get isStarting() {
      return starting;
    },
    get mode() {
      return mode;
    },
    overlayLostFocus: () => void followFocus(),
    overlayClosed,
  });
}

/**
 * What another press means: a dictation is finished by its own key and becomes a question by the other one; a
 * question is cancelled by both.
 */
function secondPress(running: VoiceMode | undefined, wanted: VoiceMode) {
  if (running !== 'dictate') return 'cancel';
  return wanted === 'dictate' ? 'stop' : 'ask';
}
