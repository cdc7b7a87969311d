import type { AutoBrowseContext } from '#shared/voice/auto-browse.ts';
import type { ApiRequest } from '../globals/api.ts';
import type { AutoBrowsePresentation } from '../tabs/beside-tasks/contract.ts';
import type { VoiceInput } from './voice-input.ts';

/**
 * What the page does for a spoken command. False is a failure, and so is an error, whose text is shown; anything else
 * is success. Whoever waits in between gives up once `isActive` is false.
 */
export interface AutoBrowseActions {
  /** Opens a website. A request about its page goes to the tab's Ask. */
  navigate(command: { readonly destination: string; readonly pageRequest: string }): unknown;
  /** Hands the whole command to the music player's Ask. */
  navigateMusic(command: { readonly pageRequest: string }): unknown;
  /** Hands a request to the Ask of the tab on screen. */
  handoff(command: { readonly pageRequest: string }): unknown;
  activateOpenTab(command: { readonly tabId: string }): unknown;
  navigateHome(): unknown;
  openRecentTasks(): unknown;
  openRecentTask(command: { readonly taskId: string }): unknown;
  openInternalRoute(command: { readonly route: string }): unknown;
  switchSpace(command: { readonly spaceId: string }): unknown;
}

export interface AutoBrowseSources {
  readonly voiceInput: Pick<VoiceInput, 'capture' | 'isActive' | 'stop'>;
  readonly apiRequest: ApiRequest;
  readonly getContext: () => AutoBrowseContext;
  readonly actions: AutoBrowseActions;
  readonly setPresentation: (presentation: AutoBrowsePresentation) => void;
}

/** Browsing by voice, one command after another, until it is stopped or nobody speaks. */
export interface AutoBrowse {
  start(): void;
  /** With a sound unless it is silent. */
  stop(options?: { readonly silent?: boolean }): void;
  /** Each is false when there was nothing to pause or to go on with. */
  pause(): boolean;
  resume(): boolean;
  toggle(): void;
  /** Plans and carries out one command. True when it was carried out. */
  handleTranscript(transcript: string): Promise<boolean>;
  dispose(): void;
  isActive(): boolean;
}

export interface AutoBrowseGlobal {
  create(sources: AutoBrowseSources): AutoBrowse;
}
