// Where the voice overlay lies: its panel, the bar of a question and the chip of a dictation.
import type { VoiceOverlayLayout } from '#shared/voice/overlay.ts';
import type { Bounds, Point, Screens, Size } from '#shell/types/index.ts';
import { workAreaMatching } from '../../windows/contract.ts';

const COLLAPSED: Size = { width: 64, height: 64 };
const PANEL_WIDTH = 620;
const PANEL_HEIGHTS = { ready: 76, result: 220 };
const SHORTCUT: Size = { width: 460, height: 60 };
const DICTATION_SHORTCUT: Size = { width: 144, height: 40 };
const DISPLAY_INSET = 12;
const FIELD_GAP = 12;
const SHORTCUT_VERTICAL_OFFSET = 6;
/** How many times higher than its caret a field of one line is at most. */
const ONE_LINE = 2.5;

/** Where the person types, as far as it is known. */
export interface VoiceAnchor {
  readonly inputFrame?: Bounds | null;
  readonly caretFrame?: Bounds | null;
}

export function createVoicePlacement(screens: Screens) {
  const workAreaAt = ({ x, y }: Point) => workAreaMatching(screens, { x, y, width: 1, height: 1 });

  /** The panel stays on the display that the overlay is on; without one it opens where the pointer is. */
  async function voiceOverlayBounds(
    expanded: boolean,
    layout: VoiceOverlayLayout,
    current: Bounds | undefined,
  ): Promise<Bounds> {
    const workArea = workAreaAt(current ? centreOf(current) : await screens.pointer());
    if (!expanded) return spotlightOverlayBounds(workArea, COLLAPSED);
    const width = Math.min(PANEL_WIDTH, workArea.width - 40);
    const height = Math.min(PANEL_HEIGHTS[layout], workArea.height - 96);
    return spotlightOverlayBounds(workArea, { width, height });
  }

  async function voiceShortcutBounds(anchor: VoiceAnchor | undefined, compact: boolean): Promise<Bounds> {
    const size = compact ? DICTATION_SHORTCUT : SHORTCUT;
    const caret = anchor?.caretFrame ?? undefined;
    const field = anchor?.inputFrame ?? undefined;
    const reference = caret ?? field;
    if (reference) {
      const workArea = workAreaAt(centreOf(reference));
      const beside = caret
        ? caretVoiceShortcutBounds(workArea, caret, size, field)
        : anchoredVoiceShortcutBounds(workArea, reference, size);
      if (beside) return beside;
    }
    return bottomCenterOverlayBounds(workAreaAt(await screens.pointer()), size);
  }

  return Object.freeze({ voiceOverlayBounds, voiceShortcutBounds });
}

export type VoicePlacement = ReturnType<typeof createVoicePlacement>;

export function spotlightOverlayBounds(workArea: Bounds, { width, height }: Size): Bounds {
  const x = workArea.x + Math.round((workArea.width - width) / 2);
  return { x, y: workArea.y + Math.max(48, Math.round(workArea.height * 0.16)), width, height };
}

export function bottomCenterOverlayBounds(workArea: Bounds, size: Size): Bounds {
  const width = Math.min(size.width, workArea.width - 32);
  const height = Math.min(size.height, workArea.height - 32);
  const x = workArea.x + Math.round((workArea.width - width) / 2);
  return { x, y: Math.max(workArea.y + 24, workArea.y + workArea.height - height - 32), width, height };
}

/** Where the bar stands at a field: above it, or below where there is no room above. */
export function anchoredVoiceShortcutBounds(
  workArea: Bounds,
  field: Bounds,
  size: Partial<Size> = {},
): Bounds | undefined {
  if (!isFrame(workArea) || !isFrame(field)) return undefined;
  const wanted = isFrame({ x: 0, y: 0, width: 0, height: 0, ...size }) ? (size as Size) : SHORTCUT;
  const width = Math.min(wanted.width, Math.max(1, workArea.width - 2 * DISPLAY_INSET));
  const height = Math.min(wanted.height, Math.max(1, workArea.height - 2 * DISPLAY_INSET));
  const left = workArea.x + DISPLAY_INSET;
  const top = workArea.y + DISPLAY_INSET;
  const right = workArea.x + workArea.width - width - DISPLAY_INSET;
  const bottom = workArea.y + workArea.height - height - DISPLAY_INSET;
  const above = field.y - height - FIELD_GAP;
  const y = (above >= top ? above : field.y + field.height + FIELD_GAP) - SHORTCUT_VERTICAL_OFFSET;
  return {
    x: Math.round(clamp(field.x, left, right)),
    y: Math.round(clamp(y, top, bottom)),
    width: Math.round(width),
    height: Math.round(height),
  };
}

/** Where the bar stands at a caret: beside the line that is written, without covering a field of one line. */
export function caretVoiceShortcutBounds(
  workArea: Bounds,
  caret: Bounds,
  size: Size,
  field?: Bounds,
): Bounds | undefined {
  const isOneLine = field !== undefined && field.height < caret.height * ONE_LINE;
  const line = isOneLine ? { ...caret, y: field.y, height: field.height } : caret;
  return anchoredVoiceShortcutBounds(workArea, line, size);
}

/** What is clicked to give the person's field the keyboard back. */
export function voiceShortcutFocusPoint(anchor: VoiceAnchor | undefined): Point | undefined {
  const frame = [anchor?.caretFrame, anchor?.inputFrame].find(isFrame);
  return frame && centreOf(frame);
}

export function isFrame(value: unknown): value is Bounds {
  if (typeof value !== 'object' || value === null) return false;
  const { x, y, width, height } = value as Partial<Record<keyof Bounds, unknown>>;
  return [x, y, width, height].every(Number.isFinite) && Number(width) > 0 && Number(height) > 0;
}

function centreOf({ x, y, width, height }: Bounds): Point {
  return { x: Math.round(x + width / 2), y: Math.round(y + height / 2) };
}

function clamp(value: number, least: number, most: number): number {
  return most < least ? least : Math.min(Math.max(value, least), most);
}
