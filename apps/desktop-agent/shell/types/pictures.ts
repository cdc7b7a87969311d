import type { Bounds, Size } from './geometry.ts';
import type { Done } from './outcome.ts';

export interface ViewPictures {
  /** Works for hidden views too and never shows them to anyone. Fails with `timeout` when no frame comes. */
  capture(options?: CaptureOptions): Promise<Capture>;
  printToPdf(options?: PdfOptions): Promise<Uint8Array>;
  /** Opens the system's print dialog. */
  print(): Promise<Done>;
  /** Writes the document to the path and what it shows to a folder beside it. */
  savePage(path: string): Promise<void>;
}

export interface CaptureOptions {
  readonly format?: 'png' | 'jpeg';
  /** From 0 to 100, for JPEG. */
  readonly quality?: number;
  /** Part of the view, in its own coordinates. */
  readonly area?: Bounds;
  /** The whole document rather than the part in view. */
  readonly fullPage?: boolean;
  readonly timeoutMs?: number;
}

export interface Capture extends Size {
  readonly bytes: Uint8Array;
}

export interface PdfOptions {
  readonly landscape?: boolean;
  /** Background colours and images. */
  readonly background?: boolean;
  /** The page's own CSS page size goes before `pageSize`. */
  readonly preferPageSize?: boolean;
  /** In inches; Letter unless told otherwise. */
  readonly pageSize?: Size;
}
