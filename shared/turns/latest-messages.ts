import { membersOf, textOf, type Unread } from '../checks.ts';
import { stemsIn, tellingWords } from '../text/telling-words.ts';
import type { SaidMessage } from './history.ts';

/** The share of the room that earlier requests may have: one message in so many, and one in any case. */
const SHARE_OF_REQUESTS = 6;
/** With less room, what was said last is needed more than what was said before. */
const ROOM_FOR_MEANT = 12;
const MOST_MEANT = 2;

/**
 * The latest messages of a conversation, as many as a model may be told. One request can lead to more reviews and answers
 * than that, and without it nobody knows what "the rest" is: the latest requests take the place of the oldest of them. So
 * does an earlier exchange that the newest request is about, such as the recipe that is to be saved now. `request`: where it
 * isn't the last message.
 */
export function latestMessages<Message>(
  messages: readonly Message[],
  most: number,
  request = requestAtEnd(messages),
): readonly Message[] {
  if (messages.length <= most) return messages;
  const roles = messages.map((message) => membersOf(message as Unread<SaidMessage>).role);
  const answered = roles.lastIndexOf('assistant');
  const asked = roles.flatMap((role, at) => (role === 'user' && at < answered ? at : []));
  const share = most > 1 ? Math.max(1, Math.floor(most / SHARE_OF_REQUESTS)) : 0;
  const requests = asked.slice(Math.max(0, asked.length - share));
  const meant = most < ROOM_FOR_MEANT ? [] : exchangesMeant(messages, request);
  const kept = new Set([...requests, ...meant]);
  const others = [...messages.keys()].filter((at) => !kept.has(at));
  const first = others[others.length - (most - kept.size)] ?? 0;
  return messages.filter((_, at) => at >= first || kept.has(at));
}

function requestAtEnd(messages: readonly unknown[]): string {
  const { role, text } = membersOf(messages.at(-1) as Unread<SaidMessage>);
  return role === 'user' ? textOf(text) : '';
}

/**
 * The places of the earlier requests, with their answers, that share the most telling words with a new one. A recipe may
 * have been asked for, and then been saved once already.
 */
export function exchangesMeant(messages: readonly unknown[], request: string): readonly number[] {
  const said = messages.map((message) => membersOf(message as Unread<SaidMessage>));
  const exchanges = said.flatMap(({ role, text }, at) => {
    const answer = said[at + 1];
    // The new request may be the last of them, or be tried again.
    if (role !== 'user' || text === request || answer?.role !== 'assistant') return [];
    return [{ at, words: stemsIn(`${textOf(text)}\n${textOf(answer.text)}`) }];
  });
  const telling = tellingWords(
    request,
    exchanges.map(({ words }) => words),
  );
  return exchanges
    .map(({ at, words }) => ({ at, score: telling.filter((word) => words.has(word)).length }))
    .filter(({ score }) => score > 0)
    .toSorted((one, other) => other.score - one.score || other.at - one.at)
    .slice(0, MOST_MEANT)
    .flatMap(({ at }) => [at, at + 1]);
}
