import * as v from 'valibot';

import { flag, list, maybe, record, text } from './members.ts';

export const answerReplies = {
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
      /** Rewording the answer won't help any more. */
      requireNewRead: maybe(v.boolean(), false),
    }),
    error: maybe(v.string(), ''),
  }),
};
