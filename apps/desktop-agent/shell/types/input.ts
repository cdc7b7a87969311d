export interface ViewInput {
  /**
   * Rules for keys that the host wants for itself in this view. They are decided inside the page at the moment of
   * the press, so they have to be there before; giving new ones replaces the old ones.
   */
  setKeyRules(rules: readonly KeyRule[]): Promise<void>;
  /** Presses and releases a key as if the person had: the view gets the keyboard, the page a trusted event. */
  press(key: KeyStroke): Promise<void>;
  insertText(text: string): Promise<void>;
  pointer(event: PointerInput): Promise<void>;
}

/** What the person types while the keyboard is on its way from one view to another. */
export interface ViewTyping {
  /**
   * Gives the view the keyboard. Its page gets `first` and then, in order, all that the person has typed since a key
   * whose rule `leadsAway`. False when the view can't have it: behind a dialog, or in a window that isn't in front.
   * With `ready` they wait for that, and go back to where they were typed when it fails.
   */
  receiveTyping(first?: KeyStroke, ready?: Promise<unknown>): Promise<boolean>;
  /** Such a key has led nowhere: unless another view has received it, what was typed since is this page's after all. */
  returnTyping(): Promise<void>;
}

export interface Modifiers {
  readonly control: boolean;
  readonly alt: boolean;
  readonly shift: boolean;
  readonly meta: boolean;
}

export interface KeyStroke extends Partial<Modifiers> {
  /** As in `KeyboardEvent.key`: `a`, `Enter`, `ArrowLeft`. */
  readonly key: string;
  /** The key is held down, and this isn't its first press. */
  readonly isAutoRepeat?: boolean;
}

/**
 * A key that the host takes, before the page or after it. The engine's own shortcuts never act, with or without rules:
 * no key reloads, closes or opens anything unless the host does it.
 */
export interface KeyRule extends Partial<Modifiers> {
  /** Compared without regard to case. Leave out a modifier to accept it either way. */
  readonly key?: string;
  /** The physical key, such as `KeyA`. */
  readonly code?: string;
  /** `before-page`: the page never sees it. `after-page`: only when the page does nothing with it. */
  readonly take: 'before-page' | 'after-page';
  /** What is typed next is meant for the view that will `receiveTyping`. */
  readonly leadsAway?: boolean | undefined;
  /** Pressed again before anything was typed, it acts at once instead of waiting for that view. */
  readonly repeats?: boolean | undefined;
}

export interface KeyPress extends Modifiers {
  readonly type: 'keyDown' | 'keyUp';
  readonly key: string;
  readonly code: string;
  readonly isAutoRepeat: boolean;
  /** A rule applied: the press is the host's and the page does nothing with it. */
  readonly taken: boolean;
  /** The page was busy, and the person has gone to another since. */
  readonly isOutdated?: boolean;
}

export interface PointerInput extends Partial<Modifiers> {
  readonly type: 'move' | 'down' | 'up' | 'click' | 'wheel';
  readonly x: number;
  readonly y: number;
  readonly button?: 'left' | 'middle' | 'right';
  readonly clicks?: number;
  readonly deltaX?: number;
  readonly deltaY?: number;
}
