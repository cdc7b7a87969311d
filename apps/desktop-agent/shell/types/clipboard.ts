export interface Clipboard {
  readText(): Promise<string>;
  read(): Promise<ClipboardContent>;
  /** All forms of one content in a single write; what was there before is gone. */
  write(content: ClipboardContent): Promise<void>;
  clear(): Promise<void>;
}

export interface ClipboardContent {
  readonly text?: string;
  readonly html?: string;
  readonly png?: Uint8Array;
}
