import { membersOf, type Unread } from '../checks.ts';
import type { NextAction } from '../turns/execution.ts';

/** What is kept of a connected app's result, so that a follow-up finds it. */
export interface ShownResult {
  readonly source?: 'connected_provider';
  readonly url?: string | null;
  readonly nextActions?: NextAction[];
  readonly message?: string;
}

/** What a step of a longer task gave. Beside these it has the members of its action's own output. */
export interface StepOutput {
  /** What was found out, or was done. */
  readonly message?: string;
  readonly answer?: string;
  /** What the person has to know of the answer, wherever that goes. */
  readonly remark?: string;
  /** The same, once the person has read it beside a step that waits. */
  readonly toldRemark?: string;
  readonly url?: string;
  readonly title?: string;
  readonly sources?: readonly unknown[];
  /** Of a page or document that was read: its text, and for a mail who wrote it to whom. */
  readonly text?: string;
  readonly content?: string;
  readonly metadata?: unknown;
  /** Of an action whose own output is no record. */
  readonly output?: unknown;
  readonly generatedImage?: unknown;
  readonly writtenFile?: unknown;
  /** How it is told, where its message is what was read. */
  readonly resultPresentation?: ShownResult;
  /** The user has read it already, beside a step that waited for them. */
  readonly isTold?: boolean;
}

/** Stands in a step's description before what other steps have found for it. */
export const GIVEN_BY_STEPS = 'Earlier steps gave this:';

export const readStepOutput = (output: unknown) => membersOf(output as Unread<StepOutput>);
