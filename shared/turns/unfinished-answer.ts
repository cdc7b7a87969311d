import { textOf } from '../checks.ts';

/** How the remark begins that stands below an answer which isn't whole. */
export const BREAKS_OFF = 'The answer breaks off here';

/** From how many characters on a message is a text to work on, and no mere request. */
export const LONG_TEXT = 600;

interface Said {
  readonly role?: unknown;
  readonly text?: unknown;
  readonly content?: unknown;
}

interface UnfinishedAnswer<Message> {
  readonly answer: Message;
  /** What it is about, such as the letter that is being translated. None when no long text stands before it. */
  readonly source: Message | undefined;
}

/** The last answer of a conversation, when it breaks off. "The rest" is written from its end and from its source. */
export function unfinishedAnswer<Message extends Said>(
  messages: readonly Message[],
): UnfinishedAnswer<Message> | undefined {
  const answer = messages.findLast(({ role }) => role === 'assistant');
  if (!answer || !breaksOff(answer)) return undefined;
  const source = messages.findLast((said) => wordsOf(said).length > LONG_TEXT && !breaksOff(said));
  return { answer, source };
}

export const breaksOff = (said: Said) => said.role === 'assistant' && wordsOf(said).includes(BREAKS_OFF);

const wordsOf = ({ text, content }: Said) => textOf(text || content);
