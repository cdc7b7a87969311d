import type { AIOperation, AIOperationFacts, AnyFacts } from '#shared/ai/operations.ts';
import type { SettledInvite } from '#shared/ai/replies/forms.ts';
import type { WrittenReply } from '#shared/ai/replies/replies.ts';
import { membersOf, withoutAbsent } from '#shared/checks.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { OperationQuestion, OperationReply, OperationResult } from './operation.ts';

/** Answers what follows from rules alone, so that no model has to think about it. */
export function settledAnswer({ operation, facts }: OperationQuestion): OperationReply | undefined {
  const answers: Readonly<Record<string, (facts: AnyFacts) => OperationReply>> = SETTLED_ANSWERS;
  return answers[operation]?.(membersOf(facts));
}

const SETTLED_ANSWERS = {
  /** Reads a question about the calendar. Who names neither a day nor a span means the next meeting. */
  normalizeCalendarQuery({ scope, dayOffset }) {
    const isDay = scope === 'day' || (scope == null && Number(dayOffset) > 0);
    return { result: { ok: true, query: { scope: isDay ? 'day' : 'next', dayOffset: dayOffset ?? 0 } } };
  },
  normalizeCalendarInvite({ task, schedulingContext }) {
    const { timeZone } = membersOf(schedulingContext);
    const defaults = withoutAbsent({ durationMinutes: 30, timeZone } satisfies Partial<SettledInvite>);
    const invite = { ...defaults, ...membersOf(task), action: 'send_calendar_invite' satisfies ActionId };
    return { result: { ok: true, task: { ...invite, conflictPolicy: 'warn' } satisfies SettledInvite } };
  },
  imageOptions: ({ quality }) => ({
    result: {
      billingCapability: quality === 'high' ? 'image_generation_large' : 'image_generation_standard',
    },
  }),
} satisfies {
  [Operation in AIOperation]?: (
    facts: Pick<AnyFacts, keyof AIOperationFacts<Operation> & keyof AnyFacts>,
  ) => OperationResult<WrittenReply<Operation>>;
};

/** The operations that need no guide. Pictures come from a model of their own. */
export type SettledOperation = keyof typeof SETTLED_ANSWERS | 'generateImageWithAI';
