import { AsyncLocalStorage } from 'node:async_hooks';

import { isRandomUuid } from '#shared/checks.ts';
import { USER_MESSAGE_ID_HEADER } from '#shared/turns/request.ts';

const ambient = new AsyncLocalStorage<string | null>();

/** Names the user's message that a request serves to every hosted AI call made for it. */
export function withUserMessageContext<Result>(messageId: unknown, operation: () => Result): Result {
  const id = typeof messageId === 'string' ? messageId.toLowerCase() : '';
  return ambient.run(isRandomUuid(id) ? id : null, operation);
}

export function userMessageRequestHeaders(): Record<string, string> {
  const id = ambient.getStore();
  return id ? { [USER_MESSAGE_ID_HEADER]: id } : {};
}
