import { matches } from '../checks.ts';
import { isThreadId } from '../turns/thread-id.ts';

export type CodexState = 'connected' | 'waiting' | 'signin_required' | 'unavailable';

export interface CodexStatus {
  readonly state: CodexState;
  /** Of a sign-in that waits. */
  readonly authorizationUrl?: string;
}

/** A conversation of Codex, and the task that it belongs to. */
export interface CodexSession {
  readonly taskId: string;
  readonly threadId: string;
}

export type ChosenRepository =
  | { readonly ok: true; readonly cwd: string }
  | { readonly ok: false; readonly canceled?: true; readonly message?: string };

export function isCodexSession(value: { taskId?: unknown; threadId?: unknown }): value is CodexSession {
  return (
    typeof value.taskId === 'string' &&
    isThreadId(value.taskId) &&
    matches(value.threadId, /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i)
  );
}
