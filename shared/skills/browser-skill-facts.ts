import {
  anything,
  both,
  either,
  flag,
  jsonWithin,
  list,
  nullable,
  record,
  type Shape,
  type Shaped,
  text,
} from '../shapes.ts';
import type { ActionId } from '../turns/action-definitions.ts';

/** What a planner may be told about a task that a skill of the browser carries out. */
export const BROWSER_SKILL_FACTS = Object.freeze({
  send_calendar_invite: ['title', 'attendees', 'startsAt', 'durationMinutes', 'description'],
  send_email: ['recipient', 'subject', 'body'],
  chartmogul_revenue: ['month', 'asOfDate', 'resultFocus'],
  jira_sprint_progress: ['date'],
  transfer_mercury_money: ['recipient', 'amount', 'currency', 'note'],
} satisfies {
  readonly [Kind in ActionId | 'chartmogul_revenue' | 'jira_sprint_progress']?: readonly string[];
});

/** Whether the facts that go along with a browser skill are the ones it has. No facts are fine. */
export const validateBrowserSkill: Shape = nullable(
  both(
    Object.entries(BROWSER_SKILL_FACTS)
      .map(([kind, names]) =>
        record({
          kind: (value) => value === kind,
          facts: record(Object.fromEntries(names.map((name) => [name, anything]))),
        }),
      )
      .reduce(either),
    jsonWithin(40_000),
  ),
);

/** Whether the facts describe a recorded workflow. No facts are fine. */
export const validateRecordedWorkflowFacts = nullable(
  record({
    requestedOutcome: text(6000),
    steps: list(text(240), 40),
    reviewRequired: flag,
    successCriteria: nullable(text(1200)),
  }),
);

/** What the AI is told of a recording. */
export type RecordedWorkflowFacts = NonNullable<Shaped<typeof validateRecordedWorkflowFacts>>;
