// What the voice overlay's page may ask of the host.
import { membersOf, textOf, type Unread } from '#shared/checks.ts';
import {
  VOICE_OVERLAY_REQUESTS as REQUESTS,
  VOICE_OVERLAY_PAGE,
  type VoiceOverlayHost,
} from '#shared/voice/overlay.ts';
import type { System } from '#shell/types/index.ts';
import { hostLog } from '../../app/host-log.ts';
import type { Bridge } from '../../bridge/bridge.ts';
import { frontendSurfaceMatches } from '../../bridge/frontend-origin.ts';
import { ownsIpcSender } from '../../bridge/sender-checks.ts';
import { createSurfaceIpc } from '../../bridge/surface-ipc.ts';
import type { TextInsertion } from '../target/insert-text.ts';
import type { createScreenCapture } from '../target/screen-capture.ts';
import type { OverlayWindow } from './overlay-window.ts';
import type { VoiceSessions } from './sessions.ts';

type OptionsOf<Request extends 'setExpanded' | 'finishShortcut'> = NonNullable<
  Parameters<VoiceOverlayHost[Request]>[Request extends 'setExpanded' ? 1 : 0]
>;

const MAC_PRIVACY = 'x-apple.systempreferences:com.apple.preference.security?Privacy_';
const MICROPHONE_SETTINGS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: `${MAC_PRIVACY}Microphone`,
  win32: 'ms-settings:privacy-microphone',
};
export const ACCESSIBILITY_SETTINGS = `${MAC_PRIVACY}Accessibility`;
const SCREEN_SETTINGS: Partial<Record<NodeJS.Platform, string>> = { darwin: `${MAC_PRIVACY}ScreenCapture` };

export interface OverlayChannelParts {
  readonly bridge: Pick<Bridge, 'authorizedIpc'>;
  readonly overlay: OverlayWindow;
  readonly frontendUrl: () => string;
  readonly sessions: VoiceSessions;
  readonly insertion: TextInsertion;
  readonly captureVoiceScreen: ReturnType<typeof createScreenCapture>;
  readonly media: () => Pick<VoiceOverlayHost, 'duckMediaPlayback' | 'restoreMediaPlayback'>;
  /** False without a window to show it in. */
  readonly openTask: (taskId: string) => Promise<boolean>;
  readonly system: Pick<System, 'openUrl'>;
  readonly platform: NodeJS.Platform;
}

export function answerOverlayPage(parts: OverlayChannelParts): void {
  const { sessions, insertion, platform } = parts;
  // The page may type into other applications and see the screen: its address counts as well as its place.
  const ipc = createSurfaceIpc(
    parts.bridge.authorizedIpc,
    (sender) =>
      ownsIpcSender(parts.overlay.current, sender) &&
      frontendSurfaceMatches(sender.url, parts.frontendUrl(), VOICE_OVERLAY_PAGE),
  );

  function openSettings(address: string | undefined) {
    if (address) void parts.system.openUrl(address);
    return { ok: address !== undefined };
  }

  ipc.handle(REQUESTS.setExpanded, (_, expanded, options) =>
    sessions.setVoiceOverlayExpanded(Boolean(expanded), {
      preserveShortcut: Boolean(membersOf(options as Unread<OptionsOf<'setExpanded'>>).preserveShortcut),
    }),
  );
  ipc.handle(REQUESTS.setLayout, (_, layout) =>
    sessions.setVoiceOverlayLayout(layout === 'result' ? 'result' : 'ready'),
  );
  ipc.handle(REQUESTS.openTask, async (_, taskId) => {
    const id = textOf(taskId).trim();
    if (!id || !(await parts.openTask(id))) return { ok: false };
    void sessions.setVoiceOverlayExpanded(false);
    return { ok: true };
  });
  ipc.handle(REQUESTS.insertText, (_, text) => insertion.insertVoiceText(textOf(text)));
  ipc.handle(REQUESTS.submitText, insertion.submitVoiceText);
  ipc.handle(REQUESTS.captureScreen, parts.captureVoiceScreen);
  ipc.handle(REQUESTS.openScreenSettings, () => openSettings(SCREEN_SETTINGS[platform]));
  ipc.handle(REQUESTS.openMicrophoneSettings, () => openSettings(MICROPHONE_SETTINGS[platform]));
  ipc.handle(REQUESTS.duckMediaPlayback, (_, token) => parts.media().duckMediaPlayback(textOf(token)));
  ipc.handle(REQUESTS.restoreMediaPlayback, (_, token) => parts.media().restoreMediaPlayback(textOf(token)));
  ipc.handle(REQUESTS.finishShortcut, async (_, options) => {
    await sessions.finishVoiceDictationShortcut({
      hide: membersOf(options as Unread<OptionsOf<'finishShortcut'>>).hide !== false,
    });
    return { ok: true };
  });
  ipc.handle(REQUESTS.reportDiagnostic, (_, report) => {
    const { event, details } = membersOf(report);
    const name = textOf(event).slice(0, 80) || 'unknown';
    hostLog.detail(`Voice diagnostic ${name}: ${JSON.stringify(membersOf(details)).slice(0, 1000)}`);
    return { ok: true };
  });
}
