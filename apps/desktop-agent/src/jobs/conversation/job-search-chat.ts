// The guided conversation of the job-search agent. It keeps nothing between turns but the wishes: a reply carries the whole
// state, and the page sends it back with the next turn. Stages, allowed choices and texts come from the signed policy.
import { interpolateAgentText } from '#shared/agent-text.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isOneOf, withoutAbsent } from '#shared/checks.ts';
import { codedError, errorMessage } from '#shared/coded-error.ts';
import type { JobSearchChatReply, JobSearchInputs, JobSearchState } from '#shared/jobs/job-search.ts';
import type { JobSearchCadence } from '#shared/jobs/job-search-controls.ts';
import { jobSearchPresentation, jobSearchScheduleQuestion } from '#shared/jobs/job-search-controls.ts';
import type { JobSearchCopy } from '#shared/jobs/job-search-copy.ts';
import { normalizePreferenceItems } from '#shared/jobs/job-search-preferences.ts';
import type { JobSearchPresentation } from '#shared/jobs/job-search-presentation.ts';
import {
  type GovernedChoice,
  type JobSearchWorkflow,
  jobSearchInputRequirement,
} from '#shared/jobs/job-search-workflow.ts';
import {
  getSavedJobSearchPreferences,
  latestResumeSummary,
  MAX_RESUME_EVIDENCE_CHARS,
  normalizeLinkedInProfileUrl,
  readProfile,
  resumeTextLimit,
  saveJobSearchPreferences,
} from '../../documents/contract.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { withAgentAIContext } from '../../hosted/ai/scope/agent-context.ts';
import { policyUnavailable } from '../../hosted/policy/product-policy.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import {
  composeJobSearchPreferences,
  readJobSearchInputs,
  remainingResumeId,
  requireJobSearchPresentation,
  requirePreferenceLimits,
  selectedResumeId,
} from '../preferences.ts';
import {
  changeWishes,
  configureJobSearchSchedule,
  getJobSearchSchedule,
} from '../schedule/schedule-store.ts';
import { validateScheduleTime } from '../schedule/schedule-time.ts';
import { latestProfileFile } from '../search/candidate-profile.ts';
import { formatUnverifiedJobs } from '../search/results-markdown.ts';
import { suggestResumeImprovements } from '../search/resume-advice.ts';
import {
  JOB_SEARCH_AGENT,
  type JobSearchOptions,
  type JobSearchTools,
  type RunJobSearch,
} from '../search/run-job-search.ts';
import { latestWishes, mergeWishes, wishesOfTask } from '../wishes.ts';
import { type ChatRequest, isGovernedChoice, readChatRequest } from './chat-request.ts';
import {
  compactJobSearchConversation,
  interpretJobSearchMessage,
  type JobSearchTurn,
  PROFILE_ACTIONS,
} from './interpret-message.ts';

export type JobSearchChat = (body: unknown, options?: JobSearchOptions) => Promise<JobSearchChatReply>;

/** One turn under way. */
interface Turn {
  readonly request: ChatRequest;
  readonly options: JobSearchOptions;
  readonly taskId: string | null;
  readonly begun: number;
  readonly presentation: JobSearchPresentation;
  readonly workflow: JobSearchWorkflow;
  /** The conversation before this turn; empty when it only begins. */
  readonly state: Partial<JobSearchState>;
  readonly inputs: JobSearchInputs;
  readonly schedule: JobSearchState['schedule'];
}

interface ReplyParts {
  readonly state?: Partial<JobSearchState>;
  readonly resultLayout?: 'job_search_results';
}

export function createJobSearchChat(
  tools: JobSearchTools & { readonly search: RunJobSearch },
): JobSearchChat {
  const { rootDir, productPolicy, search } = tools;
  const limits = () => requirePreferenceLimits(productPolicy);

  return (body, options = {}) =>
    withAgentAIContext(JOB_SEARCH_AGENT, async () => answer(readChatRequest(body, limits()), options), {
      inherit: true,
    });

  async function answer(request: ChatRequest, options: JobSearchOptions): Promise<JobSearchChatReply> {
    const presentation = requireJobSearchPresentation(productPolicy);
    const { workflow } = presentation;
    if (!workflow) throw policyUnavailable('Refresh Job Search workflow policy.');
    const { state, message, choice } = request;
    const taskId = request.taskId ?? options.taskId ?? null;
    const shown = state?.inputs ?? {};
    const stage = state?.stage ?? null;
    runtimeLog.event({ event: 'job_search_chat_start', taskId, choice, stage });

    const { changes, isLinkRefused } = await savePreferenceUpdates(request.preferenceUpdates);
    const isChanged = state !== null && Object.keys(changes).length > 0;
    const inputs = isChanged
      ? await changeWishes(rootDir, taskId, { shown, wanted: { ...shown, ...changes } }, limits())
      : ((await wishesOfTask(rootDir, taskId)) ?? {
          ...shown,
          resumeId: await remainingResumeId(rootDir, shown),
        });
    const [{ schedule }, resume] = await Promise.all([
      getJobSearchSchedule(rootDir),
      latestResumeSummary(rootDir),
    ]);
    const turn: Turn = {
      request,
      options: { ...options, taskId },
      taskId,
      begun: performance.now(),
      presentation,
      workflow,
      state: { ...state, resume },
      inputs: withWishes(inputs),
      schedule,
    };
    if (isLinkRefused) return reply(turn, stage ?? 'preferences', say(turn, 'invalidLinkedInUrl'));
    const isBackground = stage === 'background' || stage === 'review';
    if (isBackground && !choice && message.length > MAX_RESUME_EVIDENCE_CHARS) {
      const limit = MAX_RESUME_EVIDENCE_CHARS.toLocaleString();
      return reply(turn, stage, say(turn, 'backgroundTooLong', { limit }));
    }
    if (!state) return open(turn, changes);
    // Whoever has answered in the panel is led on.
    if (!message && !choice && isOneOf(stage, ['preferences', 'background'])) return reviewOrAsk(turn);
    return message && !choice ? followMessage(turn) : carryOut(turn, choice);
  }

  /** What was changed in the panel beside the conversation. */
  async function savePreferenceUpdates(updates: ChatRequest['preferenceUpdates']) {
    const { textChars } = limits();
    const given = readJobSearchInputs(updates, limits());
    const { roles, locations, preferencesExtra, experience, linkedinUrl } = given;
    const link = linkedinUrl === undefined ? undefined : normalizeLinkedInProfileUrl(linkedinUrl);
    const isLinkRefused = link === '' && linkedinUrl?.trim() !== '';
    if (link !== undefined && !isLinkRefused) await saveJobSearchPreferences(rootDir, { linkedinUrl: link });
    const changes: JobSearchInputs = withoutAbsent({
      roles,
      locations,
      preferencesExtra: preferencesExtra?.trim().slice(0, textChars),
      experience: experience?.trim().slice(0, MAX_RESUME_EVIDENCE_CHARS),
      resumeId: experience === undefined ? undefined : 'none',
      linkedinUrl: isLinkRefused ? undefined : link,
    });
    return { changes, isLinkRefused };
  }

  /** Begins with what the person last looked for, and beside the results of the schedule with what that looks for. */
  async function open(turn: Turn, changes: JobSearchInputs): Promise<JobSearchChatReply> {
    const own = await wishesOfTask(rootDir, turn.taskId);
    const isScheduled = isOneOf(turn.taskId, turn.schedule?.followedTasks ?? []);
    const scheduled = isScheduled ? readJobSearchInputs(turn.schedule, limits()) : null;
    const last = own ?? scheduled ?? (await latestWishes(rootDir)) ?? (await searchedWishes(turn));
    // The address may have been corrected since.
    const { linkedinUrl } = await getSavedJobSearchPreferences(rootDir);
    const known = { ...last, linkedinUrl };
    const wanted = mergeWishes({}, changes, known, limits());
    const inputs = await changeWishes(rootDir, turn.taskId, { shown: known, wanted }, limits());
    const opened = { ...turn, inputs: withWishes(inputs), request: { ...turn.request, message: '' } };
    const { returning, welcome } = turn.workflow.targets;
    const first = await (opened.inputs.preferences
      ? (missingInput(opened) ?? reply(opened, returning, say(opened, 'returning', summaryOf(opened))))
      : reply(opened, welcome, say(opened, 'welcome')));
    if (!turn.request.message) return first;
    const state = first.execution.jobSearchState;
    return answer({ ...turn.request, state, preferenceUpdates: null }, turn.options);
  }

  /** The wishes of the last search or the schedule, from before any were kept. */
  async function searchedWishes({ schedule }: Turn): Promise<JobSearchInputs> {
    const profile = await readProfile(latestProfileFile(rootDir));
    const saved = readJobSearchInputs(profile.analysisKey ? profile : schedule, limits());
    const hasWishes = saved.preferences || saved.roles?.length || saved.locations?.length;
    return hasWishes ? { ...saved, resumeId: await remainingResumeId(rootDir, saved) } : {};
  }

  /** Changes the person's wishes. Whatever they change is kept at once, long before a search has ended. */
  async function change(turn: Turn, wanted: JobSearchInputs): Promise<Turn> {
    const inputs = await changeWishes(rootDir, turn.taskId, { shown: turn.inputs, wanted }, limits());
    return { ...turn, inputs: withWishes(inputs) };
  }

  /** The turn with the wishes as they are now. The panel stands open while the AI reads a message. */
  async function asChangedMeanwhile(turn: Turn): Promise<Turn> {
    const inputs = await wishesOfTask(rootDir, turn.taskId);
    return inputs ? { ...turn, inputs: withWishes(inputs) } : turn;
  }

  async function followMessage(turn: Turn): Promise<JobSearchChatReply> {
    const { request, state, workflow, presentation } = turn;
    const stage = stageOf(turn);
    // A background that was refused for its length is never sent again.
    const isTooLong = (turn.inputs.experience ?? '').length >= resumeTextLimit(productPolicy);
    const seen = isTooLong
      ? { ...state, inputs: { ...turn.inputs, experience: '' }, conversation: [] }
      : { ...state, inputs: turn.inputs };
    let said: JobSearchTurn;
    try {
      said = await interpretJobSearchMessage(tools, seen, request.message);
    } catch (error) {
      throwIfRequestCancelled();
      runtimeLog.error(`${BRAND_NAME} Job Search`, 'interpretation failed', {
        stage,
        error: errorMessage(error),
      });
      // It may have been a no: the next yes must belong to a question that is seen.
      const question =
        stage === 'confirm_schedule' ? ` ${jobSearchScheduleQuestion(presentation, state)}` : '';
      return reply(turn, stage, say(turn, 'interpretationUnavailable') + question);
    }

    // What the person has stopped changes nothing.
    throwIfRequestCancelled();
    const { action } = said;
    const nextStage = stageOf(leaveQuestion(turn, action));
    if (action === 'clarify') return reply(turn, nextStage, said.message || say(turn, 'clarify'));
    if (action === 'use_resume') {
      const isPossible = state.resume && isAllowed(workflow, action, nextStage);
      return isPossible
        ? selectResume(turn, state.resume?.id)
        : reply(turn, nextStage, say(turn, 'chooseBackground'));
    }
    const told = isOneOf(action, PROFILE_ACTIONS)
      ? await change(turn, withProfile(turn.inputs, said))
      : await asChangedMeanwhile(turn);
    if (action !== 'update_profile') {
      const { scheduleOptions = request.scheduleOptions } = said;
      return carryOut({ ...told, request: { ...request, scheduleOptions } }, action);
    }
    const { cadence, scheduleOptions } = state;
    if (stage === 'confirm_schedule' && cadence && cadence !== 'off') {
      // "Yes, but only in Oslo" still wants the schedule.
      return carryOut({ ...told, request: { ...request, scheduleOptions } }, cadence);
    }
    // Who looks at results is not asked to confirm the same search again.
    const searchesAtOnce =
      presentation.refreshOnUpdateStages.some((known) => known === stage) ||
      (!hasNews(turn.inputs, said) && presentation.searchOnUnchangedStages.some((known) => known === stage));
    return searchesAtOnce ? carryOut(told, 'search') : reviewOrAsk(told);
  }

  function withProfile(
    inputs: JobSearchInputs,
    { preferences, roles, locations, preferencesExtra, experience }: JobSearchTurn,
  ): JobSearchInputs {
    const parts = withoutAbsent({
      roles: roles && normalizePreferenceItems(roles, limits()),
      locations: locations && normalizePreferenceItems(locations, limits()),
      preferencesExtra: preferencesExtra?.trim().slice(0, limits().textChars),
    });
    const background = experience === undefined ? {} : { experience, resumeId: 'none' };
    if (Object.keys(parts).length > 0) return withWishes({ ...inputs, ...parts, ...background });
    if (preferences === undefined) return { ...inputs, ...background };
    // New wishes in one text replace the old ones, which came in parts.
    const { roles: _roles, locations: _locations, preferencesExtra: _extra, ...others } = inputs;
    return { ...others, preferences, ...background };
  }

  async function carryOut(asked: Turn, choice: string | null): Promise<JobSearchChatReply> {
    const turn = leaveQuestion(asked, choice);
    const { request, state, workflow, presentation, inputs } = turn;
    const { targets } = workflow;
    const stage = stageOf(turn);
    if (!isGovernedChoice(choice) || !isAllowed(workflow, choice, stage)) {
      return reply(turn, stage, say(turn, 'nextAction'));
    }
    switch (choice) {
      case 'show_unverified':
        return reply(turn, 'results', formatUnverifiedJobs(presentation, state.unverifiedJobs));
      case 'resume_suggestions':
        return reply(turn, stage, await suggestResumeImprovements(tools, inputs));
      case 'edit_preferences':
        return reply(turn, targets.editPreferences, say(turn, 'editPreferences'));
      case 'edit_background':
        return reply(turn, targets.editBackground, say(turn, 'editBackground'));
      case 'use_resume':
        return selectResume(turn, state.resume?.id);
      case 'uploaded_resume':
        return selectResume(turn, request.resumeId);
      case 'search':
        return missingInput(turn) ?? findJobs(turn);
      case 'daily':
      case 'weekly':
        return missingInput(turn) ?? proposeSchedule(turn, choice);
      case 'off':
        return proposeSchedule(turn, choice);
      case 'confirm':
        return stage === 'confirm_schedule'
          ? saveSchedule(turn)
          : reply(turn, stage, say(turn, 'nextAction'));
      case 'cancel':
        return reply(turn, returnStage(turn), say(turn, 'scheduleCancelled'));
      default:
        return reply(turn, stage, say(turn, 'nextAction'));
    }
  }

  async function selectResume(turn: Turn, resumeId: string | undefined): Promise<JobSearchChatReply> {
    if (!resumeId) return reply(turn, turn.workflow.targets.chooseBackground, say(turn, 'chooseBackground'));
    return reviewOrAsk(await change(turn, { ...turn.inputs, resumeId }));
  }

  async function findJobs(turn: Turn): Promise<JobSearchChatReply> {
    const { targets } = turn.workflow;
    const { inputs } = await change(turn, turn.inputs);
    const result = await search(inputs, turn.options).catch(() => null);
    if (!result) return reply(turn, targets.searchFailure, say(turn, 'searchUnavailable'));
    const { jobs = [], unverifiedJobs = [], ...details } = result.ok ? result.output : {};
    runtimeLog.event({
      event: 'job_search_chat_search_complete',
      taskId: turn.options.taskId,
      durationMs: Math.round(performance.now() - turn.begun),
      resultCount: jobs.length,
      potentialCount: unverifiedJobs.length,
    });
    if (!result.ok) return reply(turn, targets.searchFailure, result.message || say(turn, 'searchFailed'));
    const { coverage, excluded, checkedAt } = details as typeof result.output;
    const text = jobs.length > 0 ? 'afterResults' : 'afterEmptyResults';
    return reply(turn, targets.searchSuccess, say(turn, text, { result: result.message }), {
      resultLayout: 'job_search_results',
      state: {
        jobCount: jobs.length,
        unverifiedJobs,
        unverifiedJobsShown: jobs.length === 0,
        searchDiagnostics: { coverage, excluded, checkedAt },
      },
    });
  }

  async function proposeSchedule(turn: Turn, cadence: JobSearchCadence): Promise<JobSearchChatReply> {
    const { request, schedule, workflow, presentation } = turn;
    const stage = stageOf(turn);
    const wanted = request.scheduleOptions ?? (schedule?.time ? schedule : {});
    const { time, timeZone, weekday } = wanted;
    let scheduleOptions = {};
    try {
      if (cadence !== 'off') scheduleOptions = validateScheduleTime({ cadence, time, timeZone, weekday });
    } catch (error) {
      return reply(turn, stage, errorMessage(error));
    }
    const scheduleReturnStage = stage === 'searching' || stage === 'retry' ? undefined : stage;
    const proposed = { cadence, scheduleOptions, scheduleReturnStage };
    const question = [
      cadence !== 'off' && say(turn, 'scheduleWishes', summaryOf(turn)),
      jobSearchScheduleQuestion(presentation, proposed),
      endsAnother(turn) && say(turn, 'scheduleEnds', { ...schedule }),
    ];
    return reply(turn, workflow.targets.confirmSchedule, question.filter(Boolean).join(' '), {
      state: proposed,
    });
  }

  /**
   * Whether a schedule would end another one. There is only one, and this conversation may be about other
   * jobs than it, or for somebody else.
   */
  function endsAnother({ schedule, taskId, inputs }: Turn): boolean {
    if (!schedule || schedule.cadence === 'off' || isOneOf(taskId, schedule.followedTasks ?? []))
      return false;
    return schedule.preferences !== composeJobSearchPreferences(inputs, limits());
  }

  async function saveSchedule(turn: Turn): Promise<JobSearchChatReply> {
    const { cadence, scheduleOptions } = turn.state;
    if (!cadence) throw codedError('INVALID_REQUEST', 'Invalid schedule.', { status: 400 });
    const chosen = { ...turn.inputs, ...scheduleOptions, cadence, taskId: turn.taskId };
    const { schedule } = await configureJobSearchSchedule(rootDir, chosen, limits());
    const nextRunAt = schedule?.nextRunAt;
    if (!nextRunAt) return reply({ ...turn, schedule }, returnStage(turn), say(turn, 'scheduleOff'));
    const nextRun = dayAndTime(nextRunAt, schedule.timeZone);
    const text = say(turn, 'scheduleEnabled', { cadence, nextRunAt, nextRun });
    // The question may have named what the person has changed since.
    const wishes = say(turn, 'scheduleWishes', summaryOf(turn));
    const isNamed = turn.state.conversation?.at(-1)?.text.includes(wishes);
    return reply({ ...turn, schedule }, returnStage(turn), isNamed ? text : `${wishes} ${text}`);
  }

  function returnStage({ state, workflow }: Turn) {
    return state.scheduleReturnStage ?? workflow.targets.scheduleReturn;
  }

  /**
   * Leaves a question about a schedule. Whoever is asked and wants something else has refused it: no later
   * yes may save it.
   */
  function leaveQuestion(turn: Turn, choice: string | null): Turn {
    const isLeft = stageOf(turn) === 'confirm_schedule' && !isOneOf(choice, [null, 'confirm', 'cancel']);
    return isLeft ? { ...turn, state: { ...turn.state, stage: returnStage(turn) } } : turn;
  }

  function reviewOrAsk(turn: Turn): Promise<JobSearchChatReply> {
    const review = () => reply(turn, turn.workflow.targets.review, say(turn, 'review', summaryOf(turn)));
    return missingInput(turn) ?? review();
  }

  /** Asks for what a search can't do without. */
  function missingInput(turn: Turn): Promise<JobSearchChatReply> | null {
    const requirement = jobSearchInputRequirement(turn.workflow, {
      hasPreferences: composeJobSearchPreferences(turn.inputs, limits()) !== '',
      hasBackground: Boolean(selectedResumeId(turn.inputs) ?? turn.inputs.experience?.trim()),
    });
    return requirement && reply(turn, requirement.stage, say(turn, requirement.copy));
  }

  function withWishes(inputs: JobSearchInputs): JobSearchInputs {
    return { ...inputs, preferences: composeJobSearchPreferences(inputs, limits()) };
  }

  function summaryOf({ inputs, presentation }: Turn) {
    const { copy } = presentation;
    const { experience = '' } = inputs;
    const described = experience && interpolateAgentText(copy.background, { experience });
    const background = selectedResumeId(inputs) ? copy.savedBackground : described;
    return { preferences: composeJobSearchPreferences(inputs, limits()), background };
  }

  async function reply(
    { request, taskId, state: before, inputs: known, schedule, presentation }: Turn,
    stage: JobSearchState['stage'],
    text: string,
    { state, resultLayout }: ReplyParts = {},
  ): Promise<JobSearchChatReply> {
    // The person may have changed a wish beside this turn.
    const inputs = (await wishesOfTask(rootDir, taskId)) ?? known;
    const said = request.message ? [{ role: 'user', text: request.message }] : [];
    const conversation = [...(before.conversation ?? []), ...said, { role: 'assistant', text }];
    const next = {
      ...before,
      stage,
      inputs,
      schedule,
      conversation: compactJobSearchConversation(productPolicy, conversation),
      ...state,
    };
    const jobSearchState = { ...next, presentation: jobSearchPresentation(presentation, next) };
    return {
      ok: true,
      status: stage === 'results' ? 'completed' : 'needs_input',
      assistantMessage: text,
      execution: {
        action: 'job_search_chat',
        agentName: presentation.brief.title,
        presentation: 'conversation',
        ...(resultLayout && { resultLayout }),
        jobSearchState,
      },
    };
  }
}

function dayAndTime(time: string, timeZone: string | undefined): string {
  const format = {
    weekday: 'long',
    month: 'long',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  } as const;
  return new Date(time).toLocaleString('en', { ...format, timeZone });
}

/** The stage of the conversation. A turn without one only opens it, and never gets here. */
function stageOf({ state }: Turn): JobSearchState['stage'] {
  return state.stage ?? 'preferences';
}

function say({ presentation: { copy } }: Turn, key: keyof JobSearchCopy, facts: object = {}): string {
  return interpolateAgentText(copy[key], { assistance: copy.assistance, ...facts });
}

function isAllowed(workflow: JobSearchWorkflow, choice: GovernedChoice, stage: unknown): boolean {
  return workflow.actionStages[choice].some((known) => known === stage);
}

function hasNews(inputs: JobSearchInputs, { preferences, experience }: JobSearchTurn): boolean {
  const differs = (said: string | undefined, known = '') =>
    said !== undefined && said.trim() !== known.trim();
  return differs(preferences, inputs.preferences) || differs(experience, inputs.experience);
}
