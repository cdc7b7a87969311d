import type { BrowserDecisionFacts } from '#shared/ai/facts/browser-decision.ts';
import type { AIOperation, AnyFacts } from '#shared/ai/operations.ts';
import type { MemberPath, WrittenReply } from '#shared/ai/replies/replies.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import type { OperationResult } from '../operation.ts';
import type { Form } from './form.ts';

/**
 * What an operation is told, with the jobs that this service has read from public lists, the fact of which the model has
 * seen only a part, and why its text ends too early.
 */
export type Facts = AnyFacts & {
  readonly listings?: unknown;
  readonly partsRead?: readonly PartRead[] | undefined;
  readonly breakingOff?: string;
};

/** What an answer may rest on that can be too long for a model. */
export type PartRead =
  | 'pageEvidence'
  | 'attachments'
  | 'taskEvidence'
  | 'evidenceCache'
  | 'transcript'
  | 'conversationMessages'
  | 'message';

/** What guides show to a model: what the operation is told, or what `show` makes of it. */
type ShownFact =
  | keyof AnyFacts
  | keyof BrowserDecisionFacts
  | 'actions'
  | 'feedback'
  | 'proposedCall'
  | 'task'
  | 'userRequest';

/** How a model answers an operation. `../README.md` shows how to write one. */
export interface Guide<Value, Made extends OperationResult = OperationResult> {
  /** What the answer is for and how to find it, told to the model. */
  readonly purpose: string;
  /** The form of what the model writes. Ask for nothing that `finish` can work out. */
  readonly form: Form<Value>;
  /** The member that is Markdown, code or other long text. The model writes it as it is, outside any JSON. */
  readonly prose?: NoInfer<keyof Value & string>;
  /** One worked example for each kind of result. */
  readonly examples: readonly [Example<NoInfer<Value>>, ...Example<NoInfer<Value>>[]];
  /** Makes the operation's result. It may throw `UnfitReply`, and the model is asked to mend what it wrote. */
  readonly finish: (written: NoInfer<Value>, facts: Facts) => Made;
  /** What the model sees of the facts, when that is not all of them as they came. */
  readonly show?: (facts: Facts) => JsonRecord;
  /** The shown facts that say what the person wants, when not `ORDERS`. All others are marked as data. */
  readonly orders?: readonly ShownFact[];
  /**
   * What several guides about the same data say alike. It stands before the data, and the rest of the guide behind it:
   * a server then reads both only once for all of them.
   */
  readonly common?: string;
  /** Facts that stand before the conversation, because they stay the same while it goes on. */
  readonly early?: readonly ShownFact[];
  /** Facts that stand behind all others, because they belong to this guide alone or are new each time. */
  readonly late?: readonly ShownFact[];
  /** Members, at any depth, that must not be shortened for a model with a small context. */
  readonly keepWhole?: readonly ShownFact[];
  /** What the person says may have a long text in it, of which the middle is left out before all is refused. */
  readonly mayReadPart?: true;
  /** A long text may go somewhere as it stands. The model then only quotes where it begins and ends. */
  readonly mayQuote?: true;
  /** A model that takes no pictures cannot do this at all. */
  readonly needsPictures?: true;
  /** A long text that was cut off is shown as far as it goes, and says so. */
  readonly mayBreakOff?: true;
  /** The person reads the text as it is, and so may see it grow. */
  readonly showsText?: true;
  /** What to go on with when the model gives only words where JSON was asked for, and nothing else when asked again. */
  readonly withoutJson?: (words: string, facts: Facts) => NoInfer<Value> | undefined;
  /** The result when what the model wrote was of no use, twice. Without one the operation fails, as without a model. */
  readonly unusable?: OperationResult;
}

export interface Example<Value> {
  /** The situation, in a sentence. */
  readonly given: string;
  readonly reply: Value;
}

declare const named: unique symbol;

/** A guide whose result has this type, and no members but these. */
interface GuideTo<Result, Names = MemberPath<Result>> extends Guide<JsonRecord, OperationResult<Result>> {
  readonly [named]?: Names;
}

/** The guide of an operation. Its result is what the operation's schema says, where there is one. */
export type OperationGuide<Operation extends AIOperation = AIOperation> = GuideTo<WrittenReply<Operation>>;

/** Guides by their operations. */
export type OperationGuides = { readonly [Operation in AIOperation]?: OperationGuide<Operation> };

/** The facts in which operations usually carry the person's own words. */
export const ORDERS: readonly ShownFact[] = [
  'goal',
  'instructions',
  'instruction',
  'command',
  'request',
  'message',
];

/** Whether the text goes into a file, a mail or an app as it stands. */
export const hasDependentSteps = (facts: Facts): boolean =>
  membersOf({ ...membersOf(facts.requestContext), ...facts }).hasDependentSteps === true;

/** Holds examples and `finish` to the type of the form. */
export function guide<Value extends JsonRecord, const Made extends OperationResult>(
  parts: Guide<Value, Made>,
): GuideTo<Made['result']> {
  // Only what has passed the form ever reaches `finish`.
  return parts as unknown as GuideTo<Made['result']>;
}

/** What the model wrote cannot be used. The message tells it exactly why. */
export class UnfitReply extends Error {
  /** What it comes to when the model answers like this again. */
  readonly insisted: JsonRecord | undefined;
  /** What it comes to when the model answers in words, or not at all, and nothing was wrong but what is asked. */
  readonly unanswered: ((words: string) => JsonRecord) | undefined;
  /** It is right as far as it goes. What it comes to with a later reply, which many models give only the rest. */
  readonly completedBy: ((later: JsonRecord) => JsonRecord) | undefined;

  constructor(
    message: string,
    insisted?: JsonRecord,
    { unanswered, completedBy }: Partial<Pick<UnfitReply, 'unanswered' | 'completedBy'>> = {},
  ) {
    super(message);
    this.insisted = insisted;
    this.unanswered = unanswered;
    this.completedBy = completedBy;
  }
}

export const asWritten = <Written>(written: Written) => ({ result: written });

export const asFields = <Written>(written: Written) => ({ result: { ok: true as const, ...written } });

export const asData = <Written>(written: Written) => ({ result: { ok: true as const, data: written } });
