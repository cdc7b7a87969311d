export interface ToastFeature {
  /** Shows one notice; anything but a text with something in it is ignored. */
  show(message: unknown): void;
  dismiss(): void;
}
