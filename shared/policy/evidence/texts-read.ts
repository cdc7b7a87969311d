import { listOf, membersOf, type Unread } from '../../checks.ts';
import type { ReadEvidence } from './describe-evidence.ts';
import type { ProjectedEvidence } from './project-evidence.ts';

/** Pieces of a long text that follow one another. `nextOffset` tells where it goes on; null at its end. */
export interface TextRead {
  readonly reference: string;
  readonly path: string;
  readonly offset: number;
  readonly text: string;
  readonly nextOffset: number | null;
}

/**
 * What was read piece by piece of results that were too large to be shown. Only the offsets tell what follows what: with
 * stand-ins for its secrets, a piece is not as long as it was.
 */
export function textsRead(transcript: unknown): TextRead[] {
  const pieces = new Map<string, TextRead>();
  for (const entry of listOf(transcript)) {
    const { result } = membersOf(entry as Unread<ProjectedEvidence>);
    const { reference, path, offset, value, nextOffset } = membersOf(result as Unread<ReadEvidence>);
    if (typeof reference !== 'string' || typeof value !== 'string' || typeof offset !== 'number') continue;
    const goesOn = typeof nextOffset === 'number' && nextOffset > offset;
    const piece = {
      reference,
      path: String(path),
      offset,
      text: value,
      nextOffset: goesOn ? nextOffset : null,
    };
    const same = pieces.get(placeOf(piece, offset));
    if (!same || same.text.length < value.length) pieces.set(placeOf(piece, offset), piece);
  }
  const after = (piece: TextRead) => pieces.get(placeOf(piece, piece.nextOffset));
  const later = new Set([...pieces.values()].map(after));
  return [...pieces.values()]
    .filter((piece) => !later.has(piece))
    .map((first) => {
      let { text, nextOffset } = first;
      for (let next = after(first); next; next = after(next)) {
        text += next.text;
        nextOffset = next.nextOffset;
      }
      return { ...first, text, nextOffset };
    });
}

const placeOf = ({ reference, path }: TextRead, offset: number | null) => `${reference}${path} ${offset}`;
