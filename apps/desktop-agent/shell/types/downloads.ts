import type { Emitter, Off } from './events.ts';
import type { PageView } from './view.ts';

export interface Downloads extends Emitter<{ started: Download }> {
  /**
   * Chooses where a download goes, before it starts; undefined refuses it. Without an answerer the person is asked.
   */
  answerTarget(answer: (download: Download) => string | undefined | Promise<string | undefined>): Off;
}

export interface Download extends Emitter<{ progress: DownloadState; done: DownloadState }> {
  /** The view that began it, if it is still there. */
  readonly view: PageView | undefined;
  readonly partition: string;
  readonly url: string;
  /** The address asked for first, every redirect, and `url` last. */
  readonly urlChain: readonly string[];
  readonly suggestedFilename: string;
  readonly mimeType: string;
  /** Replaced, never changed, whenever something changes. */
  readonly state: DownloadState;
  pause(): Promise<void>;
  resume(): Promise<void>;
  cancel(): Promise<void>;
}

export interface DownloadState {
  readonly phase: 'progressing' | 'interrupted' | 'completed' | 'cancelled';
  readonly paused: boolean;
  readonly canResume: boolean;
  readonly receivedBytes: number;
  /** 0 while the size is unknown. */
  readonly totalBytes: number;
  /** Empty until the target is chosen. */
  readonly savePath: string;
}
