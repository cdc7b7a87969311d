// What is said in italics below an answer. It is no part of that: whoever saves or sends the answer wants it without.
import { INCOMPLETE } from '#shared/turns/interrupted.ts';
import { STILL_AS_SHOWN, TOLD_AS } from '#shared/turns/proposal.ts';
import { BREAKS_OFF } from '#shared/turns/unfinished-answer.ts';
import type { PartRead } from './guide.ts';

/** What is said behind a promise to do something later. It wouldn't help to ask again. */
export const NOTHING_LATER =
  '*In fact nothing will remind you: I only wrote this here, and I do nothing later by myself.*';

/**
 * What is said when nothing more was done. After a step that was, "Ask again" would have them order twice.
 */
export const NOTHING_MORE_DONE =
  '*Nothing more was saved, sent or changed just now: I only wrote this here. What was done before stays as it is.*';

export const NOT_SEEN = '*I have not looked this up anywhere, so it may be wrong.*';

export const NOT_ON_PAGE =
  '*The open page does not seem to say this, and I have not looked it up elsewhere, so it may be wrong.*';

const tooLong = (what: string) =>
  `*${what} is too long for the language model: it has read only a part of it.*`;

/** What is said when the model has read only a part of what it was asked about. Not every model says so by itself. */
export const PART_READ: Readonly<Record<PartRead, string>> = {
  pageEvidence: tooLong('This page'),
  attachments: tooLong('The attached file'),
  taskEvidence: tooLong('What was read for this'),
  evidenceCache: tooLong('What was read for this'),
  transcript: tooLong('What was read for this'),
  conversationMessages: tooLong('What was written here before'),
  message: tooLong('Your message'),
};

/** What is said of a text that was only written here. The person would look for it in vain. */
export const ONLY_WRITTEN =
  '*In fact nothing was saved, sent or changed just now: I only wrote this here. Ask again to have it done.*';

/** What is said behind a claim of one who has just refused what waited, which is gone. */
export const NOTHING_INSTEAD =
  '*Nothing was saved, sent or changed in its place: I only wrote this here. Ask again for what you want instead.*';

/** What is said behind "The app has no tool for that": it may well have one. */
export const ONLY_READ =
  '*I could only read there this time, without the app’s tools that change something. If you want a change, tell me to go ahead with it.*';

export const ASK_FOR_REST = 'Ask for the rest.';
export const BROKE_OFF = `*${BREAKS_OFF}, because it grew too long. ${ASK_FOR_REST}*`;
export const STOPPED = `*${BREAKS_OFF}, because the language model stopped in the middle. ${ASK_FOR_REST}*`;

/** What is said instead when the end of the text that the answer is about was too long to be read. */
export const SEND_NEXT_PART = 'To go on, send me the next part of the text itself, or ask for less at once.';

/** What is said when the open page was too long. Nobody knows whether the answer is about that. */
export const SEND_IF_OF_PAGE = `${ASK_FOR_REST} If it needs more of the page, send me the next part of its text.`;

/** An answer that breaks off, with another way to go on. */
export const withWayOn = (answer: string, way: string) =>
  [BROKE_OFF, STOPPED].reduce((told, remark) => told.replace(remark, goingOn(remark, way)), answer);

const goingOn = (remark: string, way: string) => remark.replace(ASK_FOR_REST, way);

const REMARKS = [
  STILL_AS_SHOWN,
  NOTHING_LATER,
  NOTHING_MORE_DONE,
  NOT_SEEN,
  NOT_ON_PAGE,
  ...Object.values(PART_READ),
  ONLY_WRITTEN,
  NOTHING_INSTEAD,
  ONLY_READ,
  BROKE_OFF,
  STOPPED,
  ...[SEND_NEXT_PART, SEND_IF_OF_PAGE].flatMap((way) =>
    [BROKE_OFF, STOPPED].map((remark) => goingOn(remark, way)),
  ),
];

/** What is said beside a text that goes into a file or a mail in place of these. */
export const BESIDE_TEXT: Readonly<Record<string, string>> = {
  [BROKE_OFF]: '*The text is not whole: it breaks off at its end, because it grew too long.*',
  [STOPPED]:
    '*The text is not whole: it breaks off at its end, because the language model stopped in the middle.*',
};

const oneOf = (texts: readonly string[]) => texts.map(RegExp.escape).join('|');

/**
 * A remark as a paragraph, also where it was copied as plain text, a line that tells of a step, and what a step had put
 * before the person.
 */
const ADDED = new RegExp(
  [
    String.raw`(?:^|\n)\s*[*_]*(?:${oneOf(REMARKS.map((remark) => remark.replace(/^\*|\*$/g, '')))})[*_]*[ \t]*(?=\n|$)`,
    String.raw`(?:^|\n)\s*(?:${oneOf(Object.values(TOLD_AS))})[^\n]*`,
    String.raw`(?:\s*\n---)?\s*[*_]*${RegExp.escape(INCOMPLETE)}[^\n]*`,
    String.raw`\s*<data-[\da-f]{8} name="[\s\S]*?(?:<\/data-[\da-f]{8}>|$)`,
  ].join('|'),
  'g',
);

/**
 * The text itself, without what the application adds to a conversation. Models see that there and copy it, into files and
 * where it is false.
 */
export function withoutRemarks(text: string): string {
  const own = text.replace(ADDED, '');
  return own === text ? text : own.trim();
}
