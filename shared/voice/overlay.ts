// What the host and the page in the voice overlay's window tell each other.
import type { Done } from '../contracts/area-contract.ts';
import type { ProposalChange } from '../turns/proposal.ts';
import type { WakeWordSettings } from './contract.ts';

/** Among the UI's pages. */
export const VOICE_OVERLAY_PAGE = '/voice-overlay.html';

export type VoiceMode = 'ask' | 'dictate';
/** How high the open panel is. */
export type VoiceOverlayLayout = 'ready' | 'result';

export interface VoiceOverlayState {
  /** The panel is open. */
  readonly expanded: boolean;
  readonly layout: VoiceOverlayLayout;
  /** A question or dictation runs in the bar. */
  readonly shortcutActive: boolean;
  /** The application that gets dictated text. */
  readonly targetName: string | null;
  readonly canDictate: boolean;
  readonly wakeWord: WakeWordSettings;
}

export type ShortcutDictationMessage =
  | {
      readonly action: 'start';
      readonly mode: VoiceMode;
      readonly targetName: string | null;
      /** What was asked together with the wake phrase. */
      readonly command: string;
    }
  /** `stop` ends a dictation and inserts it; `ask` turns it into a question. */
  | { readonly action: 'stop' | 'cancel' | 'ask' };

export type VoiceScreenCapture = ScreenPicture | NoScreenPicture;

interface ScreenOrigin {
  /** The question is asked over a private tab, and leaves no trace either. */
  readonly privateSession: boolean;
}

export interface ScreenPicture extends ScreenOrigin {
  readonly ok: true;
  readonly screenshotBase64: string;
  readonly mimeType: 'image/jpeg';
  /** What it shows. */
  readonly targetName: string;
  readonly width: number;
  readonly height: number;
  readonly source?: 'active_browser_page';
}

export interface NoScreenPicture extends ScreenOrigin {
  readonly ok: false;
  readonly error: string;
  readonly reason?: 'screen_permission_required';
  readonly permissionStatus?: string;
  readonly canOpenSettings?: boolean;
}

export type Insertion =
  { readonly ok: true; readonly targetName: string } | { readonly ok: false; readonly error: string };

type OverlayAnswer = (Done & VoiceOverlayState) | { readonly ok: false; readonly error?: string };

/** `orvanVoiceOverlay`, the page's way to the host. */
export interface VoiceOverlayHost {
  setExpanded(expanded: boolean, options?: { readonly preserveShortcut?: boolean }): Promise<OverlayAnswer>;
  setLayout(layout: VoiceOverlayLayout): Promise<OverlayAnswer>;
  openTask(taskId: string): Promise<Done>;
  insertText(text: string): Promise<Insertion>;
  /** Presses Return in the field that the person was typing in. */
  submitText(): Promise<Insertion>;
  captureScreen(): Promise<VoiceScreenCapture>;
  openScreenSettings(): Promise<Done>;
  openMicrophoneSettings(): Promise<Done>;
  /** Lowers the music. This and `restoreMediaPlayback` give how many players they changed. */
  duckMediaPlayback(token: string): Promise<number>;
  restoreMediaPlayback(token: string): Promise<number>;
  /** The bar has ended, and is hidden unless told otherwise. */
  finishShortcut(options?: { readonly hide?: boolean }): Promise<Done>;
  reportDiagnostic(event: string, details?: Readonly<Record<string, unknown>>): Promise<Done>;
  onState(listener: (state: VoiceOverlayState) => void): () => void;
  onShortcutDictation(listener: (message: ShortcutDictationMessage) => void): () => void;
  /** A step of any task was put before the person, or decided. */
  onProposalChanged(listener: (change: ProposalChange) => void): () => void;
}

export const VOICE_OVERLAY_REQUESTS = Object.freeze({
  setExpanded: 'orvan-voice-overlay:set-expanded',
  setLayout: 'orvan-voice-overlay:set-layout',
  openTask: 'orvan-voice-overlay:open-task',
  insertText: 'orvan-voice-overlay:insert-text',
  submitText: 'orvan-voice-overlay:submit-text',
  captureScreen: 'orvan-voice-overlay:capture-screen',
  openScreenSettings: 'orvan-voice-overlay:open-screen-settings',
  openMicrophoneSettings: 'orvan-voice-overlay:open-microphone-settings',
  duckMediaPlayback: 'orvan-voice-overlay:media-duck',
  restoreMediaPlayback: 'orvan-voice-overlay:media-restore',
  finishShortcut: 'orvan-voice-overlay:shortcut-finished',
  reportDiagnostic: 'orvan-voice-overlay:diagnostic',
} as const satisfies Partial<Record<keyof VoiceOverlayHost, string>>);

export const VOICE_OVERLAY_EVENTS = Object.freeze({
  state: 'orvan-voice-overlay:state',
  shortcut: 'orvan-voice-overlay:shortcut-dictation',
});
