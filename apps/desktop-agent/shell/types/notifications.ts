import type { Emitter } from './events.ts';
import type { Outcome } from './outcome.ts';

export interface Notifications {
  readonly supported: boolean;
  show(options: NotificationOptions): Promise<Outcome<ShownNotification>>;
}

export interface NotificationOptions {
  readonly title: string;
  readonly body?: string;
  /** A PNG image. */
  readonly icon?: Uint8Array;
  readonly silent?: boolean;
}

export interface ShownNotification
  extends Emitter<{
    shown: undefined;
    clicked: undefined;
    closed: undefined;
    failed: { readonly message: string };
  }> {
  close(): Promise<void>;
}
