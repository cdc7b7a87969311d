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
  /** Opens the panel for a composer. `keyboard`: asked with the keys, which also close it again. */
  open(composer: Element | null, options?: { readonly keyboard?: boolean }): Promise<ComposerWritingAnswer>;
  /** Tells what AI Write has to know of the composers. Until then every one counts as private. */
  configure(options: {
    readonly isPrivate: (composer: Element) => boolean;
    /** The conversation whose text a composer holds now. */
    readonly conversationOf?: (composer: Element) => string;
    /** Called when AI Write has changed a composer's text. */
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
