// The voice assistant's icon in the menu bar or tray.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { Accelerator, MenuItem, Tray, TrayIcon } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import type { FnDictation } from './native/fn-dictation.ts';
import { WAKE_WORD_LABEL, type WakeWord } from './native/wake-word.ts';
import type { VoiceSessions } from './overlay/sessions.ts';

export interface VoiceTrayParts {
  readonly tray: Tray;
  readonly icon: () => Uint8Array;
  readonly appName: string;
  readonly askShortcut: Accelerator;
  readonly sessions: VoiceSessions;
  readonly wakeWord: WakeWord;
  readonly dictation: Pick<FnDictation, 'dictationAvailable'>;
  readonly triggerDictation: () => unknown;
  readonly openVoiceSettings: () => unknown;
  readonly showWindow: () => unknown;
  readonly quit: () => unknown;
}

export interface VoiceTray {
  createVoiceAssistantTray(): Promise<void>;
  /** Shows how things stand now. */
  refreshVoiceAssistantTray(): void;
  remove(): void;
}

export function createVoiceTray(parts: VoiceTrayParts): VoiceTray {
  const { appName, sessions, wakeWord } = parts;
  let shown: TrayIcon | undefined;

  function voiceAssistantTrayMenu(): MenuItem[] {
    const isRunning = sessions.isActive || sessions.isStarting;
    const [isDictating, isAsking] = [
      isRunning && sessions.mode === 'dictate',
      isRunning && sessions.mode === 'ask',
    ];
    const { available, enabled } = wakeWord.wakeWordSettings();
    const command = (label: string, choose: () => unknown, more: object = {}): MenuItem => ({
      kind: 'command',
      label,
      choose: () => void choose(),
      ...more,
    });
    return [
      command(`${isDictating ? 'Finish' : 'Start'} Dictation (Fn Space)`, parts.triggerDictation, {
        hidden: !parts.dictation.dictationAvailable(),
        enabled: !isAsking,
      }),
      command(`${isAsking ? 'Cancel Ask' : 'Ask'} ${BRAND_NAME}`, () => sessions.triggerVoiceAskShortcut(), {
        accelerator: parts.askShortcut,
        acceleratorIsHint: true,
      }),
      command('Listen for wake phrase', () => wakeWord.writeWakeWordEnabled(!enabled), {
        checked: enabled,
        enabled: available,
      }),
      { kind: 'separator' },
      command(
        sessions.isExpanded ? 'Hide Voice Assistant' : 'Open Voice Assistant',
        sessions.toggleVoiceOverlayVisibility,
      ),
      command('Voice Settings…', parts.openVoiceSettings),
      command(`Show ${appName}`, parts.showWindow),
      { kind: 'separator' },
      command(`Quit ${appName}`, parts.quit),
    ];
  }

  function current() {
    const isListening = wakeWord.wakeWordSettings().status === 'listening';
    const more = isListening ? ` · Listening locally for ${WAKE_WORD_LABEL}` : ' Voice Assistant';
    return { tooltip: `${appName}${more}`, menu: voiceAssistantTrayMenu() };
  }

  async function createVoiceAssistantTray(): Promise<void> {
    if (shown) return;
    const icon = await parts.tray.show({ icon: parts.icon(), ...current() });
    if (icon.ok) shown = icon.value;
    else hostLog.detail(`There is no tray icon: ${icon.message}`);
  }

  return Object.freeze<VoiceTray>({
    createVoiceAssistantTray,
    refreshVoiceAssistantTray: () => void shown?.update(current()).catch(() => {}),
    remove() {
      shown?.remove().catch(() => {});
      shown = undefined;
    },
  });
}
