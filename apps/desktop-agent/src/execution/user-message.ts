import { AsyncLocalStorage } from 'node:async_hooks';

import { USER_MESSAGE_ID_HEADER } from '#shared/turns/request.ts';

const RANDOM_UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

const ambient = new AsyncLocalStorage<string | null>();

/** Names the user's message that a request serves to every hosted AI call made for it. */
export function withUserMessageContext<Result>(messageId: unknown, operation: () => Result): Result {
  const id = typeof messageId === 'string' ? messageId.toLowerCase() : '';
  return ambient.run(RANDOM_UUID.test(id) ? id : null, operation);
}

export function userMessageRequestHeaders(): Record<string, string> {
  const id = ambient.getStore();
  return id ? { [USER_MESSAGE_ID_HEADER]: id } : {};
}
