import type { SurfaceEvents } from '../../surface-state.ts';

export interface TaskStarterHandlers {
  readonly onInput?: (field: HTMLTextAreaElement) => void;
  /** True when the key was taken: it then means nothing else. */
  readonly onKeyDown?: (event: SurfaceEvents['keydown']) => boolean | undefined;
  readonly onSubmit?: () => void;
  readonly onAdd?: (button: HTMLElement) => void;
  readonly onVoiceMode?: (button: HTMLElement) => void;
  readonly onPrivateToggle?: () => void;
  readonly onResize?: () => void;
}

export interface ComposerIntent {
  readonly kind?: 'task' | 'navigate';
  /** The site that would open, as it is shown. */
  readonly domain?: string;
}

/** Whether the next task of Home runs in a private session. */
export interface PrivateDraft {
  isDraft(): boolean;
  setDraft(isPrivate: unknown): boolean;
}

export interface DemonstrationOptions {
  readonly isActive?: () => boolean;
}

/** The composer of Home. */
export interface TaskStarterFeature {
  configure(handlers: TaskStarterHandlers): void;
  setIntent(intent?: ComposerIntent): void;
  /** Types a prompt into the field for the user to watch; true when it ran to the end. It submits nothing. */
  demonstrate(text: string, options?: DemonstrationOptions): Promise<boolean>;
  readonly privacy: PrivateDraft;
  dispose(): void;
}
