// What a website's page tells of a field that somebody is in, and whose field it is.
import { isRecord, textOf } from '#shared/checks.ts';
import type { Bounds } from '#shell/types/index.ts';

/** Where a field is, as the engine knows it and not the page. */
export interface FieldOwner {
  /** Of the page's top document. */
  readonly topOrigin: string;
  /** Of the frame with the field. */
  readonly origin: string;
  readonly frameUrl: string;
}

/** The page's own word. */
export interface FormField {
  readonly type: string;
  readonly autocomplete: string;
  /** Tells the field from the page's others, now and next time. */
  readonly fieldKey: string;
}

export interface FieldRequest extends FormField {
  readonly origin: string;
  /** What is in the field. */
  readonly value: string;
  /** The list comes while the person writes there. Else they have turned to the field for it. */
  readonly isTyping: boolean;
  /** The field's box in its frame, in the page's own pixels. */
  readonly anchor?: Bounds | undefined;
  /** The same box on the screen. The page knows that place only from the pointer. */
  readonly screenAnchor?: Bounds | undefined;
}

export function readFieldRequest(message: unknown): FieldRequest | undefined {
  if (!isRecord(message)) return undefined;
  const { origin, type, autocomplete, fieldKey, value, isTyping, anchor, screenAnchor } = message;
  return {
    origin: textOf(origin),
    type: textOf(type ?? 'text'),
    autocomplete: textOf(autocomplete),
    fieldKey: textOf(fieldKey),
    value: textOf(value),
    isTyping: isTyping === true,
    anchor: boundsOf(anchor),
    screenAnchor: boundsOf(screenAnchor),
  };
}

function boundsOf(value: unknown): Bounds | undefined {
  if (!isRecord(value)) return undefined;
  const [x, y, width, height] = [value.x, value.y, value.width, value.height].map(Number) as [
    number,
    number,
    number,
    number,
  ];
  return [x, y, width, height].every(Number.isFinite) ? { x, y, width, height } : undefined;
}
