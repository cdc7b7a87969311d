import type { Modifiers } from '../types/index.ts';

export interface ParsedAccelerator extends Modifiers {
  readonly key: string;
}

const isMac = process.platform === 'darwin';

const MODIFIERS: Record<string, keyof Modifiers> = {
  commandorcontrol: isMac ? 'meta' : 'control',
  cmdorctrl: isMac ? 'meta' : 'control',
  command: 'meta',
  cmd: 'meta',
  control: 'control',
  ctrl: 'control',
  alt: 'alt',
  option: 'alt',
  shift: 'shift',
  meta: 'meta',
  super: 'meta',
};

/** Names of keys that differ from those of `KeyboardEvent.key`. */
const KEYS: Record<string, string> = {
  plus: '+',
  space: ' ',
  esc: 'Escape',
  return: 'Enter',
  up: 'ArrowUp',
  down: 'ArrowDown',
  left: 'ArrowLeft',
  right: 'ArrowRight',
};

/** The keys that a text names; nothing for one that names none. */
export function parseAccelerator(text: string): ParsedAccelerator | undefined {
  const names = text.split('+');
  const name = names.pop();
  const modifiers = names.map((one) => MODIFIERS[one.toLowerCase()]);
  if (!name || modifiers.includes(undefined)) return undefined;
  const has = (modifier: keyof Modifiers) => modifiers.includes(modifier);
  return {
    key: KEYS[name.toLowerCase()] ?? name,
    control: has('control'),
    alt: has('alt'),
    shift: has('shift'),
    meta: has('meta'),
  };
}

/** A shortcut as people read it in a menu. */
export function describeAccelerator(text: string): string {
  const parsed = parseAccelerator(text);
  if (!parsed) return '';
  const { control, alt, shift, meta, key } = parsed;
  const shown = key === ' ' ? 'Space' : key.replace('Arrow', '');
  const label = shown.length === 1 ? shown.toUpperCase() : shown;
  if (isMac) return `${control ? '⌃' : ''}${alt ? '⌥' : ''}${shift ? '⇧' : ''}${meta ? '⌘' : ''}${label}`;
  const modifiers = [control && 'Ctrl', alt && 'Alt', shift && 'Shift', meta && 'Super'];
  return [...modifiers.filter(Boolean), label].join('+');
}
