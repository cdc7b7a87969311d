import type { ChatAttachment } from './attachments.ts';
import type { SavedMessage, TaskHistoryEntry } from './history.ts';

/** Header that ties hosted AI calls to the message the user typed. */
export const USER_MESSAGE_ID_HEADER = 'x-orvan-user-message-id';

export const ENTRY_SURFACES = [
  'home',
  'task_follow_up',
  'browser_context',
  'task_workspace',
  'browser_assistant',
  'assistant_dock',
  'voice_mode',
] as const;
export type EntrySurface = (typeof ENTRY_SURFACES)[number];

/** Surface of a turn whose request names none. */
export const DEFAULT_ENTRY_SURFACE: EntrySurface = 'task_workspace';

/** What the user has just finished, so that the waiting task may go on. */
export const TURN_CONTINUATIONS = [
  'login_complete',
  'browser_fallback',
  'native_setup_complete',
  'connection_setup_complete',
] as const;
export type TurnContinuation = (typeof TURN_CONTINUATIONS)[number];

/** What the conversation shows in place of a request that goes on with its new connection. */
export const CONTINUE_AFTER_CONNECTING = 'Continue after connecting';

export const MUSIC_SERVICES = ['spotify', 'youtube_music'] as const;
export type MusicService = (typeof MUSIC_SERVICES)[number];

/** Body of POST /api/agent-turn. */
export interface AgentTurnRequest {
  /** The conversation: 8 to 100 letters, digits or hyphens. */
  threadId: string;
  /** The turn, by the same rule; the runtime names it when absent. */
  streamTurnId?: string;
  message: string;
  /** The message as shown in the conversation, when it differs. */
  displayMessage?: string;
  /** The conversation shows no question for this turn: it goes on with the last one. */
  withoutQuestion?: boolean;
  attachments?: ChatAttachment[];
  privateSession: boolean;
  entrySurface?: EntrySurface;
  continuation?: TurnContinuation | null;
  /** Read only after `native_setup_complete`. */
  nativeWorkspace?: string;
  /** Read only after `connection_setup_complete`. */
  connectionSelection?: ConnectionSelection | null;
  /** Set when the user preferred the website over a connected app. */
  providerRouteChoice?: 'browser';

  activeBrowserUrl?: string | null;
  activeBrowserPageId?: string | null;
  /** Whether the turn is about the page the user is looking at. */
  activePageContext?: boolean;
  sourceWebsiteUrl?: string | null;
  applicationFill?: boolean;
  screenContext?: ScreenContext;

  goalEffect?: 'read' | null;
  /** Launch metadata of a catalog workflow; `plannerDetails` is its older name. */
  launchContext?: LaunchContext | null;
  plannerDetails?: LaunchContext | null;
  personalAgentId?: string | null;
  personalAgentRevision?: number | null;
  personalAgentDraftId?: string | null;
  /** The agent or automation of the catalog that the task was launched with. */
  launchedId?: string | null;
  preferredMusicService?: MusicService | null;
  responseMode?: 'voice' | 'display';

  /** The to-do that the conversation works on. Later turns need not name it. */
  todoId?: string;

  messages?: readonly SavedMessage[];
  taskHistory?: Partial<TaskHistoryEntry> | null;
}

export interface ConnectionSelection {
  connectionId: string | null;
  hosting: 'wordpress_com' | null;
  status: 'draft' | 'publish' | null;
}

/** A picture of what the user has on screen. */
export interface ScreenContext {
  screenshotBase64: string;
  mimeType: 'image/png' | 'image/jpeg';
  targetName: string;
  width: number;
  height: number;
}

/** What of the catalog a task is launched with. */
export interface LaunchContext {
  readonly type?: string;
  readonly id?: string;
  readonly agentId?: string;
  readonly agentRevision?: string;

  // Earlier versions say it so.
  readonly workflowId?: string;
  readonly route?: unknown;
}
