import { AsyncLocalStorage } from 'node:async_hooks';

import type { BrowserExecutionOwner } from './types.ts';

const ambient = new AsyncLocalStorage<BrowserExecutionOwner>();

/** Everything the browser does inside is shown as the work of this task. */
export function withBrowserExecutionOwner<Result>(owner: BrowserExecutionOwner, work: () => Result): Result {
  if (!owner.taskId) throw new Error('Browser work needs a task that owns it.');
  return ambient.run(owner, work);
}

export function browserExecutionOwner(): BrowserExecutionOwner | null {
  return ambient.getStore() ?? null;
}
