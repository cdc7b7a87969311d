/*
 * Keeps at most one entry for each pair of task and channel, with an AbortController that tells
 * the running work to stop. Starting a turn aborts and replaces the one in its slot. The ending
 * methods abort first and then remove through finish, which checks the entry's token, so a late
 * end of an old turn leaves a newer one alone.
 */
import { textOf } from '#shared/checks.ts';
import type { ExecutionChannel, ExecutionScopes } from '../../contracts/globals/task-execution-scopes.ts';
import type { ExecutionScopeEntry } from '../../contracts/tasks/task-session.ts';

export class TaskExecutionScopes implements ExecutionScopes {
  readonly #entries = new Map<string, ExecutionScopeEntry>();
  #lastToken = 0;

  start(taskId: string, channel?: ExecutionChannel, metadata: { readonly turnId?: string } = {}) {
    if (!textOf(taskId)) throw new TypeError('Task execution requires a taskId.');
    const key = keyOf(taskId, channel);
    // What the older turn still does finds itself overtaken; it takes nothing from the newer one.
    abortOnce(this.#entries.get(key), abortError('Superseded by a newer task turn'));

    // The freeze is shallow: token and turnId are fixed, while the nested lifecycle stays
    // writable, which cancel relies on.
    const entry: ExecutionScopeEntry = Object.freeze({
      taskId: textOf(taskId),
      channel: channel || 'workspace',
      turnId: textOf(metadata.turnId),
      lifecycle: { cancelRequested: false },
      token: ++this.#lastToken,
      controller: new AbortController(),
    });
    this.#entries.set(key, entry);
    return entry;
  }

  current(taskId: string | null | undefined, channel?: ExecutionChannel) {
    return this.#entries.get(keyOf(taskId, channel)) ?? null;
  }

  isCurrent(entry: ExecutionScopeEntry | null | undefined) {
    // Tokens decide, not turn ids, since two turns may both have been started with an empty
    // turnId.
    return Boolean(entry) && this.#entries.get(keyOf(entry?.taskId, entry?.channel))?.token === entry?.token;
  }

  finish(entry: ExecutionScopeEntry | null | undefined) {
    return this.isCurrent(entry) && this.#entries.delete(keyOf(entry?.taskId, entry?.channel));
  }

  abort(
    taskId: string | null | undefined,
    channel?: ExecutionChannel,
    reason: unknown = abortError('Stopped by user'),
  ) {
    const entry = this.current(taskId, channel);
    abortOnce(entry, reason);
    return this.finish(entry);
  }

  cancel(taskId: string | null | undefined, channel?: ExecutionChannel, reason?: unknown) {
    const entry = this.current(taskId, channel);
    // Set before aborting, because abort listeners run synchronously and may already read this
    // flag.
    if (entry) entry.lifecycle.cancelRequested = true;
    return this.abort(taskId, channel, reason);
  }

  abortTask(taskId: string, reason: unknown = abortError('Task closed')) {
    // Gathered before the first abort, so a turn that an abort listener starts for the same task
    // is not ended along with the old ones.
    const entries = [...this.#entries.values()].filter((entry) => entry.taskId === textOf(taskId));
    for (const entry of entries) {
      abortOnce(entry, reason);
      this.finish(entry);
    }
    return entries.length > 0;
  }
}

function keyOf(taskId: unknown, channel: string | undefined): string {
  // A missing channel means 'workspace', so start('task') and current('task', 'workspace') reach
  // the same entry.
  return `${textOf(taskId)}\0${channel || 'workspace'}`;
}

function abortOnce(entry: ExecutionScopeEntry | null | undefined, reason: unknown): void {
  if (entry && !entry.controller.signal.aborted) entry.controller.abort(reason);
}

function abortError(message: string): DOMException {
  return new DOMException(message, 'AbortError');
}
