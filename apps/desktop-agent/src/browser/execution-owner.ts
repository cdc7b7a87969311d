import { AsyncLocalStorage } from 'node:async_hooks';

import type { BrowserExecutionOwner } from './types.ts';

/** An owner, or only the id of its task. */
type OwnerName = Partial<BrowserExecutionOwner> | string;

const ambient = new AsyncLocalStorage<BrowserExecutionOwner>();

/** Runs something for a task: everything the browser does meanwhile is shown as its work. */
export function withBrowserExecutionOwner<Result>(name: OwnerName, operation: () => Result): Result {
  if (typeof operation !== 'function') throw new TypeError('Browser execution requires an operation.');
  const owner = normalizeBrowserExecutionOwner(name);
  if (!owner.taskId) throw new TypeError('Task-owned browser execution requires a taskId.');
  return ambient.run(owner, operation);
}

export function normalizeBrowserExecutionOwner(name: OwnerName): BrowserExecutionOwner {
  const { taskId = '', turnId = '', surfaceId = '' } = typeof name === 'string' ? { taskId: name } : name;
  return Object.freeze({ taskId, turnId, surfaceId });
}

export function currentBrowserExecutionOwner(): BrowserExecutionOwner | null {
  return ambient.getStore() ?? null;
}
