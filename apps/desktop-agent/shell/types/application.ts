import type { Emitter, Off } from './events.ts';

/** The application as the desktop sees it. Listen and configure first, then `start` it. */
export interface Application extends Emitter<ApplicationEvents> {
  /** Known once the engine runs. */
  readonly engine: EngineInfo | undefined;
  /**
   * Starts the engine; windows can be opened when this settles. Fails with a message fit to show when there is no
   * usable browser on the machine. Starting again after the engine was lost is allowed.
   */
  start(): Promise<void>;
  /**
   * Asks the quit guards, then closes every window, writes what the engine still holds to disk and ends it.
   * False when a guard held the quit back.
   */
  quit(): Promise<boolean>;
  /**
   * A guard may hold the quit back to finish its work first and then call `quit` again.
   * One that fails does not hold it.
   */
  guardQuit(guard: () => 'quit' | 'hold' | Promise<'quit' | 'hold'>): Off;
  /** Only where the application has a place of its own in the Dock of macOS. On the engine it has none. */
  readonly dock?: Dock;
  /** Only where it can choose its identity for the notifications of Windows. On the engine it cannot. */
  setAppUserModelId?(id: string): void;
}

export interface Dock {
  readonly visible: boolean;
  /** Makes it a regular application, with its icon in the Dock and a menu bar. */
  show(): Promise<void>;
}

export interface ApplicationEvents {
  /** The last window but floating ones has closed; the application goes on running until it quits. */
  'windows-gone': undefined;
  /** The engine ended without being asked to. All windows and views are gone; partitions are intact on disk. */
  'engine-lost': EngineLoss;
  /** What macOS asks of an application in place of launching it again. On the engine only launches arrive. */
  'open-file': string;
  'open-url': string;
  activate: undefined;
  /** Everything is closed; nothing of the shell runs any more. */
  quit: undefined;
}

export interface EngineInfo {
  /** Four dot-separated numbers. */
  readonly version: string;
  readonly majorVersion: number;
  /** What pages are told, after the `userAgent` option of the shell. */
  readonly userAgent: string;
  /** Whether the processes of pages are walled off from the computer. */
  readonly sandboxed: boolean;
}

export interface EngineLoss {
  readonly exitCode: number | null;
  readonly signal: string | null;
}

/** Switches of the engine's command line, by their names without the leading dashes. */
export interface CommandLine {
  /** The value given so far, empty when there is none. */
  get(name: string): string;
  set(name: string, value?: string): void;
}
