import * as v from 'valibot';

import { flag, list, maybe, record, text } from './members.ts';

/** The result of every operation that answers a person in words. */
const answer = record({
  ok: flag,
  /** How the answer came about. `research_limited` says itself how far it can be trusted. */
  source: maybe(v.string(), ''),
  message: maybe(v.string(), ''),
  acceptance: record({ accepted: flag }),
  /** `incomplete` when the answer did not pass the check of its evidence, or is a question. */
  completion: maybe(
    record({
      status: text,
      message: maybe(v.string(), ''),
      verificationFailure: maybe(
        record({
          reason: maybe(v.string(), ''),
          checks: maybe(list(record({ requirement: text, satisfied: maybe(v.boolean()) })), []),
        }),
      ),
    }),
  ),
  data: record({
    answer: text,
    /** What the person has to know of an answer that goes on to another step. It is no part of that. */
    remark: maybe(v.string(), ''),
    needs_input: flag,
    needs_browser: flag,
    needs_research: flag,
    result_format: maybe(v.string(), 'text'),
    missing_fields: list(text),
    reason: maybe(v.string(), ''),
    sources: list(
      record({ title: maybe(v.string(), ''), url: maybe(v.string(), ''), supports: maybe(v.unknown()) }),
    ),
    recommendations: maybe(list(record({ title: text, url: text, reason: text })), []),
    followUpSuggestions: list(text),
    verification_status: maybe(v.string(), ''),
    verification_warning: maybe(v.string(), ''),
  }),
  billingCompletion: record({ eligible: flag }),
});

export type Answer = v.InferOutput<typeof answer>;

export const answerReplies = {
  answerWithOpenAI: answer,
  answerAskPageWithAI: answer,
  answerFromEvidenceCache: answer,

  verifyTaskEvidenceWithAI: record({
    ok: flag,
    data: record({
      satisfies_request: flag,
      checks: list(
        record({ requirement: text, evidence_basis: text, answer_support: text, satisfied: flag }),
      ),
      reason: text,
      confidence: maybe(v.number(), 0),
    }),
    acceptance: record({
      accepted: flag,
      correctionCount: maybe(v.number(), 0),
      /** Whether the answer needs another read: rewording it won't help any more. */
      requireNewRead: maybe(v.boolean(), false),
    }),
    error: maybe(v.string(), ''),
  }),
};
