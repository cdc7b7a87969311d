export type ComposerField = HTMLElement;

export interface ComposerAddMenuHandlers {
  readonly onBeforeOpen?: (composer: ComposerField | null) => void;
  readonly onAttach?: (composer: ComposerField | null) => void;
  readonly onActions?: ((composer: ComposerField | null) => void) | undefined;
  readonly onWriting?: (composer: ComposerField | null) => void;
  readonly onPrivate?: (composer: ComposerField | null) => void;
}

export type ComposerAddAction = 'attach' | 'actions' | 'writing' | 'private';

export interface ComposerAddMenuState {
  readonly open: boolean;
  readonly left: number;
  readonly top: number;
  /** The button that opened the menu, and the field it serves. */
  readonly owner: HTMLElement | null;
  readonly composer: ComposerField | null;
}

/** One menu for the add buttons of all composers. */
export interface ComposerAddMenuFeature {
  subscribe(listener: () => void): () => void;
  snapshot(): ComposerAddMenuState;
  configure(handlers: ComposerAddMenuHandlers): void;
  /** False when the menu would be empty for this composer. */
  hasItems(composer: ComposerField | null): boolean;
  open(owner: HTMLElement | null, composer: ComposerField | null): void;
  close(options?: { readonly restoreFocus?: boolean }): void;
  toggle(owner: HTMLElement | null, composer: ComposerField | null): void;
  select(action: ComposerAddAction): void;
  position(size?: { readonly width?: number; readonly height?: number }): void;
  isOpen(): boolean;
  owns(element: unknown): boolean;
  /** For presses in a window of its own, which this page does not hear. */
  handleOutsidePointer(event: PointerEvent): void;
  dispose(): void;
}
