import * as v from 'valibot';

import type { BrowserToolName } from '../../browser/task.ts';
import { maybe } from './members.ts';

const words = maybe(v.string(), '');
const flag = maybe(v.boolean());
const opaque = v.optional(v.unknown());
const effect = v.picklist(['read', 'navigate', 'prepare', 'commit', 'blocked']);
const cacheNote = { reason: maybe(v.string()), identitySource: maybe(v.string()) };

/** The next step of a browser task. Without a status and an effect it is none. */
export const BrowserStep = v.object({
  status: v.picklist(['action', 'complete', 'blocked']),
  effect,
  /** The empty text where none is proposed. It may name one that isn't offered. */
  tool: maybe(
    v.pipe(
      v.string(),
      v.transform((name) => name as BrowserToolName | ''),
    ),
    '',
  ),
  /** JSON text: the tool's arguments, or what is to prove a completion. */
  arguments: words,
  /** What the action is for, the answer, or the question. */
  message: words,
  evidence: words,
  needs_user_input: flag,
  failure_reason: maybe(v.string()),
  actionCache: maybe(v.object({ ...cacheNote, receipt: opaque, hit: flag, procedure: opaque })),
  cacheDiagnostics: maybe(v.object(cacheNote)),
});

/** The review of a question that the planner wants to put to the user. It allows no action, so it needs no effect. */
export const BrowserQuestionReview = v.object({
  reason: words,
  replan: flag,
  needs_user_input: flag,
  input_question: words,
});

export const BrowserReview = v.object({
  ...BrowserQuestionReview.entries,
  allowed: v.boolean(),
  effect,
  /** The page is prepared for the commitment. */
  ready: flag,
  completed: flag,
  actionCache: maybe(v.object({ receipt: opaque })),
  /** The digest of the group of edits that was reviewed. */
  batchReview: maybe(v.string()),
});

/** What may be written, by what was asked for. */
export type BrowserDecision =
  | v.InferInput<typeof BrowserStep>
  | v.InferInput<typeof BrowserReview>
  /** To the news of how a remembered step came out. */
  | { readonly checkpointMatched: boolean };
