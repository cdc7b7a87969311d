import type { ReplyForms } from '../ai/replies/forms.ts';
import type { VoiceUpload } from '../bridge/serialize-body.in-page.ts';
import type { UnreadMembers } from '../checks.ts';
import type { AreaContract, Done, Ok } from '../contracts/area-contract.ts';
import type { AutoBrowseContext, AutoBrowseEvent, AutoBrowseTraceDetails } from './auto-browse.ts';

export const NO_SPEECH = 'NO_SPEECH';
export const NO_TRANSCRIPTION_MODEL =
  'No transcription model is connected. docs/language-model.md tells how to connect one.';

/**
 * The channel on which the product's pages tell each other whose turn it is to listen: one does at a time, in whichever
 * window.
 */
export const MICROPHONE_CHANNEL = 'orvanta-microphone';
/** What a microphone tells the others of itself: it begins to listen, or its window has come to the front. */
export type MicrophoneNews = 'listens' | 'in front';

export interface VoiceContract extends AreaContract {
  methods: {
    /** Asks aloud, as the global shortcut does. */
    openVoiceAssistant(): Done;
    getDictationSettings(): DictationSettings & Done;
    setDictationEnabled(enabled: boolean): DictationSettings & Done;
    openDictationAccessibilitySettings(): Done;
    restartForDictationPermission(): Done;
    getWakeWordSettings(): WakeWordSettings & Done;
    setWakeWordEnabled(enabled: boolean): WakeWordSettings & Done;
  };
  events: {
    dictationStatus: DictationSettings;
    wakeWordStatus: WakeWordSettings;
    openVoiceSettings: undefined;
  };
  routes: {
    /**
     * Writes down a recording: form data with `audio`, `seconds` and perhaps `meetingId`, or the record it becomes.
     * Fails with the code `NO_SPEECH` when nobody speaks in it.
     */
    'POST /api/voice/transcribe': { body: FormData | VoiceUpload; result: Ok<{ text: string }> };
    /** What a spoken reply decides about the step that waits under the token. It runs nothing. */
    'POST /api/voice/approval-decision': {
      body: { approvalToken: string; threadId: string; transcript: string };
      result: { ok: boolean; decision?: SpokenDecision; reason?: string; error?: string };
    };
    /** Whether dictated words are text to insert or an order such as "send it". */
    'POST /api/voice/dictation-command': {
      body: { transcript: string };
      result: Done & UnreadMembers<ReplyForms['interpretDictationCommand']>;
    };
    /** Notes a step of an Auto Browse session in the log: counts and flags, never words or addresses. */
    'POST /api/auto-browse/trace': {
      body: { event: AutoBrowseEvent; details?: AutoBrowseTraceDetails };
      result: Done;
    };
    /** Waits until the tab shows a web page whose address no longer changes. */
    'POST /api/auto-browse/page-ready': {
      body: { viewId: string };
      result: Ok<{ viewId: string; url: string }>;
    };
    /** Which one action of the browser a spoken command means. */
    'POST /api/auto-browse/plan': {
      body: { message: string; entrySurface: 'auto_browse'; context: AutoBrowseContext };
      result: Ok<{ plan: unknown }>;
    };
  };
}

/** "other" is a change or a new request, "unclear" neither a yes nor a no. */
export type SpokenDecision = 'approve' | 'reject' | 'other' | 'unclear';

export type DictationStatus =
  'off' | 'starting' | 'ready' | 'error' | 'restarting' | 'restart_required' | 'permission_required';

export type WakeWordStatus =
  | 'off'
  | 'unavailable'
  | 'paused'
  | 'starting'
  | 'permission'
  | 'listening'
  | 'permission-denied'
  | 'error'
  | 'activating';

/** How something that listens stands. */
export interface VoiceSwitch<Status = DictationStatus | WakeWordStatus> {
  readonly available: boolean;
  readonly enabled: boolean;
  readonly status: Status;
  readonly message?: string;
}

export interface DictationSettings extends VoiceSwitch<DictationStatus> {
  /** The label of its keys. */
  readonly shortcut?: string;
  readonly recoveryAction?: 'open_accessibility' | 'restart' | null;
}

export interface WakeWordSettings extends VoiceSwitch<WakeWordStatus> {
  readonly phrase: string;
  readonly phrases: readonly string[];
  /** Nothing that is heard leaves this computer. */
  readonly localOnly: true;
}
