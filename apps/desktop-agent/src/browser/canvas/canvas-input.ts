import type { Page } from 'playwright-core';

import type { CalculatedEntries } from '#shared/browser/task.ts';
import { createSchemaTest, list, pattern, record } from '#shared/catalog/json-schema.ts';
import { membersOf, type Unread } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import { deepFreeze } from '#shared/deep-freeze.ts';
import { pauseUnlessCancelled } from '../safety/bounded-read.ts';
import type { PageAutomationSession, ToolSession } from '../session/session.ts';
import { canvasChange } from './canvas.in-page.ts';
import type { CanvasSurface } from './rendered-state.ts';

/** A click at a position inside a surface, and the letter or digit typed after it. */
export interface CanvasEntry {
  readonly x: number;
  readonly y: number;
  readonly key?: string;
}

export interface CanvasInput {
  readonly surface: string;
  readonly entries: readonly CanvasEntry[];
}

/** The result of an offline calculation. It feeds one input, and only while its surfaces look the same. */
export interface CanvasCalculation {
  /** JSON text. */
  readonly result: string;
  readonly sourceState: readonly Pick<CanvasSurface, 'id' | 'hash'>[];
  readonly entriesConsumed?: boolean;
}

const SURFACE = { type: 'string' };
const POSITION = { type: 'number', minimum: 0 };
const ENTRIES = list(record({ x: POSITION, y: POSITION }, { key: pattern('^[a-zA-Z0-9]$') }), 81, 1);
const FROM_CALCULATION = { type: 'boolean', const: true };

/** The tool with which the planner clicks and types inside one canvas. */
export const canvasInputTool = deepFreeze({
  name: 'browser_canvas_input',
  contractVersion: 1,
  inputSchema: {
    ...record({ surface: SURFACE }, { fromCalculation: FROM_CALCULATION, entries: ENTRIES }),
    oneOf: [{ required: ['entries'] }, { required: ['fromCalculation'] }],
  },
});

const isCanvasInput = createSchemaTest<CanvasInput>(record({ surface: SURFACE, entries: ENTRIES }));
const isCalculatedInput = createSchemaTest<{ surface: string }>(
  record({ surface: SURFACE, fromCalculation: FROM_CALCULATION }),
);

/** The entries that will run, whether they were given or calculated, so that the review sees them. */
export function resolveCanvasInput(
  args: unknown,
  surfaces: readonly CanvasSurface[],
  calculation: CanvasCalculation | null,
): CanvasInput {
  if (!Object.hasOwn(membersOf(args), 'fromCalculation')) return checkInput(args, surfaces).input;
  if (!isCalculatedInput(args) || !calculation || calculation.entriesConsumed) {
    throw new Error('Calculated canvas input is unavailable.');
  }
  const surface = surfaces.find(({ id }) => id === args.surface);
  if (!calculation.sourceState.some(({ id, hash }) => id === surface?.id && hash === surface.hash)) {
    throw new Error('Calculated canvas input is stale.');
  }
  const { entries } = membersOf(JSON.parse(calculation.result) as Unread<CalculatedEntries>);
  return checkInput({ surface: args.surface, entries }, surfaces).input;
}

/** Gives the surface that the arguments name, or throws. */
export function validateCanvasInput(args: unknown, surfaces: readonly CanvasSurface[]): CanvasSurface {
  return checkInput(args, surfaces).surface;
}

function checkInput(input: unknown, surfaces: readonly CanvasSurface[]) {
  if (isCanvasInput(input)) {
    const surface = surfaces.find(({ id }) => id === input.surface);
    if (surface && input.entries.every(({ x, y }) => x < surface.width && y < surface.height)) {
      return { input, surface };
    }
  }
  throw new Error('Invalid canvas input.');
}

/** Enters one entry after the other while the canvas stays as it was. What was entered stays when it does not. */
export async function executeCanvasInput(
  page: Page,
  session: PageAutomationSession,
  args: unknown,
  surfaces: readonly CanvasSurface[],
  signal?: AbortSignal | null,
  onProgress?: (done: number, total: number) => void,
): Promise<string> {
  const { input, surface } = checkInput(args, surfaces);
  const { entries } = input;
  const { element, x, y, width, height } = surface;
  const url = page.url();

  async function changeAt(point: CanvasEntry) {
    if (session.dialogOpen) return 'dialog';
    if (page.url() !== url) return 'navigation';
    // A page that opens a dialog meanwhile does not answer.
    const { promise: dialog, resolve } = Promise.withResolvers<'dialog'>();
    const onDialog = () => resolve('dialog');
    page.on('dialog', onDialog);
    const read = element.evaluate(canvasChange, { box: { x, y, width, height }, point });
    return Promise.race([read.catch(() => 'detached' as const), dialog]).finally(() =>
      page.off('dialog', onDialog),
    );
  }

  async function checkTarget(entry: CanvasEntry): Promise<void> {
    signal?.throwIfAborted();
    const canvasTargetReason = await changeAt(entry);
    if (!canvasTargetReason) return;
    throw codedError('BROWSER_CANVAS_TARGET_CHANGED', 'Canvas target changed or is covered.', {
      canvasTargetReason,
    });
  }

  async function enterAll(hands: ToolSession): Promise<void> {
    for (const [index, entry] of entries.entries()) {
      const done = index + 1;
      await checkTarget(entry);
      await hands.call('browser_mouse_click_xy', { x: x + entry.x, y: y + entry.y }, signal);
      await checkTarget(entry);
      if (entry.key) await hands.call('browser_press_key', { key: entry.key }, signal);
      onProgress?.(done, entries.length);
      // The pauses let the page's delayed updates surface.
      if (done === entries.length) return pauseUnlessCancelled(250, signal);
      if (done % 8 === 0) await pauseUnlessCancelled(150, signal);
      await checkTarget(entry);
    }
  }

  await session.withCanvasInput(enterAll, signal);
  return 'Canvas inputs executed; inspect the fresh image to verify the outcome.';
}
