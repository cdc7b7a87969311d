export interface ComposerLayout {
  /** Lets the field grow with its text, up to a height in pixels. */
  resize(field: HTMLTextAreaElement | null, container: HTMLElement | null, maximumHeight?: number): void;
  dispose(): void;
}

export interface ComposerLayoutFeature {
  create(): ComposerLayout;
}
