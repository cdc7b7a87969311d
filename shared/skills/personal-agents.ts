// The agents that people build for themselves, and the drafts that they begin as.

export interface AgentProfile {
  readonly name: string;
  readonly description: string;
  readonly instructions: string;
  /** What it must not do. */
  readonly boundaries: string;
  /** Ways to begin a conversation with it. */
  readonly starters: readonly string[];
  readonly capabilityPolicy: 'all';
}

export interface AgentAppearance {
  readonly icon: string;
  readonly color: string;
}

/** A message is for the Agent Builder, or tries the draft. */
export type BuilderMode = 'build' | 'preview';

export interface BuilderMessage {
  readonly role: 'user' | 'assistant';
  readonly text: string;
  readonly mode: BuilderMode;
}

export interface PersonalAgentDraft extends AgentAppearance {
  readonly id: string;
  /** The saved agent that it edits, and the revision that it began from. */
  readonly agentId: string | null;
  readonly baseRevision: number | null;
  readonly profile: Partial<AgentProfile>;
  readonly messages: readonly BuilderMessage[];
  readonly mode: 'build';
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface SavedAgent {
  readonly id: string;
  readonly source: 'user' | 'community';
  readonly currentRevision: number;
  /** The oldest first. None is ever changed or removed. */
  readonly revisions: readonly PersonalAgentRevision[];
  readonly submission: AgentSubmission | null;
  readonly communityId?: string;
  readonly communityChecksum?: string;
  readonly publisherName?: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface PersonalAgentRevision extends AgentAppearance {
  readonly revision: number;
  /** Absent where it came from the community catalog. */
  readonly sourceDraftId?: string;
  readonly profile: AgentProfile;
  readonly createdAt: string;
  readonly checksum: string;
}

/** How the review stands of a revision that was submitted for everyone's use. */
export interface AgentSubmission {
  readonly id: string;
  readonly revision: number;
  readonly status: string;
  readonly reviewNote: string;
  readonly submittedAt: string | null;
  readonly updatedAt: string | null;
  readonly publishedAt: string | null;
}
