import type { Unread } from '../../checks.ts';
import type { EvidenceCache } from '../../turns/execution.ts';
import type { SaidMessage } from '../../turns/history.ts';

/** A connected app, by the names under which a request may mean it. */
export interface ConnectedApp {
  readonly id: string;
  readonly label: string;
  readonly domain?: string | null;
  readonly aliases?: readonly string[];
  readonly accessMode?: 'read_write' | 'read_only' | '' | null;
}

/** Calendars and pages tell it in the words of a model's interface. */
export type ToldMessage = SaidMessage & { readonly content?: string };

export interface SchedulingContext {
  /** YYYY-MM-DD */
  readonly currentDate: string;
  readonly timeZone: string;
}

/** How often an answer has been checked before, and with how much read. */
export interface VerificationHistory {
  readonly resultReadCount: number | null;
  readonly previousRejectedReadCount: number | null;
  readonly correctionCount: number | null;
}

export interface IllustratedText {
  readonly instruction: string;
  readonly title: string;
  readonly text: string;
}

/** Facts that the application writes in one form, whichever operation is told them. */
export interface CheckedFacts {
  readonly schedulingContext: SchedulingContext;
  readonly verificationHistory: VerificationHistory;
  /** Of a picture: the text that it is for. */
  readonly document: IllustratedText;
  /** The page that the person has open. */
  readonly pageEvidence: EvidenceCache;
  /** What was seen before, by this task or the one before it. */
  readonly evidenceCache: Omit<EvidenceCache, 'action'> & { readonly action?: string };
}

interface ToldFacts extends CheckedFacts {
  readonly conversationMessages: readonly ToldMessage[];
  readonly mcpConnections: readonly ConnectedApp[];
}

/** Facts as they come to the service, which has not checked them. */
export type UnreadFacts<Name extends string> = {
  readonly [Fact in Name]?: Fact extends keyof ToldFacts ? Unread<ToldFacts[Fact]> : unknown;
};
