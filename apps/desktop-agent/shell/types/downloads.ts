import type { Emitter, Off } from './events.ts';
import type { PageView } from './view.ts';

/** Tells of the downloads that pages begin. */
export interface Downloads extends Emitter<{ started: Download }> {
  /**
   * Chooses where a download goes, before it starts; undefined refuses it. Without an answerer the person is asked.
   */
  answerTarget(
    answer: (download: Download) => DownloadTarget | undefined | Promise<DownloadTarget | undefined>,
  ): Off;
  /**
   * Downloads an address whatever is there, while every page stays where it is. Settles once the server has answered,
   * and fails when it can't be reached or has no such file.
   */
  begin(
    url: string,
    options: {
      readonly referrer: string;
      readonly target: DownloadTarget;
      /** Gives up waiting for the server. */
      readonly signal?: AbortSignal;
    },
  ): Promise<Download>;
}

export interface DownloadTarget {
  readonly path: string;
  /**
   * Another path, for when a file has come to this one meanwhile. Without it that file is replaced, which the person
   * must have agreed to.
   */
  readonly otherwise?: () => Promise<string>;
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
  /** The address that gets the same file again; undefined for the answer to a form. */
  readonly repeatUrl: string | undefined;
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
  /** Why it is interrupted, in words fit to show or with the code that the disk gave. */
  readonly failure: Error | undefined;
}
