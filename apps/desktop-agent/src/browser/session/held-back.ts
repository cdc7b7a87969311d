import type { Request } from 'playwright-core';

/** Requests that wait for the person's word, or may come to. */
const known = new WeakMap<Request, PromiseWithResolvers<null>>();

function wordOn(request: Request): PromiseWithResolvers<null> {
  const word = known.get(request) ?? Promise.withResolvers<null>();
  known.set(request, word);
  return word;
}

/** Tells that nobody need wait for the answer to a request now. */
export const noteHeldBack = (request: Request): void => wordOn(request).resolve(null);

/** The answer to a request, or null as soon as it waits for the person. */
export const promptAnswer = (request: Request): ReturnType<Request['response']> =>
  Promise.race([request.response(), wordOn(request).promise]);
