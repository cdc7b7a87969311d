// A call of an app's tool, as it is proposed to the user and waits for their leave.
import type { JsonRecord } from '../checks.ts';
import type { PlannedGoal } from '../turns/plan.ts';
import type { ProviderConnection } from './connection.ts';
import type { KeptPicture, ProviderToolDescriptor } from './tools.ts';

/** One call of one tool. */
export type ProviderCall = {
  readonly connection: ProviderConnection;
  readonly tool: ProviderToolDescriptor;
  readonly arguments: JsonRecord;
};

/** A call with all that it takes to run it later, once the user has approved it. */
export type ProviderPlan = ProviderCall & {
  readonly version: 1;
  readonly summary: string;
  readonly risk: ProviderRisk;
  readonly request: string;
  readonly userRequest?: string;
  readonly goal: PlannedGoal | null;
  readonly source: unknown;
  /** What the server itself says of its tools. Data, and no rule of ours. */
  readonly aboutApp?: string;
  /** For Google's servers: the account that the user was shown. */
  readonly accountEmail?: string | null;
  /** The tool's schema could not be read, so only the provider judges the arguments. */
  readonly unchecked?: boolean;
  /** As far as can be told, it changes nothing. It was asked for because nobody vouches for that. */
  readonly seemsToRead?: boolean;
  /** What the ids in the call stand for, or those in the one that it takes the place of. */
  readonly named?: readonly NamedId[];
  /** Of a call that came up in a sequence, which goes on afterwards. */
  readonly sequence?: {
    readonly transcript: Transcript;
    readonly toolCallCount: number;
    readonly tools: readonly ProviderToolDescriptor[];
    /** The one site of the account that the task may touch. */
    readonly requestedSiteOrigin?: string | null;
  };
};

export interface NamedId {
  /** The id. It may be a key, and a member called `id` is taken for a word between programs. */
  readonly of: string;
  /** Empty for what has none, such as a trip. */
  readonly name: string;
  /** What tells it from others of the same name, or without one, such as "Members: Kim, Ana". */
  readonly apart?: string;
}

export type ProviderRisk = 'read_only' | 'state_change' | 'financial' | 'manual_only';

export interface ProviderTranscriptEntry {
  readonly tool: string;
  readonly arguments: JsonRecord | null;
  readonly result: unknown;
  /** Shown with the answer, whatever else is called before that. */
  readonly picture?: KeptPicture;
  readonly approval?: {
    readonly status: 'approved';
    /** Made for an earlier step of the same task: not to be made again, and no sign that this one is done. */
    readonly isOfEarlierStep?: true;
    /** As far as could be told, it changed nothing. */
    readonly seemsToRead?: boolean;
  };
}

export type Transcript = readonly ProviderTranscriptEntry[];
