import type { FieldPlace } from './field-finder.in-page.ts';
import type { TextChange } from './text-comparison.in-page.ts';

/**
 * Tells what the person has left in the document, whenever that has changed, and what became of a text of theirs where
 * somebody else's stands by now.
 */
export type LeftPageChannel = 'orvan-browser-page:left' | 'orvan-browser-page:met-other-text';

/** What stood in a field, and what to change there. Without changes all of it gives way. */
export interface LeftStart {
  readonly before?: string | undefined;
  readonly changes?: readonly TextChange[] | undefined;
  /** The same word by word, when it is put back. */
  readonly words?: readonly TextChange[] | undefined;
}

/** A field that the person has filled in or chosen. */
export interface LeftField extends FieldPlace, LeftStart {
  /** Of a list to choose from: the names of what is chosen, as JSON. */
  readonly value: string;
  /** The same with its formats, where an editor has any. */
  readonly markup?: string | undefined;
  /** What stood there before, or was chosen. Nothing where nobody knows. */
  readonly before?: string | undefined;
  /** In place of the value: what was written into an editor that had a text already, such as a quoted mail. */
  readonly changes?: readonly TextChange[] | undefined;
  /** The same for a page that has got what the person wrote at first. */
  readonly later?: LeftStart | undefined;
  /** A text of several lines. */
  readonly long: boolean;
  /** It went with its form. Only Back brings it again, to be corrected. */
  readonly sent?: boolean | undefined;
  /** The page sends what is written there by itself, so it hears of it only when the person does something there. */
  readonly quiet?: boolean | undefined;
  /** The site has got all of it. */
  readonly saved?: boolean | undefined;
  /** A script of the page had written what stood there before, maybe only because of what the person did elsewhere. */
  readonly scripted?: boolean | undefined;
  /** The page shows something of its own in its place, which reads the field only once, when it is made. */
  readonly replaced?: boolean | undefined;
  /** It is still to be put back: the page doesn't have the field yet. */
  readonly awaited?: boolean | undefined;
  /** The person was writing there. */
  readonly inUse?: boolean | undefined;
}

/** A part of the page that scrolls by itself, as the mails or the text do in most web applications. */
export interface LeftPart {
  readonly selector: string;
  readonly x: number;
  readonly y: number;
}

/** What the person has left in a document, and how far they had read. */
export interface LeftDocument {
  readonly fields: readonly LeftField[];
  readonly scrolled: { readonly x: number; readonly y: number };
  readonly parts: readonly LeftPart[];
}

/** What the person does in the document that is open. */
export interface Presence {
  /** They have begun to read or write: nothing moves under their eyes any more. */
  inUse: boolean;
  /** When they last pressed something in the page; 0 before that. */
  pressedAt: number;
  /** How often they have gone on within the document, as from one chat to the next. */
  view: number;
}
