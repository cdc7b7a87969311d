import type { ProposalDecision, ProposalStanding } from './proposal.ts';
import type { AgentTurnResult, PlanStep } from './result.ts';

export interface AnswerSource {
  readonly url: string;
  readonly title: string;
  /** What some call the title. */
  readonly label?: string;
  readonly domain?: string;
}

/** A message as it is saved and sent with a turn. */
export interface SavedMessage {
  role: 'user' | 'assistant';
  text: string;
  route?: string;
  /** What the conversation shows beside the text. */
  sources?: readonly AnswerSource[];
  actions?: readonly { readonly label?: string; readonly command?: string }[];
  planSteps?: readonly PlanStep[];
  browserActionTrace?: readonly unknown[];
  generatedImage?: {
    readonly assetId: string;
    readonly width?: number | null;
    readonly height?: number | null;
    readonly filename?: string;
  } | null;
  writtenFile?: unknown;
  connectionCard?: unknown;
  /** The invitation that it says was sent. */
  calendarEvent?: unknown;
  pdfExportable?: boolean;
  downloadPdf?: boolean;
  pdfSource?: 'self' | 'previous';
  /** Stands only while a turn runs. */
  transient?: boolean;
  /** The step that it asked leave for, and what became of that. */
  askedStep?: unknown;
  decision?: ProposalDecision;
  /** The automation's run that waited for the person when it said this. */
  waitingRunId?: string;
  /** What its button tries again. */
  retried?: string;
  /** The turn whose sign-in that waits for. */
  signInTurn?: string;
  /** It has a button that leads to the Automations page. */
  opensAutomations?: boolean;
}

/** What the planner and the AI operations are told of what was said before. */
export interface SaidMessage {
  role: 'user' | 'assistant';
  text: string;
  sources?: { title: string; url: string }[];
  actions?: { label: string; command: string }[];
}

/** The page a task began on. */
export interface TaskBrowserContext {
  kind: 'page_chat' | 'task';
  url: string;
  siteUrl?: string;
}

/** How a task is shown: a question about a website, an agent's task, an ordinary conversation… */
export interface TaskPresentationContract {
  readonly version?: number;
  readonly kind?: string;
  readonly [member: string]: unknown;
}

/** What a turn began to change without coming to its end. */
export type Deed = Pick<ProposalStanding, 'turnId' | 'question' | 'subject' | 'about'>;

/** One task as it is saved, listed and opened again. Members not named here are kept as they came, and nobody reads them. */
export interface TaskHistoryEntry {
  /** The thread id of the task's conversation. */
  id: string;
  title: string;
  command: string;
  startedAt: string;
  updatedAt: string;
  messages: readonly SavedMessage[];
  browserContext: TaskBrowserContext | null;
  browserSiteKey?: string | null;
  result?: TaskHistoryResult | null;
  /** The turn whose result this is. */
  lastTurnId?: string;
  /** The answer of a turn that is still at work, as far as it was written a moment ago. */
  draft?: { readonly turnId: string; readonly text: string };
  /** What its turns have begun to change and no answer tells of, the oldest first. Only the runtime writes it. */
  deeds?: readonly Deed[];
  /** Counts up with every turn, and with whatever somebody adds who has not seen all of the conversation. */
  revision?: number;
  privateSession?: boolean;
  /** How a page shows the task. Only pages read it. */
  presentation?: TaskPresentationContract | null;
  streamingText?: string;
  pendingInteraction?: unknown;
  agentDocument?: unknown;
  chatOpen?: unknown;
  settlementFailure?: unknown;
}

/** Somebody has added to a saved conversation: another window, a turn, the shortcut, an automation. */
export interface ConversationChange extends Pick<TaskHistoryEntry, 'revision' | 'updatedAt'> {
  readonly taskId: string;
}

/** The result that a task is saved with. While its turn runs, it only says so. */
export type TaskHistoryResult =
  AgentTurnResult | (Partial<Omit<AgentTurnResult, 'status'>> & { status: 'working' });

/** A task as the lists of past tasks show it. */
export interface TaskHistorySummary
  extends Pick<TaskHistoryEntry, 'id' | 'title' | 'command' | 'startedAt' | 'updatedAt' | 'browserContext'> {
  /** The site that the task belongs to. */
  browserSiteKey: string | null;
  browserHost: string | null;
  /** Groups sibling sites; for older readers, never for choosing the tasks of a site. */
  browserDomain: string | null;
  ok: boolean;
  status?: TaskHistoryResult['status'];
  /** The person stopped it, which counts as well ended. */
  stopped?: true;
  /** The person said no to all that it proposed. */
  discarded?: true;
  /** They said no to what it proposed last, and what they had approved before stays done; or the last step is theirs. */
  partlyDone?: true;
  /** What was said last. */
  preview: string;
}
