import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { matches, membersOf, textOf, type Unread, type UnreadMembers } from '../checks.ts';
import { anything, filledText, list, oneOf, optional, record, type Shape, text } from '../shapes.ts';
import type { ToldMessage } from './facts/told.ts';

/** An answer that came with its plan. */
export interface PlannedAnswer {
  readonly schemaVersion: 1 | 2;
  readonly requestHash: string;
  readonly contextHash?: string;
  readonly result: {
    readonly ok: true;
    readonly source: 'planner_inline' | 'planner_researched';
    readonly model: string | null;
    readonly data: {
      readonly answer: string;
      readonly needs_browser: false;
      readonly needs_input: false;
      readonly needs_research: false;
      readonly requires_current_data: boolean;
      readonly result_format: 'text' | 'other';
      readonly followUpSuggestions: readonly string[];
      readonly sources: readonly { title: string; url: string; supports?: unknown }[];
    };
  };
}

/** A check for each member, under its own name. */
type Checks<Form> = { readonly [Name in keyof Required<Form>]: Shape };

/** Ties a planner's answer to the message it answers. */
export function plannedAnswerRequestHash(message: unknown): string {
  return bytesToHex(sha256(utf8ToBytes(textOf(message))));
}

/** Ties a planner's answer to the conversation it was given. */
export function plannedAnswerContextHash(messages?: readonly unknown[] | null): string {
  return plannedAnswerRequestHash(JSON.stringify(messages ?? []));
}

/**
 * Whether the answer that came with a plan belongs to this very message and conversation and needs nothing
 * done, so that it may be shown as it is.
 */
export function validPlannedAnswer(
  value: unknown,
  message: string,
  conversation: readonly unknown[] = [],
): boolean {
  const answer = membersOf(value as Unread<PlannedAnswer>);
  return (
    isPlannedAnswer(value) &&
    answer.requestHash === plannedAnswerRequestHash(message) &&
    isBoundToConversation(answer, message, conversation)
  );
}

/** The first version knows only the message, so it counts only where nothing else was said. */
function isBoundToConversation(
  { schemaVersion, contextHash }: UnreadMembers<PlannedAnswer>,
  message: string,
  conversation: readonly unknown[],
): boolean {
  if (schemaVersion === 2) return contextHash === plannedAnswerContextHash(conversation);
  return (
    contextHash === undefined &&
    conversation.every((said) => {
      const { role, text: shown, content } = membersOf(said as Unread<ToldMessage>);
      return role === 'user' && (shown ?? content) === message;
    })
  );
}

const isPlannedAnswer = record({
  schemaVersion: oneOf(1, 2),
  requestHash: text(),
  contextHash: optional(text()),
  result: (result) => {
    const { source, data } = membersOf(result as Unread<PlannedAnswer['result']>);
    const researched = source === 'planner_researched';
    return record({
      ok: oneOf(true),
      source: oneOf('planner_inline', 'planner_researched'),
      model: (model) => model === null || typeof model === 'string',
      data: record({
        answer: filledText(2000),
        needs_browser: oneOf(false),
        needs_input: oneOf(false),
        needs_research: oneOf(false),
        requires_current_data: oneOf(researched),
        result_format: oneOf('text', 'other'),
        followUpSuggestions: list(anything, 0),
        sources: researched ? isSourceList(membersOf(data).answer) : list(anything, 0),
      } satisfies Checks<PlannedAnswer['result']['data']>),
    } satisfies Checks<PlannedAnswer['result']>)(result);
  },
} satisfies Checks<PlannedAnswer>);

/** Every source is one that the answer shows. */
function isSourceList(answer: unknown): Shape {
  return list(
    record({
      title: text(),
      url: (url) => matches(url, /^https:\/\//i) && textOf(answer).includes(url),
      supports: anything,
    }),
    5,
    1,
  );
}
