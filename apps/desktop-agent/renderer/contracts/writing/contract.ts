import type { GuidingAgentTask } from '../skills/settings-agents.ts';

/** The writing assistant. */
export interface WritingContract {
  features: {
    composerWriting: ComposerWritingFeature;
    writingAgentTask: GuidingAgentTask;
  };
}

/** AI Write in the page's own prompt boxes. */
export interface ComposerWritingFeature {
  /** `keyboard`: asked with the keys, which also close the panel again. */
  open(composer: Element | null, options?: { readonly keyboard?: boolean }): Promise<ComposerWritingAnswer>;
  /** Until this is known, every composer counts as private. */
  configure(options: {
    readonly isPrivate: (composer: Element) => boolean;
    /** Whose text a composer holds now. */
    readonly conversationOf?: (composer: Element) => string;
    /** AI Write has changed a composer's text. */
    readonly onWritten?: () => void;
  }): void;
  isOpen(): boolean;
  dispose(): void;
}

export interface ComposerWritingAnswer {
  readonly ok: boolean;
  readonly open?: boolean;
  readonly reason?: string | undefined;
}
