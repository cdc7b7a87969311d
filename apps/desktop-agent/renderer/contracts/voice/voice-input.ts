import type { TranscriptionRequest } from './voice-capture.ts';
import type { VoiceModeDetails, VoiceModeState } from './voice-mode.ts';

export type DictatedField = HTMLInputElement | HTMLTextAreaElement;

/** Changes a text wherever it is kept by then. */
export type ChangeDraft = (change: (text: string) => string) => void;

/**
 * The events of a field that is spoken into; all of them bubble. Nobody but the user submits a composer, so whoever
 * acts on speech by itself listens for the finished text.
 */
export interface DictationEvents {
  'voice-transcribing': CustomEvent<null>;
  /** The field's whole text. */
  'voice-transcript-ready': CustomEvent<{ readonly text: string }>;
  'voice-capture-error': CustomEvent<{ readonly message: string; readonly lacksMicrophone: boolean }>;
}

export interface ListeningOptions {
  /** Gives up when nobody has spoken by then; 0 waits for ever. */
  readonly noSpeechTimeoutMs?: number;
  /** Called in place of ending the recording as usual. */
  readonly onNoSpeech?: () => void;
}

export interface SpokenOptions extends ListeningOptions {
  /** The composer over which a conversation is held. It keeps what was said when the person goes elsewhere. */
  readonly composer?: HTMLElement | null;
}

export interface CaptureOptions extends ListeningOptions {
  readonly onTranscript: (text: string) => void;
  /** Without a microphone, the permission to use it or a model that listens, another attempt would fail at once. */
  readonly onError: (message: string, lacksMicrophone: boolean) => void;
  readonly onState?: (state: 'listening' | 'transcribing') => void;
  /** From 0 to 1. */
  readonly onLevel?: (level: number) => void;
  /** It ended without words and without an error, as when another field takes the microphone. */
  readonly onInterrupted?: () => void;
  /** The Auto Browse session that listens. */
  readonly traceId?: string;
}

/** Dictation: one microphone for all fields, so at most one of them listens at a time. */
export interface VoiceInput {
  /** Starts to listen, ends what was being said, or gives up writing it down: whatever a press on the button means. */
  toggle(button: HTMLElement, field: DictatedField, options?: SpokenOptions): Promise<void>;
  /** Ends the recording, which is then written into its field, or throws it away. */
  stop(options?: { readonly discard?: boolean }): void;
  /**
   * Ends the recording for somebody who goes elsewhere: what was said until now comes into a draft. False when that is
   * nothing.
   */
  setAside(): boolean;
  /** Listens without a field. Gives what ends that. */
  capture(options: CaptureOptions): () => void;
  /** Takes away what the last recordings have left to read. */
  clearNotices(): void;
  /** Whether it listens to, or still writes into, the field. */
  isBusyFor(field: HTMLElement | null): boolean;
  isActive(): boolean;
  /** Whether the answer to what was dictated is to be spoken. Asking ends it. */
  consumeResponse(field: HTMLElement | null): boolean;
}

export interface VoiceInputSources {
  readonly apiRequest: TranscriptionRequest;
  /** Asked before anybody speaks in vain. */
  readonly canTranscribe?: () => Promise<boolean>;
  /** Changes whenever the field comes to stand for something else. */
  readonly getComposerOwner?: (field: HTMLElement) => string;
  /** Names what the field stands for, and is the same when the person comes back to it. */
  readonly getComposerPlace?: (field: HTMLElement) => string;
  /** The text that the field holds now. Without one, words are lost once the field stands for something else. */
  readonly draftOf?: (field: DictatedField) => ChangeDraft | undefined;
  /** Called when it begins to listen. */
  readonly onListening?: () => void;
  readonly renderVoiceModeState?: (state: VoiceModeState, details?: VoiceModeDetails) => void;
}

export interface VoiceInputGlobal {
  create(sources: VoiceInputSources): VoiceInput;
}
