import * as v from 'valibot';

import type { BrowserPlanStep } from '../../browser/plan.ts';
import { flag, list, type MembersNamedBy, maybe, record, text } from './members.ts';

const word = maybe(v.string());

export const browserReplies = {
  planSandboxedBrowserSteps: record({
    ok: flag,
    data: record({
      goal: text,
      page_url: text,
      risk: maybe(v.picklist(['read_only', 'navigation', 'form_fill', 'state_change'])),
      mode: maybe(v.picklist(['discover', 'fill_draft', 'submit'])),
      requires_confirmation: flag,
      steps: list(
        record({
          op: text,
          purpose: word,
          effect: word,
          url: word,
          selector: word,
          label: word,
          placeholder: word,
          text: word,
          value: word,
          key: word,
          field: word,
          resumeId: word,
        } satisfies MembersNamedBy<BrowserPlanStep>),
      ),
    }),
  }),
};
