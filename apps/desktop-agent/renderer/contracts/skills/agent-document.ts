import type { PersonalAgentDraft, ResolvedAgent } from '#shared/skills/contract.ts';
import type { AgentDocumentAddress } from '#shared/web/agent-document-url.ts';
import type { DialogOperations } from '../core/operations.ts';
import type { ApiGlobal } from '../globals/api.ts';
import type { TaskAgentDocument, TaskTabRecord } from '../globals/task-tabs.ts';

/** An agent of the catalog that has a task's tab for itself. It is saved with the task. */
export interface AgentDocumentRecord extends TaskAgentDocument {
  readonly taskId: string;
  /** The agent has begun its work in this tab. */
  readonly started: boolean;
  /** Why it has not. */
  readonly error?: string;
}

export interface AgentDocumentFeature {
  /** The empty text when the agent or the task cannot be named so. */
  url(agentId: string, taskId?: string): string;
  /** Nothing for an address that is no agent's. */
  parseUrl(url: string): AgentDocumentAddress | null;
  configure(page: AgentTabs | Pick<AgentDocumentFeature, 'open'>): void;
  open(url: string): Promise<boolean>;
  /** Starts the agent of a task's document, also once more. */
  activate(taskId: string, options?: { readonly retry?: boolean }): Promise<void>;
  /** Whether the first turn of the task is still to come, and is its agent's. */
  isBeginning(taskId: string): boolean;
}

/** What the window does for the agents in its tabs. */
export interface AgentTabs {
  get(taskId: string): TaskTabRecord | undefined;
  /** Gives the task of the new tab, which is on screen then. */
  create(agentId: string, documentFor: (taskId: string) => AgentDocumentRecord): Promise<string>;
  restore(taskId: string): Promise<unknown>;
  setDocument(taskId: string, document: AgentDocumentRecord): void;
  /** Keeps the document with the saved task. */
  save(taskId: string): Promise<unknown>;
  resolveAgent(agentId: string): Promise<ResolvedAgent>;
  /** Settles when the agent's first turn is over. */
  run(agent: ResolvedAgent, taskId: string): Promise<unknown>;
  showFailure(taskId: string, message: string, retry: () => unknown): Promise<unknown>;
}

export interface SharedAgentReviewFeature {
  init(page: SharedAgentReviewPage): void;
  /** Shows the agent that a link names, and begins it when the user agrees. Never fails. */
  reviewSharedAgent(linkId: string): Promise<void>;
}

export interface SharedAgentReviewPage {
  readonly api: Pick<ApiGlobal, 'json'>;
  readonly openOrvanDialog: DialogOperations['openOrvanDialog'];
  launchCatalogAgent(agentId: string): Promise<unknown>;
  installCommunityAgent(agentId: string): Promise<unknown>;
  openTestDraft(draft: PersonalAgentDraft): Promise<unknown>;
}
