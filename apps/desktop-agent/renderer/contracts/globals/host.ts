import type { RuntimeStartupSnapshot } from '#shared/processes/startup.ts';
import type { HostPage } from './task-tabs.ts';

export type ThemeMode = 'system' | 'light' | 'dark';
export type ResolvedTheme = 'light' | 'dark';

export interface HostTheme {
  readonly mode?: string;
  readonly resolved?: string;
}

/** How the saving of a file ended. */
export interface SavedFile {
  readonly ok?: boolean;
  readonly path?: string;
  readonly filename?: string;
}

/** What the host lends the page. Every operation may be missing: callers test for it. */
export interface HostBridge {
  readonly platform?: string;
  getUiPreference?(key: string): string | null;
  setUiPreference?(key: string, value: string): boolean;
  getTheme?(): HostTheme | null;
  onThemeChanged?(listener: (theme: HostTheme) => void): () => void;
  /** Something that the person should know, in one sentence. */
  onNotice?(listener: (notice: string) => void): () => void;
  openExternalUrl?(url: string): Promise<{ readonly ok?: boolean } | null>;
  /** Opens a service's sign-in page as the selected tab. */
  openAuthorizationUrl?(url: string): Promise<{ readonly ok?: boolean; readonly pageId?: string } | null>;
  listPages?(): Promise<{ readonly ok?: boolean; readonly pages?: readonly HostPage[] } | null>;
  /** Makes this window the one in which the task asks its questions. */
  claimTaskSession?(taskId: string, options: { readonly privateSession: boolean }): Promise<unknown>;
  writeClipboardText?(text: string): Promise<unknown>;
  downloadTaskPdf?(options: {
    readonly title: string;
    readonly landscape: boolean;
  }): Promise<{ readonly ok?: boolean; readonly canceled?: boolean; readonly fileUrl?: string } | null>;
  open?(page: {
    readonly url: string;
    readonly title?: string;
    readonly reuseExactUrl?: boolean;
  }): Promise<unknown>;
  /** Tells the other windows how a task stands that this one runs. */
  publishTaskState?(taskId: string, state: unknown): Promise<unknown>;
  /** Tells them what the task waits for; null once it waits no more. A draft only fills the same question in. */
  publishTaskInteraction?(
    taskId: string,
    interaction: unknown,
    options?: { readonly draftEpoch?: number },
  ): Promise<unknown>;
  /** Answers what a task asks that another window runs. */
  submitTaskInteraction?(taskId: string, answer: unknown): Promise<{ readonly ok?: boolean } | null>;
  /** Hears what was answered in another window. */
  onTaskInteractionSubmit?(
    listener: (answer: { readonly taskId: string; readonly result: unknown }) => void,
  ): () => void;
  setOnboardingWindow?(onboarding: boolean): Promise<unknown>;
  saveResearchReport?(report: unknown): Promise<{ readonly ok?: boolean; readonly filename?: string } | null>;
  saveSocialImage?(dataUrl: string, filename: string): Promise<SavedFile | null>;
  saveGeneratedImage?(bytes: Uint8Array, filename: string): Promise<SavedFile | null>;
  /** Shows a saved file where it lies. */
  revealDownload?(path: string): Promise<unknown>;
  openFeedback?(): Promise<{ readonly ok?: boolean } | null>;
  openWritingComposer?(request?: unknown): Promise<unknown>;
  consumePendingTaskFeedback?(): Promise<{ readonly description?: string } | null>;
}

export interface StartupGlobal {
  status?(): Promise<Partial<RuntimeStartupSnapshot> | null | undefined>;
  retry?(): Promise<unknown>;
  /** The page's scripts are up. */
  initialized?(): Promise<unknown>;
  /** The page can take navigations. */
  navigationReady?(): Promise<unknown>;
}

/** Settled by the page controller once the first screen is in place. */
export interface ShellPresentation {
  readonly ready: Promise<true>;
  finish(): Promise<void>;
}
