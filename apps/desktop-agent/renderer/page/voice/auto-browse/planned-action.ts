/*
 * Finds the browser action in a planner's answer and tells how each action is carried out. The
 * differing shapes of an answer are brought to one flat record: the action's name with its fields
 * beside it. The caller looks that name up in the table of steps, which gives it the function to
 * run, the events to trace and the words for a failure. The fields stay unchecked up to there, so
 * the steps turn what they use into text themselves.
 */
import type { ReplyForms } from '#shared/ai/replies/forms.ts';
import { isRecord, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { type ActionName, actionFrom } from '#shared/turns/action-names.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type {
  AutoBrowseEvent,
  SPOKEN_ACTIONS,
  SpokenAction,
  SpokenActionId,
} from '#shared/voice/auto-browse.ts';
import type { AutoBrowseActions } from '../../../contracts/voice/auto-browse.ts';

/** One action of the browser, with its fields. */
export type PlannedAction = { readonly [Field in keyof SpokenAction]?: unknown } & {
  /**
   * The one field that is certain. All others may be missing or of any type.
   */
  readonly action: ActionName;
};

/** What the planner answered, with the other places where planners have put the action. */
export type SpokenPlan = Unread<
  ReplyForms['planConversationTurn'] & Record<'action' | 'task' | 'execution' | 'actionResult', unknown>
>;

export function plannedActionOf(plan: SpokenPlan): PlannedAction | undefined {
  const { action, task, data, execution, actionResult } = membersOf(plan);
  // The name stands beside its fields: action "open_url" with task { url_or_query: "x" } becomes
  // one record with both. The name is set last, so an `action` inside the task can't replace it.
  if (typeof action === 'string' && isRecord(task)) return { ...task, action: actionFrom(action) };
  // The order decides when several places name an action: first the `execution` records, then what
  // may hold the action directly, and the whole plan last.
  const places = [
    execution,
    membersOf(data).execution,
    membersOf(task).execution,
    ...[data, task, actionResult, plan],
  ];
  const found = places
    .map((place) => membersOf(place as Unread<PlannedTurn>))
    .find((place) => typeof place.action === 'string');
  if (!found) return undefined;
  // The place that was found may in turn keep its fields in a `task` of its own.
  const fields = isRecord(found.task) ? found.task : found;
  return { ...fields, action: actionFrom(found.action) };
}

/**
 * What the session needs for one action, apart from the name of the required field, which
 * SPOKEN_ACTIONS holds.
 */
interface Step {
  /** What is said when the action lacks what it can't do without. */
  readonly lacking?: string;
  /**
   * Only an answer of exactly false, awaited or not, counts as refused. An action that returns
   * nothing has succeeded.
   */
  readonly run: (actions: AutoBrowseActions, action: PlannedAction, transcript: string) => unknown;
  /** What is said when it answers false. */
  readonly refused?: string;
  readonly events: readonly [
    started: AutoBrowseEvent,
    completed: AutoBrowseEvent,
    rejected?: AutoBrowseEvent,
  ];
}

/**
 * Makes the compiler demand the `lacking` words wherever SPOKEN_ACTIONS names a required field,
 * and a step for every action.
 */
type Steps = {
  readonly [Id in SpokenActionId]: (typeof SPOKEN_ACTIONS)[Id] extends null
    ? Step
    : Step & Required<Pick<Step, 'lacking'>>;
};

/** How the page carries out each action that a planner may choose. */
export const BROWSE_STEPS: Readonly<Record<SpokenActionId, Step>> = Object.freeze({
  play_music: {
    // Passes on the person's whole sentence and uses none of the planner's fields.
    run: ({ navigateMusic }, _, pageRequest) => navigateMusic({ pageRequest }),
    refused: 'YouTube Music is unavailable',
    events: ['music_page_handoff_started', 'music_page_handoff_completed'],
  },
  activate_open_tab: {
    lacking: 'An open tab is required',
    // When the planner also gave a page_request, the session goes on with `handoff_to_ask` after
    // this step.
    run: ({ activateOpenTab }, { tab_id }) => activateOpenTab({ tabId: textOf(tab_id) }),
    refused: 'That tab is no longer available',
    events: ['tab_activation_started', 'tab_activation_completed', 'tab_activation_rejected'],
  },
  navigate_home: {
    run: ({ navigateHome }) => navigateHome(),
    refused: 'Home navigation did not complete',
    events: ['home_navigation_started', 'home_navigation_completed'],
  },
  open_recent_tasks: {
    run: ({ openRecentTasks }) => openRecentTasks(),
    refused: 'Recent Tasks navigation did not complete',
    events: ['recent_tasks_navigation_started', 'recent_tasks_navigation_completed'],
  },
  open_recent_task: {
    lacking: 'A recent task is required',
    run: ({ openRecentTask }, { task_id }) => openRecentTask({ taskId: textOf(task_id) }),
    refused: 'That recent task is no longer available',
    events: ['recent_task_navigation_started', 'recent_task_navigation_completed'],
  },
  open_internal_route: {
    lacking: 'A {{BRAND_NAME}} destination is required',
    run: ({ openInternalRoute }, { route }) => openInternalRoute({ route: textOf(route) }),
    refused: '{{BRAND_NAME}} navigation did not complete',
    events: ['internal_navigation_started', 'internal_navigation_completed'],
  },
  switch_space: {
    lacking: 'A Space destination is required',
    run: ({ switchSpace }, { space_id }) => switchSpace({ spaceId: textOf(space_id) }),
    refused: 'Space switch did not complete',
    events: ['space_switch_started', 'space_switch_completed'],
  },
  open_url: {
    lacking: 'A destination is required',
    // Has no words for a refusal, so the session falls back on its general ones.
    run: ({ navigate }, { url_or_query, page_request }) =>
      navigate({ destination: textOf(url_or_query), pageRequest: textOf(page_request) }),
    events: ['navigation_started', 'navigation_handoff_completed'],
  },
  handoff_to_ask: {
    lacking: 'A page request is required',
    run: ({ handoff }, { page_request }) => handoff({ pageRequest: textOf(page_request) }),
    events: ['ask_handoff_started', 'ask_handoff_completed'],
  },
} satisfies Steps);
