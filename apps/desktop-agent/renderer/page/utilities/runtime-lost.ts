import { membersOf } from '#shared/checks.ts';

/**
 * Whether a response or its error tells that the runtime died over the request: nobody knows how far it had come. What
 * is asked while there is no runtime waits for the next one instead.
 */
export const isRuntimeLost = (answer: unknown): boolean => membersOf(answer).status === 0;
