import { membersOf, textOf, type Unread } from '../checks.ts';
import { stemsIn, tellingWords } from '../text/telling-words.ts';
import type { SaidMessage } from './history.ts';

/** The share of the room that earlier requests may have: one message in so many, and one in any case. */
const SHARE_OF_REQUESTS = 6;
/** With less room, what was said last is needed more than what was said before. */
const ROOM_FOR_MEANT = 8;

/**
 * The latest messages of a conversation, as many as a model may be told. One request can lead to more reviews and answers
 * than that, and without it nobody knows what "the rest" is: the latest requests take the place of the oldest of them.
 */
export function latestMessages<Message>(messages: readonly Message[], most: number): readonly Message[] {
  if (messages.length <= most) return messages;
  const roles = messages.map((message) => membersOf(message as Unread<SaidMessage>).role);
  const answered = roles.lastIndexOf('assistant');
  const asked = roles.flatMap((role, at) => (role === 'user' && at < answered ? at : []));
  const share = most > 1 ? Math.max(1, Math.floor(most / SHARE_OF_REQUESTS)) : 0;
  const requests = asked.slice(Math.max(0, asked.length - share));
  const meant = most < ROOM_FOR_MEANT ? [] : exchangeMeant(messages);
  const kept = new Set([...requests, ...meant]);
  const others = [...messages.keys()].filter((at) => !kept.has(at));
  const first = others[others.length - (most - kept.size)] ?? 0;
  return messages.filter((_, at) => at >= first || kept.has(at));
}

/** The places of the answer, and of its request, that share the most telling words with the newest request. */
export function exchangeMeant(messages: readonly unknown[]): readonly number[] {
  const said = messages.map((message) => membersOf(message as Unread<SaidMessage>));
  const newest = said.at(-1);
  if (newest?.role !== 'user') return [];
  const words = said.slice(0, -1).map(({ text }) => stemsIn(textOf(text)));
  const telling = tellingWords(textOf(newest.text), words);
  const scores = words.map((ones) => telling.filter((word) => ones.has(word)).length);
  const best = Math.max(0, ...scores);
  if (best === 0) return [];
  const at = scores.lastIndexOf(best);
  const request = said[at]?.role === 'assistant' ? at - 1 : at;
  return [request, request + 1].filter((place) => place >= 0);
}
