// Somebody may talk for minutes in one row of captions. It is kept in pieces, which give the same row again.
import type { MeetingCaption } from './note.ts';

const LONGEST = 1200;
/**
 * Where the last space of a piece may stand. A piece that ends at one is shorter than one that ends within
 * unspaced writing.
 */
const LAST_SPACE = LONGEST - 2;
const FIRST_SPACE = LONGEST - 200;

/**
 * Cuts a row of captions into pieces. The places don't depend on what follows: a row that has grown gives the same
 * first pieces again.
 */
export function cutCaption(caption: MeetingCaption): MeetingCaption[] {
  const pieces: MeetingCaption[] = [];
  for (let rest = caption.text; rest; ) {
    const length = lengthOfPiece(rest);
    pieces.push({ ...caption, text: rest.slice(0, length) });
    rest = rest.slice(length).trimStart();
  }
  return pieces;
}

export function joinCaptions(pieces: readonly MeetingCaption[]): MeetingCaption[] {
  const rows: MeetingCaption[] = [];
  let last: MeetingCaption | undefined;
  for (const piece of pieces) {
    const row = rows.at(-1);
    if (row && last && isCutFrom(last, piece)) {
      rows[rows.length - 1] = { ...row, text: row.text + spaceAfter(last) + piece.text };
    } else rows.push(piece);
    last = piece;
  }
  return rows;
}

function lengthOfPiece(text: string): number {
  if (text.length <= LONGEST) return text.length;
  const space = text.lastIndexOf(' ', LAST_SPACE);
  if (space > FIRST_SPACE) return space;
  // No letter is cut in half.
  return /[\uD800-\uDBFF]/.test(text.charAt(LONGEST - 1)) ? LONGEST - 1 : LONGEST;
}

const spaceAfter = ({ text }: MeetingCaption) => (text.length > LAST_SPACE ? '' : ' ');

const isCutFrom = (piece: MeetingCaption, next: MeetingCaption) =>
  piece.text.length > FIRST_SPACE &&
  piece.speaker === next.speaker &&
  piece.capturedAt === next.capturedAt &&
  lengthOfPiece(piece.text + spaceAfter(piece) + next.text) === piece.text.length;
