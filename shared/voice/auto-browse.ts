import type { ActionId, RequiredFields, SpokenOnlyId } from '../turns/action-definitions.ts';

/** Ties the requests of one Auto Browse session together in the log. */
export const AUTO_BROWSE_TRACE_HEADER = 'x-orvan-auto-browse-trace';

/** The steps that the runtime logs. */
export const TRACED_EVENTS = Object.freeze([
  'session_started',
  'session_stopped',
  'capture_started',
  'transcript_received',
  'navigation_started',
  'navigation_handoff_completed',
  'ask_handoff_started',
  'ask_handoff_completed',
  'home_navigation_started',
  'home_navigation_completed',
  'music_page_handoff_started',
  'music_page_handoff_completed',
  'execution_received',
  'tab_activation_started',
  'tab_activation_completed',
  'tab_activation_rejected',
  'recent_tasks_navigation_started',
  'recent_tasks_navigation_completed',
  'internal_navigation_started',
  'internal_navigation_completed',
  'flow_failed',
] as const);

export type AutoBrowseEvent =
  (typeof TRACED_EVENTS)[number] | `${'recent_task_navigation' | 'space_switch'}_${'started' | 'completed'}`;

/** Counts and flags: no words, addresses or ids. */
export interface AutoBrowseTraceDetails {
  readonly transcriptLength?: number;
  readonly stage?: string;
  readonly action?: string;
  readonly errorCode?: string;
  readonly hasPageRequest?: boolean;
  readonly hasDestination?: boolean;
  readonly hasTabId?: boolean;
  readonly hasMusicQuery?: boolean;
  readonly hasMusicService?: boolean;
}

/** Where the person is, for the planner. */
export interface AutoBrowseContext {
  readonly openTabs: readonly {
    readonly id: string;
    readonly url: string;
    readonly title: string;
    readonly active: boolean;
  }[];
  readonly conversationMessages: readonly [];
  readonly currentTabId: string | null;
  readonly currentUrl: string | null;
  readonly workspaceId: string | null;
  readonly spaces: readonly {
    readonly id: string;
    readonly name: string;
    readonly isGeneral: boolean;
    readonly isCurrent: boolean;
  }[];
  readonly savedApps: readonly { readonly id: string; readonly title: string; readonly url: string }[];
}

/** What the planner says of the action that a spoken command means, beside its name. */
export interface SpokenAction {
  readonly url_or_query?: string | undefined;
  readonly page_request?: string | undefined;
  readonly tab_id?: string | undefined;
  readonly task_id?: string | undefined;
  readonly space_id?: string | undefined;
  readonly route?: string | undefined;
  readonly music_query?: string | undefined;
  readonly music_service?: string | undefined;
  readonly query?: string | undefined;
  readonly service?: string | undefined;
}

/** The actions that a spoken command can mean, each with the field that it can't do without. */
export const SPOKEN_ACTIONS = Object.freeze({
  open_url: 'url_or_query',
  activate_open_tab: 'tab_id',
  handoff_to_ask: 'page_request',
  play_music: null,
  navigate_home: null,
  open_recent_tasks: null,
  open_recent_task: 'task_id',
  open_internal_route: 'route',
  switch_space: 'space_id',
} as const satisfies SpokenNeeds);

export type SpokenActionId = keyof typeof SPOKEN_ACTIONS;

type SpokenNeeds = { readonly [Id in ActionId]?: keyof SpokenAction | null } & {
  readonly [Id in SpokenOnlyId]: Id extends keyof RequiredFields ? RequiredFields[Id] : null;
};

export function isSpokenAction(action: string): action is SpokenActionId {
  return Object.hasOwn(SPOKEN_ACTIONS, action);
}
