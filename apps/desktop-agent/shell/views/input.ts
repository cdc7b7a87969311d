import type { EngineSession, Params } from '../engine/connection.ts';
import { PRESS_IS_RELEASED, TAKE_PRESS } from '../pages/page-program.ts';
import { AGAIN_FORCE } from '../pages/presses.in-page.ts';
import type { KeyRule, KeyStroke, Modifiers, PointerInput, ViewInput } from '../types/index.ts';
import { applyKeyRules } from './key-rules.ts';
import type { LiveView } from './live-view.ts';

/** Keys without a character of their own, with the number the engine knows them by. */
const KEY_NUMBERS: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
};

/** The text that a key types when its name is another. */
const TEXTS: Record<string, string> = { Enter: '\r', Tab: '\t' };

/** Keys that mean something only together with the next, which carries them along. */
const UNREPEATABLE = /^(Control|Shift|Alt|AltGraph|Meta|CapsLock|NumLock|Fn|Dead|Process|Unidentified)$/;

export function canBeRepeated({ key }: KeyStroke): boolean {
  return !UNREPEATABLE.test(key);
}

export function createInput(live: LiveView, sharedRules: () => readonly KeyRule[]): ViewInput {
  async function pointer(event: PointerInput): Promise<void> {
    const { type, x, y, button = 'left', clicks = 1, deltaX = 0, deltaY = 0 } = event;
    const common = { x, y, modifiers: modifierBits(event) };
    const send = (params: Params<'Input.dispatchMouseEvent'>) =>
      live.session.send('Input.dispatchMouseEvent', params);
    if (type === 'move') await send({ ...common, type: 'mouseMoved' });
    if (type === 'wheel') await send({ ...common, type: 'mouseWheel', deltaX, deltaY });
    if (type === 'down' || type === 'click')
      await send({ ...common, type: 'mousePressed', button, clickCount: clicks });
    if (type === 'up' || type === 'click')
      await send({ ...common, type: 'mouseReleased', button, clickCount: clicks });
  }

  return {
    async setKeyRules(rules) {
      live.keyRules = rules;
      await applyKeyRules(live, [...rules, ...sharedRules()]);
    },
    press: (stroke) => pressKey(live, stroke),
    async insertText(text) {
      await takeKeyboard(live);
      await live.session.send('Input.insertText', { text });
    },
    pointer,
  };
}

/**
 * Presses a key in a view. `again`: the person has pressed it already, and the page is to have it though it keeps their
 * keys.
 */
export async function pressKey(live: LiveView, stroke: KeyStroke, again?: 'again'): Promise<void> {
  await takeKeyboard(live);
  await sendKey(live.session, stroke, again && live.pressedAgain);
}

/**
 * Presses the mouse where the person has done so while earlier keys were still waiting. Whoever holds the button down lets
 * go of it themselves.
 */
export async function pressPointerAgain(live: LiveView, modifiers: Partial<Modifiers>): Promise<void> {
  const { frames, session } = live;
  const place = (await frames.main.evaluate(TAKE_PRESS)) as { readonly x: number; readonly y: number } | null;
  if (!place) return;
  const button = { button: 'left', clickCount: 1, modifiers: modifierBits(modifiers) } as const;
  const press = { ...place, ...button };
  await session.send('Input.dispatchMouseEvent', { ...press, type: 'mousePressed', force: AGAIN_FORCE });
  if (await frames.main.evaluate(PRESS_IS_RELEASED))
    await session.send('Input.dispatchMouseEvent', { ...press, type: 'mouseReleased' });
}

/** Sends a key into the document that has the keyboard. `location` marks one that the person has pressed already. */
export async function sendKey(session: EngineSession, stroke: KeyStroke, location = 0): Promise<void> {
  const key = { ...describeKey(stroke), location };
  const { isAutoRepeat: autoRepeat = false } = stroke;
  const type = key.text ? 'keyDown' : 'rawKeyDown';
  await session.send('Input.dispatchKeyEvent', { ...key, type, autoRepeat });
  await session.send('Input.dispatchKeyEvent', { ...key, type: 'keyUp' });
}

/** Gives the view the keyboard if it hasn't got it: keys would never reach it. */
async function takeKeyboard(live: LiveView): Promise<void> {
  if (!live.state.current.focused) await live.takeKeyboard();
}

function describeKey(stroke: KeyStroke) {
  const { key } = stroke;
  // The signs have others: their characters' numbers are those of keys that move or delete.
  const letter = /^[a-z0-9 ]$/i.test(key) ? key.toUpperCase() : undefined;
  const commanding = stroke.control || stroke.meta || stroke.alt;
  const text = commanding ? undefined : (TEXTS[key] ?? (key.length === 1 ? key : undefined));
  return {
    key,
    code: codeOf(key),
    modifiers: modifierBits(stroke),
    windowsVirtualKeyCode: KEY_NUMBERS[key] ?? functionKeyNumber(key) ?? letter?.charCodeAt(0) ?? 0,
    ...(text !== undefined && { text }),
  };
}

function codeOf(key: string): string {
  if (/^[a-z]$/i.test(key)) return `Key${key.toUpperCase()}`;
  if (/^\d$/.test(key)) return `Digit${key}`;
  return key;
}

function functionKeyNumber(key: string): number | undefined {
  const number = /^F(\d+)$/.exec(key)?.[1];
  return number === undefined ? undefined : 111 + Number(number);
}

function modifierBits({ alt, control, meta, shift }: Partial<Modifiers>): number {
  return (alt ? 1 : 0) + (control ? 2 : 0) + (meta ? 4 : 0) + (shift ? 8 : 0);
}
