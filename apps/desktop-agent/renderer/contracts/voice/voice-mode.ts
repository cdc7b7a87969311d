import type { AskSession } from '../ask/session.ts';
import type { PageStores } from '../page-stores.ts';
import type { AssistantOperations } from '../tabs/beside-tasks/operations.ts';
import type { BrowserNavigationOperations } from '../tabs/operations.ts';
import type { BillingOperations, ResultFormatOperations } from '../tasks/answers/operations.ts';
import type { TaskHistoryServices } from '../tasks/conversation/operations.ts';
import type { TaskExecutionController } from '../tasks/task-execution-controller.ts';
import type { TaskResult } from '../tasks/task-turn.ts';
import type { VoiceInput } from './voice-input.ts';

export type VoiceModeState =
  | 'idle'
  | 'starting'
  | 'listening'
  | 'transcribing'
  | 'retry'
  | 'working'
  | 'speaking'
  | 'completed'
  | 'needs_input'
  | 'approval_required'
  | 'blocked'
  | 'error';

export interface VoiceModeDetails {
  readonly message?: string | undefined;
  /** Has the same recording written down once more. */
  readonly again?: (() => void) | undefined;
  readonly command?: string | undefined;
  readonly result?: TaskResult | null | undefined;
}

/** Words that may decide about the step of a result. */
export interface SpokenReplyQuestion {
  readonly result: TaskResult | null | undefined;
  readonly threadId: string;
  readonly transcript: string;
  readonly userMessageId: string | null;
  readonly isCurrent: () => boolean;
}

/** What the assistant's dock says of the conversation. */
export interface DockSummary {
  readonly title: string;
  readonly status: string;
  readonly label: string;
}

/** Turns a state into the panel's texts and visible controls. */
export interface VoiceModePresentationFeature {
  render(
    state: VoiceModeState,
    details?: VoiceModeDetails,
    options?: {
      /** A composer over which the panel can lie. */
      readonly hasCaptureAnchor?: boolean;
      readonly automaticListening?: boolean;
      /** The card of a step stands in the panel, and the next words may approve it. */
      readonly awaitsApproval?: boolean;
      /** An answer is being spoken. */
      readonly hasUtterance?: boolean;
      /** The machine can speak. */
      readonly hasVoice?: boolean;
      /** True when it has drawn the result itself. */
      readonly renderVoiceModeStructuredResult?: (result: TaskResult | null | undefined) => boolean;
    },
  ): { readonly capture: boolean; readonly summary: DockSummary | null };
}

export interface ListeningStart {
  /** The controller listens again by itself after an answer. */
  readonly automatic?: boolean;
  /** The next utterance belongs to the conversation so far. */
  readonly continueConversation?: boolean;
  /** Leaves a minimized panel minimized. */
  readonly keepPanelState?: boolean;
}

/** A spoken conversation, in the panel "Ask by voice". */
export interface VoiceModeController {
  /** Goes on with the conversation, or begins one. The panel lies over the anchor while it listens. */
  openVoiceMode(options?: { readonly newSession?: boolean; readonly anchor?: HTMLElement | null }): void;
  /** Minimizes the panel. Whatever goes on, goes on. */
  hideVoiceMode(): void;
  /** Minimizes the panel where a page of the host would lie above it: who is listened to must see that. */
  makeRoomForPage(): void;
  endVoiceMode(): void;
  /** Ends it for somebody who goes elsewhere. What was said until now is kept in the composer where it began. */
  leaveVoiceMode(): void;
  /** Somebody speaks elsewhere now, or looks at another window: nothing listens here until the user wants it again. */
  fallSilent(): void;
  /** The user goes on to something else here. An answer that is on its way is still told. */
  stepAside(): void;
  /** The same for somebody who types, if the panel covers a composer: what they type is meant for that. */
  makeRoomForTyping(): void;
  /** Ends it, and lets the user type where it began. */
  returnToPreviousChatFromVoiceMode(): void;
  handleVoiceModeDockClick(): void;
  startVoiceModeListening(options?: ListeningStart): void;
  /** Has what was said written down once more, where that has failed. Else the user asks anew. */
  askAgain(): void;
  renderVoiceModeState(state: VoiceModeState, details?: VoiceModeDetails): void;
  positionVoiceModeCapturePanel(): void;
  isVoiceModeCapture(): boolean;
  getVoiceModeState(): VoiceModeState;
  /** Takes what was said: for the page beside which it was said, or for a task of its own. */
  heed(transcript: string): Promise<void>;
  /** Answers the step that waits in a task. Undefined for words that decide nothing: they are its next message. */
  answerStep(
    pending: TaskResult,
    question: Omit<SpokenReplyQuestion, 'result' | 'userMessageId'>,
    approve: () => Promise<TaskResult>,
  ): Promise<TaskResult | undefined>;
  /** Says a text aloud. `onEnd` isn't called when it is cut short. */
  speakVoiceMode(text: string, options?: { readonly onEnd?: () => void }): void;
  stopVoiceModeSpeech(): void;
  openVoiceModeTask(): void;
  /** Another task comes on screen: the panel makes room, and its turn is forgotten. */
  leaveForTask(): void;
  /** Begins to talk about the page, or ends that. */
  toggleBrowserAssistantVoiceConversation(): void;
  getBrowserAssistantVoiceSessionActive(): boolean;
}

export interface VoiceModePage {
  readonly stores: PageStores;
  readonly history: TaskHistoryServices;
  readonly billing: BillingOperations;
  readonly resultFormat: ResultFormatOperations;
  readonly assistant: AssistantOperations;
  readonly browser: BrowserNavigationOperations;
  readonly askSession: AskSession;
  readonly voiceInput: VoiceInput;
  readonly turns: Pick<TaskExecutionController, 'stopApprovedWork'>;
}

export interface VoiceModeFeature {
  init(page: VoiceModePage): VoiceModeController;
}
