export interface LaterOptions {
  /** It stays until the person presses it. */
  readonly lasts?: boolean;
}

export interface ToastFeature {
  /** Shows one notice; anything but a text with something in it is ignored. */
  show(message: unknown): void;
  /** Shows one that takes no other's place, and that comes back when another has taken its own. */
  showLater(message: string, options?: LaterOptions): void;
  dismiss(): void;
}
