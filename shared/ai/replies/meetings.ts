import * as v from 'valibot';

import type { SettledInvite } from './forms.ts';
import { type MembersNamedBy, maybe } from './members.ts';

const filled = v.pipe(v.string(), v.regex(/\S/));

const envelope = { schemaVersion: v.literal(1), capability: filled };

const ready = v.object({
  ...envelope,
  status: v.literal('ready'),
  ok: v.literal(true),
  inputs: v.object({
    title: maybe(v.string()),
    /** Their addresses, with commas between them, or `ONESELF`. */
    attendees: maybe(v.string()),
    startsAt: maybe(v.string()),
    timeZone: maybe(v.string()),
    durationMinutes: maybe(v.pipe(v.number(), v.integer())),
    description: maybe(v.string()),
    addGoogleMeet: maybe(v.boolean()),
  } satisfies MembersNamedBy<SettledInvite>),
});

/**
 * A reply that asks for what is missing. What is known so far goes on into the draft, so it may hold nothing
 * else, and nothing that is still asked for.
 */
const asking = v.pipe(
  v.object({
    ...envelope,
    status: v.literal('needs_input'),
    ok: v.literal(true),
    clarification: v.object({ message: filled, fields: v.array(filled) }),
    partialInputs: v.optional(
      v.strictObject({
        title: v.optional(filled),
        attendees: v.optional(filled),
        startsAt: v.optional(filled),
        timeZone: v.optional(filled),
        durationMinutes: v.optional(v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(1440))),
        addGoogleMeet: v.optional(v.boolean()),
      } satisfies MembersNamedBy<SettledInvite>),
    ),
  }),
  v.check(
    ({ clarification, partialInputs = {} }) =>
      !Object.keys(partialInputs).some((field) => clarification.fields.includes(field)),
  ),
);

const blocked = v.object({
  ...envelope,
  status: v.literal('blocked'),
  ok: v.literal(false),
  partialInputs: v.optional(v.undefined()),
  error: v.object({ code: v.pipe(v.string(), v.minLength(1)), message: filled }),
});

export const meetingReplies = {
  /**
   * The details of an invitation from a request in someone's own words, or what is still to be asked. It never says
   * what to do, and permits nothing. Null when it doesn't hold together: half of an invitation is of no use.
   */
  extractCalendarInviteInputs: v.fallback(v.nullable(v.variant('status', [ready, asking, blocked])), null),
};
