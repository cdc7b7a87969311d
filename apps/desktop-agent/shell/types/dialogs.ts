import type { PageView } from './view.ts';
import type { ShellWindow } from './window.ts';

/** Questions to the person. With a window they belong to it; without one they stand alone. */
export interface Dialogs {
  /** The chosen paths; empty when nothing was chosen. */
  openFiles(options: OpenFilesOptions): Promise<readonly string[]>;
  openFolder(options: OpenFolderOptions): Promise<string | undefined>;
  saveFile(options: SaveFileOptions): Promise<string | undefined>;
  message(options: MessageBoxOptions): Promise<MessageBoxAnswer>;
  /** For failures before or after there are windows. Settles when the person has seen it, or cannot be shown it. */
  error(title: string, message: string): Promise<void>;
}

interface DialogOptions {
  readonly window?: ShellWindow | undefined;
  readonly title?: string;
  /** Closes the dialog as if it had been cancelled. */
  readonly signal?: AbortSignal;
}

interface PathDialogOptions extends DialogOptions {
  /** Says what is meant, below the title. */
  readonly message?: string;
  /** A folder, or for saving also the proposed file in it. */
  readonly defaultPath?: string;
  readonly buttonLabel?: string;
}

export interface FileFilter {
  readonly name: string;
  /** Without dots; `*` for every file. */
  readonly extensions: readonly string[];
}

export interface OpenFilesOptions extends PathDialogOptions {
  readonly multiple?: boolean;
  readonly filters?: readonly FileFilter[];
}

export type OpenFolderOptions = PathDialogOptions;

export interface SaveFileOptions extends PathDialogOptions {
  readonly filters?: readonly FileFilter[];
}

export interface MessageBoxOptions extends DialogOptions {
  /** The page that asks. Whoever clicks at something beside it goes on there, and has put the question off. */
  readonly page?: PageView;
  readonly kind?: 'plain' | 'info' | 'question' | 'warning' | 'error';
  readonly message: string;
  readonly detail?: string;
  readonly buttons: readonly string[];
  /** Index of the button that Enter presses. */
  readonly defaultButton?: number;
  /** Index answered when the box is closed without a choice. */
  readonly cancelButton?: number;
  readonly checkbox?: { readonly label: string; readonly checked?: boolean };
  /** Where the person goes on when they press `cancelButton` or Escape, if not where they were. */
  readonly goesOnIn?: Promise<PageView | undefined>;
  /** Lines for the person to fill in. */
  readonly fields?: readonly TextField[];
  /** Judges what stands in the fields once Enter's button is pressed. The box stays while there is a complaint. */
  readonly check?: (texts: readonly string[]) => Promise<string | undefined>;
}

export interface TextField {
  /** May be empty where the message itself asks for the text. */
  readonly label: string;
  readonly value?: string;
  /** The person has written that themselves, and goes on behind it. */
  readonly isBegun?: boolean;
  /** Doesn't show what is typed. */
  readonly secret?: boolean;
  readonly maxLength?: number;
}

export interface MessageBoxAnswer {
  readonly button: number;
  readonly checked: boolean;
  /** The person has gone on to another page by a key or a click. They may be asked again when they come back. */
  readonly isPutOff?: boolean;
  /** What stands in the fields; empty when the box was closed. */
  readonly texts?: readonly string[];
}
