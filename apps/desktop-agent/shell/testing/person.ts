import type { FramePage } from '../internals.ts';
import { insideOf } from '../shell.ts';
import type { Shell } from '../types/index.ts';

/** Answers what the shell itself asks a person: dialogs, file choosers and menus. */
export interface Person {
  /** Waits for a panel with such a button, menu item or file, and presses it. */
  press(label: string): Promise<void>;
  /** Types into the panel that has the keyboard. */
  type(text: string): Promise<void>;
  key(key: string): Promise<void>;
  /** What the topmost panel says; empty without one. */
  read(): Promise<string>;
}

const PATIENCE_MS = 60_000;

export function createPerson(shell: Shell): Person {
  const { framePages } = insideOf(shell);

  /** A question stands in the window of its page, which need not be the one that has the focus. */
  async function page(): Promise<FramePage> {
    for (const window of shell.windows.all) {
      if (window.state.closed) continue;
      const one = framePages.any(window);
      if ((await one.call(readPanel).catch(() => '')) !== '') return one;
    }
    return framePages.any();
  }

  async function press(label: string): Promise<void> {
    const deadline = Date.now() + PATIENCE_MS;
    while (!(await (await page()).call(pressLabel, label)))
      if (Date.now() > deadline) throw new Error(`Nothing says "${label}", but: ${await read()}`);
  }

  const read = async () => (await page()).call(readPanel);

  return Object.freeze({
    press,
    read,
    async type(text: string) {
      const { call, session } = await page();
      await call(untilItAnswers);
      await session.send('Input.insertText', { text });
    },
    async key(key: string) {
      const { call, session } = await page();
      await call(untilItAnswers);
      const text = key === 'Enter' ? '\r' : key.length === 1 && key;
      const common = { key, ...(text && { text }), ...(key === 'Enter' && { windowsVirtualKeyCode: 13 }) };
      const numbers: Record<string, number> = { Escape: 27, ArrowDown: 40, ArrowRight: 39, ArrowUp: 38 };
      const code = numbers[key];
      const event = { ...common, ...(code && { windowsVirtualKeyCode: code }) };
      await session.send('Input.dispatchKeyEvent', {
        type: text ? 'keyDown' : 'rawKeyDown',
        ...event,
      });
      await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
    },
  });
}

/** These run in the frame page. */
async function pressLabel(label: string): Promise<boolean> {
  await new Promise((resolve) => setTimeout(resolve, 10));
  const roots = [...document.querySelectorAll('div')].flatMap(({ shadowRoot }) => shadowRoot ?? []);
  const panel = roots.flatMap((root) => [...root.querySelectorAll<HTMLElement>('dialog[open]')]).at(-1);
  const buttons = [...(panel?.querySelectorAll('button') ?? [])];
  const button = buttons.find((one) => (one.querySelector('span') ?? one).textContent === label);
  button?.click();
  return button !== undefined;
}

/** A question takes no key before the person can have seen it. */
async function untilItAnswers(): Promise<void> {
  // A question that has moved or grown hears of that ten times a second, and a person is slower.
  await new Promise((resolve) => setTimeout(resolve, 150));
  const roots = [...document.querySelectorAll('div')].flatMap(({ shadowRoot }) => shadowRoot ?? []);
  while (roots.some((root) => root.querySelector('dialog[open][aria-disabled]')))
    await new Promise((resolve) => setTimeout(resolve, 10));
}

function readPanel(): string {
  const roots = [...document.querySelectorAll('div')].flatMap(({ shadowRoot }) => shadowRoot ?? []);
  return (
    roots.flatMap((root) => [...root.querySelectorAll<HTMLElement>('dialog[open]')]).at(-1)?.textContent ?? ''
  );
}
