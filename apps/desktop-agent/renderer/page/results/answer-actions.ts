/*
 * Turns the outcome of a task into the buttons offered beneath it. A call first settles a page
 * still to choose and automation runs that stopped or failed. It then gathers shared facts, such
 * as the commands for retry and approval, lets a coding handoff or a recovery answer, and
 * otherwise searches RULES from the top. Rules return lists with gaps for what does not apply, and
 * the caller strips them. Nothing is kept between calls, so the sources are asked again for each
 * execution that gets that far.
 */
import { isFilledText, isOneOf, isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { taskRecoveryForExecution } from '#shared/tasks/task-recovery.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { waitsForDecision } from '#shared/turns/proposal.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { RESUMABLE_STOPS, runToTryAgain } from '#shared/workflows/run.ts';
import type { AnswerActionsListControllerFeature } from '../../contracts/tasks/answers/result-features.ts';
import type { MessageAction } from '../../contracts/tasks/conversation/conversation.ts';
import { brandText } from '../utilities/brand-text.ts';
import { approvalPreviewUnavailable } from './approval-preview.ts';
import {
  asksToReadCalendar,
  authorizationRecoveryActions,
  CONNECT_CALENDAR,
  connectGoogleAction,
  missingGooglePermissions,
  reconnectGoogleActions,
} from './authorization-actions.ts';
import { isOutcomeUnknown } from './outcome-unknown.ts';
import {
  asApproved,
  browserDestinationActions,
  browserFallbackOffered,
  codexHandoffActions,
  connectServiceActions,
  recoveryActionsWithApiOption,
} from './recovery-actions.ts';

type Execution = Partial<TaskExecution>;
type Sources = Parameters<AnswerActionsListControllerFeature['init']>[0];
/**
 * The empty values let a rule write a condition inline, as in "visit && {...}";
 * answerActionsForExecution filters them out at the end.
 */
type Actions = readonly (MessageAction | null | false | undefined)[];

const MUSIC: readonly ActionName[] = ['play_youtube_music', 'play_spotify_music'];
const RECONNECT_REASONS: readonly Reason[] = [
  'provider_authentication_required',
  'provider_authorization_required',
  'oauth_restart_required',
  'google_calendar_login_required',
  'google_workspace_login_required',
  'google_sheets_login_required',
  'gmail_login_required',
];
/**
 * Three of these are in RECONNECT_REASONS as well. The authorization rule stands earlier in RULES,
 * so it takes them.
 */
const AUTHORIZATION_REASONS: readonly Reason[] = [
  'provider_login_required',
  'oauth_restart_required',
  'google_workspace_login_required',
  'gmail_login_required',
];
const PROVIDER_RISKS = ['read_only', 'navigation', 'draft'];
const MOST_PROVIDER_ACTIONS = 4;
/**
 * Follow-ups pass through both limits, so at most two of a service's four remain. Four can appear
 * for provider_results_partial, whose rule calls providerResultActions directly.
 */
const MOST_SUGGESTIONS = 2;

/** The buttons under an answer: what to do next, how to recover, what to allow. The first rule that fits decides. */
export function createAnswerActions(sources: Sources) {
  function answerActionsForExecution(execution: Execution | null | undefined): readonly MessageAction[] {
    const known = execution ?? {};
    if (known.reason === 'browser_navigation_required' && known.needsUserInput) return [];
    // The run has what was entered and corrected, which no request in its place would.
    if (known.workflowRunId && isOneOf(known.reason, RESUMABLE_STOPS)) {
      const { loginService } = known;
      const label = loginService ? `Connect ${loginService}` : 'Continue';
      return [{ label, action: 'go_on_with_run', ...PRIMARY }];
    }
    if (known.workflowRunId && known.reason === 'workflow_execution_failed') {
      // Without an id there is no button at all. Returning here also keeps the general rule for
      // failures from offering executableCommand, which may be something asked since the run.
      const runId = runToTryAgain(known);
      return runId ? [{ label: 'Try again', action: 'retry_run', runId, ...PRIMARY }] : [];
    }
    const facts = prepare(known);
    const handoff = codexHandoffActions(known);
    if (handoff.length > 0) return handoff;
    // A step that awaits approval skips recovery, so that its approve button is not replaced by a
    // sign-in; its rule puts the reconnect buttons beside it instead.
    const recovery = awaitsPermission(known)
      ? null
      : recoveryActionsWithApiOption(known, facts.retry, sources.openCommand);
    // An empty array is truthy, so a recovery without buttons also ends the search here.
    if (recovery) return recovery;
    const rule = RULES.find(({ applies }) => applies(known));
    const actions: Actions = rule ? rule.actions(known, facts) : [];
    return actions.filter((action): action is MessageAction => Boolean(action));
  }

  function prepare(execution: Execution): Facts {
    const { executableCommand, command, url, action, reason, source } = execution;
    const current = sources.getCurrentTaskCommand();
    const visit = url ? sources.openCommand(url) : '';
    // A connected app has no pages on which steps could be shown.
    const isOnWebsite = action === 'sandboxed_browser_steps' && source !== 'connected_provider';
    // Steps on a website can be taught, except while its address is still missing. The same action
    // from a connected app gives false.
    const isTaught = isOnWebsite && reason !== 'website_url_required';
    // The two commands fall back differently. Retry takes the first of executableCommand and the
    // current task that is not blank, while approved prefers command, then executableCommand, then
    // the details, then the current task. If both candidates for retry are blank it becomes '',
    // and commandAction makes no button of that.
    return {
      sources,
      current,
      retry: [executableCommand, current].map(textOf).find((text) => text.trim()) ?? '',
      approved: textOf(command || executableCommand) || sources.outputCommandFromDetails() || current,
      visit: visit ? { label: 'Visit page', command: visit, browserMode: 'inspect' } : null,
      teach: isTaught && { label: brandText('Show {{BRAND_NAME}} the correct steps'), action: 'teach_steps' },
      save: isWorthSaving(execution, sources.getWorkflowSaveSuggestion()) && {
        label: 'Save this repeated task as an automation',
        action: 'save_task_as_workflow',
      },
    };
  }

  return Object.freeze({
    answerActionsForExecution,
    directAnswerFollowUpActions,
    isProviderConnectionRecovery,
  });
}

interface Facts {
  readonly sources: Sources;
  readonly current: string;
  readonly retry: string;
  readonly approved: string;
  readonly visit: MessageAction | null;
  readonly teach: MessageAction | false;
  readonly save: MessageAction | false;
}

/**
 * Since actions runs just for the first rule that applies, it may rely on its own condition and on
 * those of the rules above having failed.
 */
interface Rule {
  readonly applies: (execution: Execution) => boolean;
  readonly actions: (execution: Execution, facts: Facts) => Actions;
}

/**
 * A missing ok does not count as failure; it has to be false itself.
 */
const hasFailed = ({ ok }: Execution) => ok === false;
const awaitsPermission = ({ reason, permission }: Execution) =>
  reason === 'permission_required' && isRecord(permission);
const because = (reason: Reason) => (execution: Execution) => execution.reason === reason;
const isFor = (action: ActionName) => (execution: Execution) => execution.action === action;
/**
 * An empty command gives null, so a button that could do nothing is left out. Fields in more are
 * spread last and would replace the label or command.
 */
const commandAction = (label: string, command: string, more: MessageAction = {}) =>
  command ? { label, command, ...more } : null;
const PRIMARY = { primary: true };

/**
 * The order is part of the logic, since several conditions overlap. A rule moved up can take
 * executions from those it passes, and the last one matches everything.
 */
const RULES: readonly Rule[] = [
  // It is asked again by itself.
  { applies: waitsForDecision, actions: () => [] },
  // The same folder would be refused again. The answer says what to do instead.
  { applies: because('workspace_path_not_allowed'), actions: () => [] },
  {
    applies: because('provider_results_partial'),
    actions: ({ nextActions }) => providerResultActions(nextActions),
  },
  {
    // Music that failed to play falls through, so that the rule for failures can offer to try
    // again.
    applies: (execution) => isOneOf(execution.action, MUSIC) && !hasFailed(execution),
    actions(execution, { visit }) {
      const { started, engaged } = membersOf(execution.playback);
      const isPlaying = Boolean(started || engaged);
      return [
        visit && { ...visit, label: 'Open player', ...PRIMARY },
        isPlaying && { label: 'Pause music', action: 'toggle_music' },
      ];
    },
  },
  {
    applies: isFor('extract_stripe_balance'),
    // Failure is handled here too, so trying again uses the balance command and not
    // executableCommand. If actionCommand has none, the other buttons remain.
    actions(execution, { sources, visit, save, teach }) {
      const label = hasFailed(execution) ? 'Try again' : 'Refresh balance';
      return [commandAction(label, sources.actionCommand('get_stripe_balance'), PRIMARY), visit, save, teach];
    },
  },
  {
    applies: browserFallbackOffered,
    actions: (execution, { retry }) => browserDestinationActions(execution, retry),
  },
  { applies: isFor('direct_answer'), actions: (execution) => directAnswerFollowUpActions(execution) },
  {
    // A recovery record is enough, whatever the reason says.
    applies: ({ recovery, reason }) => isRecord(recovery) || isOneOf(reason, AUTHORIZATION_REASONS),
    actions: (execution, { current, sources }) =>
      authorizationRecoveryActions(
        taskRecoveryForExecution(execution, current),
        execution,
        sources.openCommand,
      ),
  },
  {
    applies: asksToReadCalendar,
    // This has to stand above the rule for google_calendar_login_required, which shares the
    // reason: a request to read meetings would otherwise get 'Retry invitation'. It also precedes
    // the rule for get_calendar_meetings, which would offer no sign-in.
    actions: (execution, { retry }) => [
      connectGoogleAction(CONNECT_CALENDAR, missingGooglePermissions(execution)),
      commandAction('Retry request', retry),
    ],
  },
  {
    applies: isFor('get_calendar_meetings'),
    actions: (_execution, { visit }) => [visit && { ...visit, label: 'Open Calendar' }],
  },
  {
    applies: because('google_calendar_login_required'),
    actions: (execution, { retry }) => [
      connectGoogleAction('Connect Google Calendar', missingGooglePermissions(execution)),
      commandAction('Retry invitation', retry),
    ],
  },
  {
    applies: isProviderConnectionRecovery,
    // Three reasons get this far: provider_authentication_required,
    // provider_authorization_required and google_sheets_login_required. Earlier rules take the
    // others, and any recovery record.
    actions({ url, loginService, executableCommand }, { current }) {
      const command = textOf(executableCommand) || current;
      // With no address to sign in at, repeating the command is all that can be offered.
      if (!url) return [commandAction('Try again', command, PRIMARY)];
      return [
        { label: `Reconnect ${loginService || 'provider'}`, authorizationUrl: url, command, ...PRIMARY },
      ];
    },
  },
  {
    applies: awaitsPermission,
    // A proposal that cannot be shown, such as a generated image without its dataUrl, gets no
    // button that grants permission, just one that asks anew. A missing preview does not count as
    // unavailable, so a plain step can still be approved.
    actions(execution, { sources, approved, retry, teach }) {
      const preview = isRecord(execution.approvalPreview) ? execution.approvalPreview : undefined;
      if (approvalPreviewUnavailable(preview)) {
        return [commandAction('Request fresh review', approved, PRIMARY)];
      }
      const approve: MessageAction = {
        label: sources.approvalActionLabel(),
        action: 'grant_permission',
        command: approved,
        permission: { ...execution.permission },
        approvalPreview: preview,
        ...PRIMARY,
      };
      return [
        approve,
        ...reconnectGoogleActions(execution),
        ...connectServiceActions(execution, retry),
        teach,
      ];
    },
  },
  {
    applies: (execution) =>
      execution.reason === 'iterative_research_incomplete' && Boolean(execution.executableCommand),
    actions: ({ executableCommand }) => [commandAction('Retry research', textOf(executableCommand), PRIMARY)],
  },
  {
    applies: because('jira_api_required'),
    actions: (_execution, { sources, teach }) => [
      { label: 'Create Jira API token', action: 'create_jira_token', ...PRIMARY },
      { label: 'Save token', action: 'open_integrations' },
      commandAction('Browser fallback', sources.openCommand('atlassianHome')),
      teach,
    ],
  },
  {
    applies: (execution) => hasFailed(execution) && Boolean(execution.executableCommand),
    // Trying again could do the same thing twice, so it is withheld when the outcome is unknown or
    // retryable is false. A missing retryable permits it: { ok: false, executableCommand: 'again'
    // } gets the button, and adding retryable: false removes it.
    actions: (execution, { visit, teach }) => [
      !isOutcomeUnknown(execution) &&
        execution.retryable !== false &&
        commandAction('Try again', textOf(execution.executableCommand), {
          ...PRIMARY,
          ...asApproved(execution),
        }),
      visit,
      teach,
    ],
  },
  {
    // This catches whatever is left, so it must stay last; a rule below it would not be reached.
    applies: () => true,
    actions: (execution, { visit, save, teach }) => [
      visit && { ...visit, ...PRIMARY },
      ...(execution.source === 'connected_provider' ? directAnswerFollowUpActions(execution) : []),
      save,
      teach,
    ],
  },
];

/** What to ask next, and the report that a researched answer can become. */
export function directAnswerFollowUpActions(
  execution: Execution | null | undefined,
): readonly MessageAction[] {
  if (!execution || hasFailed(execution) || execution.needsUserInput) return [];
  const report: MessageAction = { label: 'Download report', action: 'download_research_report' };
  const isResearched = execution.source === 'openai_web' && listOf(execution.sources).length > 0;
  // Incomplete suggestions are dropped before the cut, so they do not use up one of the two
  // places. The report is added afterwards and does not count.
  const suggestions = suggestedActions(execution)
    .filter(({ label, command }) => isFilledText(label) && isFilledText(command))
    .slice(0, MOST_SUGGESTIONS)
    .map((action) => ({ ...action, suggestion: true }));
  return [...(isResearched ? [report] : []), ...suggestions];
}

export function isProviderConnectionRecovery(execution: Execution | null | undefined): boolean {
  const isAuthorization = membersOf(execution?.recovery).kind === 'authorization';
  return isAuthorization || isOneOf(execution?.reason, RECONNECT_REASONS);
}

function suggestedActions({ source, nextActions, followUpSuggestions }: Execution): readonly MessageAction[] {
  const next = listOf(nextActions).filter(isRecord);
  // Next actions displace the follow-up texts entirely. If a service's actions are all filtered
  // out, the result is empty and the texts are not used in their place.
  if (next.length > 0) return source === 'connected_provider' ? providerResultActions(next) : next;
  return listOf(followUpSuggestions)
    .map(textOf)
    .map((text) => ({ label: text, command: text }));
}

/** The buttons that an outside service suggests: only what reads, leads somewhere or drafts. */
function providerResultActions(actions: unknown): readonly MessageAction[] {
  // The risk must be on the list, so a missing or unknown one drops the action. Label and command
  // are measured after trimming, and either one too long drops the action too, while a reason that
  // does not pass is merely left off. The cut to four comes last, so rejected entries take no
  // place.
  return listOf(actions)
    .filter(isRecord)
    .filter(({ risk }) => PROVIDER_RISKS.includes(textOf(risk)))
    .map(({ label, command, risk, reason }) => ({
      label: textOf(label).trim(),
      command: textOf(command).trim(),
      risk,
      ...(isFilledText(reason, 1_000) && { reason: reason.trim() }),
    }))
    .filter(({ label, command }) => isFilledText(label, 200) && isFilledText(command, 2_000))
    .slice(0, MOST_PROVIDER_ACTIONS);
}

/** A draft that was tried out can be saved nowhere else; any other task when it repeats and is no automation yet. */
function isWorthSaving({ ok, workflowId, run }: Execution, isRepeated: boolean): boolean {
  // With a workflowId and no draft the result is false even when the task repeats; a draft id
  // makes it true regardless of both, unless the run failed.
  const isDraft = Boolean(membersOf(membersOf(run).workflow).authoringDraftId);
  return ok !== false && (isDraft || (!workflowId && isRepeated));
}
