import * as v from 'valibot';

import { isFilledText } from '../../checks.ts';
import { flag, list, maybe, record, text } from './members.ts';

const call = {
  /** Only a clear no is one. */
  ok: maybe(v.boolean(), true),
  tool: maybe(record({ name: text }), { name: '' }),
  /** As the tool's own schema asks. */
  arguments: maybe(v.unknown()),
  /** What the call changes, for the person who approves it. */
  summary: maybe(v.string(), ''),
};

export const providerToolReplies = {
  selectProviderToolWithAI: record({ ...call, ok: flag }),

  selectProviderToolStepWithAI: record({
    ...call,
    status: v.fallback(v.picklist(['tool_call', 'needs_input', 'blocked', 'completed']), 'tool_call'),
    message: maybe(v.string(), ''),
    reason: maybe(v.string(), ''),
    inputRequirement: maybe(v.string(), ''),
    missingField: maybe(v.string(), ''),
    choiceValues: maybe(
      v.pipe(
        list(text),
        v.transform((values): readonly string[] => [
          ...new Set(values.filter((value) => isFilledText(value))),
        ]),
      ),
      [],
    ),
    nextActions: maybe(v.unknown()),
  }),
};
