import type { KeyboardExtension, XEvent } from 'x11';
import { answerTo, connectToDisplay } from './client.ts';

const CONTROL = 4;
const ALT = 8;
const CORE_KEYBOARD = 0x100;
const MODIFIERS_CHANGED = 4;

/** Knows of the Control key also while a part of the engine's own has the keyboard and no page sees a key. */
export interface ControlKey {
  /** Whether it is held, or was at most so long ago. */
  wasHeld(withinMs: number): Promise<boolean>;
  release(): void;
}

/** The display tells which modifiers are held, and nothing of what is typed. */
export async function watchControlKey(): Promise<ControlKey> {
  const { client } = await connectToDisplay();
  let isHeld = false;
  let heldUntil = Number.NEGATIVE_INFINITY;
  client.on('error', () => {});
  client.on('event', ({ name, mods }: XEvent) => {
    if (name !== 'XkbStateNotify') return;
    if (isHeld) heldUntil = performance.now();
    isHeld = (mods & CONTROL) !== 0;
    // With Alt held it was another shortcut, such as Alt+F4, which closes the window on purpose.
    if (!isHeld && mods & ALT) heldUntil = Number.NEGATIVE_INFINITY;
  });
  const keyboard = await answerTo<KeyboardExtension>((done) => client.require('xkb', done)).catch((error) => {
    client.terminate();
    throw error;
  });
  keyboard.SelectEvents(CORE_KEYBOARD, MODIFIERS_CHANGED, 0, MODIFIERS_CHANGED, 0, 0);

  return Object.freeze({
    async wasHeld(withinMs: number) {
      // All that happened before comes before the answer.
      const { mods } = await answerTo<{ mods: number }>((done) => keyboard.GetState(CORE_KEYBOARD, done));
      return (mods & CONTROL) !== 0 || performance.now() - heldUntil < withinMs;
    },
    release: () => client.terminate(),
  });
}
