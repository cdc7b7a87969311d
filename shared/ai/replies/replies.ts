import * as v from 'valibot';

import { type JsonRecord, membersOf, type Unread, type UnreadMembers } from '../../checks.ts';
import type { None } from '../../contracts/contracts.ts';
import type { AIOperation } from '../operations.ts';
import { answerReplies } from './answers.ts';
import { browserReplies } from './browser.ts';
import type { Refusal, ReplyForms } from './forms.ts';
import { meetingReplies } from './meetings.ts';
import { providerToolReplies } from './provider-tools.ts';
import { rewriteReplies } from './rewrite.ts';

/**
 * The schema of each operation's reply. The guide that has a model write the reply is held to it, and the runtime works
 * with what it parses.
 */
const REPLY_SCHEMAS = {
  ...answerReplies,
  ...browserReplies,
  ...meetingReplies,
  ...providerToolReplies,
  ...rewriteReplies,
} satisfies Partial<Record<AIOperation, v.GenericSchema>>;

type Schemas = typeof REPLY_SCHEMAS;

/** The operations that answer with a text. */
type WithoutForm = 'matchEquivalentWorkflowWithAI' | 'summarizeCompletedExecution';

export type EveryReplyIsNamed = None<Exclude<AIOperation, keyof Schemas | keyof ReplyForms | WithoutForm>>;

/** A parsed reply. Of an operation without a schema the caller checks what each member holds. */
export type AIReply<Operation extends AIOperation> = Operation extends keyof Schemas
  ? v.InferOutput<Schemas[Operation]>
  : Operation extends keyof ReplyForms
    ? UnreadMembers<ReplyForms[Operation] | Refusal>
    : JsonRecord;

/** A reply as it comes, unchecked. */
export type UnreadReply<Operation extends AIOperation> = Operation extends keyof ReplyForms
  ? Unread<ReplyForms[Operation]>
  : unknown;

/** The `data` of an unchecked reply. */
export type ReplyData<Operation extends keyof ReplyForms> = ReplyForms[Operation] extends {
  readonly data: infer Data;
}
  ? UnreadMembers<Data>
  : never;

/** A reply as the service writes it. It may leave out what the schema calls `maybe`. */
export type WrittenReply<Operation extends AIOperation> = Operation extends keyof Schemas
  ? v.InferInput<Schemas[Operation]>
  : Operation extends keyof ReplyForms
    ? ReplyForms[Operation]
    : unknown;

export function parseReply<Operation extends AIOperation>(
  operation: Operation,
  reply: unknown,
): AIReply<Operation> {
  const schemas: Partial<Record<AIOperation, v.GenericSchema>> = REPLY_SCHEMAS;
  const schema = schemas[operation];
  const members = membersOf(reply);
  return (schema ? v.parse(schema, members) : members) as AIReply<Operation>;
}

/** The names of all members at any depth, such as `data.answer`. A type that may hold anything has any. */
export type MemberPath<Value> = unknown extends Value
  ? string
  : Value extends readonly (infer Item)[]
    ? MemberPath<Item>
    : Value extends object
      ? {
          [Name in keyof Value & string]-?: Name | `${Name}.${MemberPath<Value[Name]>}`;
        }[keyof Value & string]
      : never;
