import { membersOf, type Unread } from '../checks.ts';
import type { SaidMessage } from './history.ts';

/** The share of the room that earlier requests may have: one message in so many, and one in any case. */
const SHARE_OF_REQUESTS = 6;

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
  const others = [...messages.keys()].filter((at) => !requests.includes(at));
  const first = others[others.length - (most - requests.length)] ?? 0;
  return messages.filter((_, at) => at >= first || requests.includes(at));
}
