import * as v from 'valibot';

import { flag, maybe, record, text } from './members.ts';

export const rewriteReplies = {
  rewriteWritingWithAI: record({
    ok: flag,
    /** `subject` is that of a drafted e-mail. */
    data: record({ text, subject: maybe(v.string()) }),
  }),
};
