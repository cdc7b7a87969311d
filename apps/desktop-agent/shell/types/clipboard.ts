export interface Clipboard {
  readText(): Promise<string>;
  read(): Promise<ClipboardContent>;
  /**
   * Names such as `text/plain` for everything that it holds, also for what `read` leaves out. Where the system doesn't
   * tell, only for what `read` gives.
   */
  formats(): Promise<readonly string[]>;
  /** All forms of one content in a single write; what was there before is gone. */
  write(content: ClipboardContent): Promise<void>;
  clear(): Promise<void>;
}

export interface ClipboardContent {
  readonly text?: string;
  readonly html?: string;
  readonly png?: Uint8Array;
}
