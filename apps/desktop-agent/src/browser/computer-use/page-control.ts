// The hands and eyes of computer use: input, screenshots, and the wait for a page that an action has changed.
import type { Page } from 'playwright-core';

import {
  type ComputerAction,
  isSelectAllAction,
  type Point,
  type Viewport,
} from '#shared/browser/computer-action.ts';
import { codedError, errorMessage } from '#shared/coded-error.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { captureBrowserViewport } from '../native/viewport-capture.ts';
import { pauseUnlessCancelled } from '../safety/bounded-read.ts';
import { type ComputerPageState, readPageState } from './page-state.in-page.ts';

type Signal = AbortSignal | null | undefined;

const POLL_MS = 100;
/**
 * What an evaluation fails with when a navigation replaces the document under it.
 */
const REPLACED_DOCUMENT = /Execution context was destroyed|Cannot find context/;

/** From the model's names of keys, in upper case, to the keyboard's. Any other passes unchanged. */
const KEY_MAP: Readonly<Partial<Record<string, string>>> = {
  ENTER: 'Enter',
  TAB: 'Tab',
  ESC: 'Escape',
  ESCAPE: 'Escape',
  BACKSPACE: 'Backspace',
  DELETE: 'Delete',
  SPACE: 'Space',
  CTRL: 'Control',
  CONTROL: 'Control',
  ALT: 'Alt',
  SHIFT: 'Shift',
  META: 'Meta',
  CMD: 'Meta',
  ARROWUP: 'ArrowUp',
  ARROWDOWN: 'ArrowDown',
  ARROWLEFT: 'ArrowLeft',
  ARROWRIGHT: 'ArrowRight',
};

/**
 * Coordinates are CSS pixels of the viewport. The signal can cut short a drag or a wait; the other
 * actions run to their end.
 */
export async function executeComputerAction(page: Page, action: ComputerAction, signal?: Signal) {
  const { mouse, keyboard } = page;
  switch (action.type) {
    case 'click':
      return mouse.click(action.x, action.y, { button: action.button });
    case 'double_click':
      return mouse.dblclick(action.x, action.y, { button: action.button });
    case 'move':
      return mouse.move(action.x, action.y);
    case 'drag':
      return drag(page, action.path, signal);
    case 'scroll':
      // The wheel acts on what lies under the pointer, so the pointer has to be there first.
      await mouse.move(action.x, action.y);
      return mouse.wheel(action.scroll_x, action.scroll_y);
    case 'type':
      // Enters the text as a whole, without key events, so a line break in it does not press
      // Enter.
      return keyboard.insertText(action.text);
    case 'keypress':
      // Playwright turns this into Meta on macOS and Control elsewhere, whichever of them the
      // model named.
      if (isSelectAllAction(action)) return keyboard.press('ControlOrMeta+a');
      // For example, ['CTRL', 'Enter'] becomes 'Control+Enter', and a plain 'a' stays as it is.
      return keyboard.press(action.keys.map((key) => KEY_MAP[key.toUpperCase()] ?? key).join('+'));
    case 'wait':
      return pauseUnlessCancelled(500, signal);
    case 'screenshot':
      return;
  }
}

/**
 * The path needs at least one point. With a single one this is a press and a release on the spot.
 */
async function drag({ mouse }: Page, [start, ...rest]: readonly Point[], signal: Signal): Promise<void> {
  await mouse.move(start!.x, start!.y);
  await mouse.down();
  try {
    for (const { x, y } of rest) {
      throwIfRequestCancelled(signal);
      await mouse.move(x, y);
    }
  } finally {
    // Also after a cancellation or an error, or the button would stay down for whatever uses the
    // page next.
    await mouse.up();
  }
}

export async function viewportOf(page: Page): Promise<Viewport> {
  // Playwright gives null when no fixed viewport was set. The page is then asked for its own size.
  return page.viewportSize() ?? page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
}

/** A PNG of the viewport, or of a box in it, with one pixel to a CSS pixel whatever the zoom and the screen. */
export async function captureAtCssScale(
  page: Page,
  signal?: Signal,
  clip?: Point & Viewport,
): Promise<Buffer> {
  const [png, viewport] = await Promise.all([captureBrowserViewport(page, signal), viewportOf(page)]);
  // A PNG holds its width in the four bytes from offset 16. When it equals the CSS width, the
  // picture needs no scaling and the canvas is not loaded.
  if (!clip && png.readUInt32BE(16) === viewport.width) return png;
  const { createCanvas, loadImage } = await import('@napi-rs/canvas');
  const { x, y, width, height } = clip ?? { x: 0, y: 0, ...viewport };
  const canvas = createCanvas(Math.ceil(width), Math.ceil(height));
  // Draws the whole picture at viewport size, moved so that the box starts at the corner. With a
  // viewport 1000 wide, a picture 2000 wide and a box at x 100 of width 50, the canvas shows CSS
  // pixels 100 to 150.
  canvas.getContext('2d').drawImage(await loadImage(png), -x, -y, viewport.width, viewport.height);
  return canvas.encode('png');
}

export function computerPageState(page: Page): Promise<ComputerPageState> {
  return page.evaluate(readPageState);
}

/** Waits until the page differs from how it was and has come to rest. That proves no success and grants nothing. */
export async function waitForComputerPageChange(
  page: Page,
  before: ComputerPageState,
  options: { readonly signal?: Signal; readonly timeoutMs?: number; readonly quietMs?: number } = {},
): Promise<void> {
  const { signal, timeoutMs = 10_000, quietMs = 300 } = options;
  const deadline = Date.now() + timeoutMs;
  let last: ComputerPageState | null = null;
  let changed = false;
  let quietSince = 0;
  while (Date.now() < deadline) {
    throwIfRequestCancelled(signal);
    const state = await computerPageState(page).catch((error) => {
      // Null stands for the moment between two documents. It is kept as last, so the quiet time
      // starts afresh with the next state.
      if (REPLACED_DOCUMENT.test(errorMessage(error))) return null;
      throw error;
    });
    if (state) {
      // Stays true once set, so a page that changes and then changes back also counts as changed.
      changed ||= differ(state, before);
      // A state first seen at 0 ms and still the same at each poll ends the wait at about 300 ms.
      // Any difference, a loading document or a busy element sets the clock back.
      if (!last || differ(state, last) || !state.ready || state.busy) quietSince = Date.now();
      else if (changed && Date.now() - quietSince >= quietMs) return;
    }
    last = state;
    await pauseUnlessCancelled(POLL_MS, signal);
  }
  // Reached when the page never changed as well as when it never came to rest.
  throw codedError('COMPUTER_PAGE_UPDATE_TIMEOUT', 'Browser page did not finish updating.');
}

function differ(one: ComputerPageState, other: ComputerPageState): boolean {
  // Whether the document is ready is left out here, because the wait looks at it directly.
  return (['url', 'documentTime', 'text', 'busy'] as const).some((fact) => one[fact] !== other[fact]);
}
