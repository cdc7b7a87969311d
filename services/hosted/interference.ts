import { LostReply } from './http/listener.ts';
import type { Answer, Reply } from './http/route.ts';

/** What goes wrong with a request, or takes its time. */
export interface Interference {
  /** The request waits for this. */
  readonly after?: Promise<unknown>;
  /** Answers in place of the service, which never hears of the request. A function changes what it answered. */
  readonly reply?: Reply | ((answered: Reply) => Reply);
  /** The service does its work, but the connection breaks before the caller hears of it. */
  readonly lost?: boolean;
  /** How many requests it meets: one unless told. */
  readonly times?: number;
}

/** Lets tests make trouble on the way to the service. Each piece of trouble meets the next request to its path. */
export function createInterferences() {
  const waiting = new Map<string, Interference[]>();

  function interfere(path: string, interference: Interference): void {
    waiting.set(path, [...(waiting.get(path) ?? []), interference]);
  }

  function next(path: string): Interference {
    const [first, ...others] = waiting.get(path) ?? [];
    if (!first) return {};
    const { times = 1 } = first;
    waiting.set(path, times > 1 ? [{ ...first, times: times - 1 }, ...others] : others);
    return first;
  }

  function around(answer: Answer): Answer {
    return async (request) => {
      const { after, reply, lost } = next(request.path);
      await after;
      if (typeof reply === 'object') return reply;
      const answered = await answer(request);
      if (lost) throw new LostReply();
      return reply ? reply(answered) : answered;
    };
  }

  return Object.freeze({ interfere, around });
}
