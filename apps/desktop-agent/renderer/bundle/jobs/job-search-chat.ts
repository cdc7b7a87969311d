// Joins the conversation of the job search to its task: turns, changes of the wishes, and the state that is shown.
import { isOneOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type {
  JobSearchChatRequest,
  JobSearchInputs,
  JobSearchState,
  PreferenceField,
} from '#shared/jobs/job-search.ts';
import type {
  JobSearchChatController,
  JobSearchChatSources,
  JobSearchTurnOptions,
  JobSearchView,
} from '../../contracts/jobs/job-search-chat.ts';
import type { TaskInteractionOwner } from '../../contracts/tasks/conversation/task-output.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { AGENT_NAME } from '../../page/jobs/request-chat.ts';
import { uploadResume } from '../../page/jobs/resume-questions.ts';
import { userMessageIdHeader } from '../core/user-message-id.ts';
import { renderJobSearch } from './job-search-view.tsx';

export function createController(page: JobSearchChatSources): JobSearchChatController {
  const { task, chat, api, openDialog } = page;
  let generation = 0;
  /** What the last turn came to. While one runs, less than that is shown. */
  let settled: { readonly taskId: string; readonly state: JobSearchState } | undefined;
  /** Shows what holds meanwhile of the state that is shown. */
  let refresh = async () => {};
  const refreshes = createEpoch();

  async function request(
    body: JobSearchChatRequest,
    { signal, onAnswerDelta, userMessageId }: JobSearchTurnOptions = {},
  ): Promise<TaskResult> {
    const owner = task.capture();
    const taskId = body.taskId || owner.taskId || task.snapshot().currentTaskId || undefined;
    const tell = (text: string) => {
      if (onAnswerDelta) onAnswerDelta(text, AGENT_NAME);
      else if (task.isCurrent(owner)) chat.renderStreamDelta(text, AGENT_NAME);
    };
    const headers = userMessageIdHeader(userMessageId);
    const reply = await chat.request({ ...body, ...(taskId && { taskId }) }, tell, { signal, headers });
    // What came after the user's stop is no answer.
    signal?.throwIfAborted();
    return reply;
  }

  function render(given: unknown, { statusOverride }: { readonly statusOverride?: string } = {}): void {
    const mine = ++generation;
    const owner = task.capture();
    const isCurrent = () => mine === generation && task.isCurrent(owner);
    if (!given) {
      renderJobSearch(null);
      return;
    }
    const state = given as JobSearchView['state'];
    if (state.stage !== 'searching') settled = { taskId: owner.taskId, state: state as JobSearchState };
    const show = (changes: Partial<JobSearchView['state']> = {}) =>
      renderJobSearch({
        ...actionsFor({ ...state, ...changes }, owner, isCurrent),
        taskId: owner.taskId,
        isPrivate: task.isPrivate(),
        state: { ...state, ...changes },
        statusOverride,
      });
    refresh = async () => {
      // What was read before a wish changed must not bring the old one back.
      const isLatest = refreshes.begin();
      const changes = await changesSince(owner.taskId);
      if (isCurrent() && isLatest()) show(changes);
    };
    show();
    void refresh();
  }

  /** Wishes, résumé and schedule may have changed since a state was answered, here or elsewhere. */
  async function changesSince(taskId: string): Promise<Partial<JobSearchView['state']>> {
    const options = { cache: 'no-store' } as const;
    const schedule = `/api/job-search/schedule?taskId=${encodeURIComponent(taskId)}` as const;
    const [found, saved] = await Promise.all([
      api.json('/api/job-search/resume', options).catch(() => null),
      api.json(schedule, options).catch(() => null),
    ]);
    return {
      ...(found && { resume: found.resume }),
      ...(saved && { schedule: saved.schedule }),
      ...(saved?.inputs && { inputs: saved.inputs }),
      scheduleError: !saved,
    };
  }

  function actionsFor(
    shown: JobSearchView['state'],
    owner: TaskInteractionOwner,
    isCurrent: () => boolean,
  ): Pick<JobSearchView, 'onChoice' | 'onSave' | 'onUpload' | 'onAction'> {
    const state = shown as JobSearchState;

    const onChoice: JobSearchView['onChoice'] = async (choice, label, details = {}) => {
      if (isCurrent())
        await runTurn(label, { state, choice, ...details } as JobSearchChatRequest, owner.taskId);
    };

    return {
      onChoice,
      async onSave(field, value, shown) {
        const inputs = shown === undefined ? state.inputs : { ...state.inputs, [field]: shown };
        const { experience = value } = await save(field, value, { ...state, inputs }, owner.taskId);
        const isAwaited = field === 'experience' && isOneOf(state.stage, ['preferences', 'background']);
        if (!isAwaited || !isCurrent() || task.hasPendingTurn(owner.taskId)) return;
        // The agent still asks for what a search needs, and goes on.
        void runTurn(`Update my professional background to:\n${experience}`, { state }, owner.taskId);
      },
      async onUpload(file) {
        const limits = await api.json('/api/config/product-policy/resumeProcessing').catch(() => null);
        if (!limits?.policy) throw new Error('Refresh product settings and try again.');
        const { uploadBytes } = limits.policy;
        if (file.size > uploadBytes) {
          throw new Error(`Choose a resume under ${uploadBytes.toLocaleString()} bytes.`);
        }
        const resumeId = await uploadResume(file);
        // A turn may have ended meanwhile.
        if (task.snapshot().currentTaskId !== owner.taskId) return;
        await runTurn(`Uploaded ${file.name}`, { state, choice: 'uploaded_resume', resumeId }, owner.taskId);
      },
      async onAction(action) {
        if (!isCurrent()) return;
        if (action !== 'view_resume') return onChoice('edit_background', 'Edit experience or resume');
        // The panel names the saved one, also where the background was typed.
        const { resumeId = 'none' } = state.inputs;
        await showResume(resumeId === 'none' ? state.resume?.id : resumeId);
      },
    };
  }

  /** Runs a turn of the job search. After one that still runs, it goes on from what that has come to. */
  function runTurn(message: string, body: JobSearchChatRequest, taskId: string): Promise<unknown> {
    return chat.runTurn(message, {
      displayMessage: message,
      execute: (signal, { onAnswerDelta, userMessageId }) =>
        request(settled?.taskId === taskId ? { ...body, state: settled.state } : body, {
          signal,
          onAnswerDelta,
          userMessageId,
        }),
    });
  }

  /**
   * Saves a change of the settings. The runtime keeps it, also against the answer of a turn that runs
   * meanwhile, and for a task that was left.
   */
  async function save(
    field: PreferenceField,
    value: string | readonly string[],
    state: JobSearchState,
    taskId: string,
  ): Promise<JobSearchInputs> {
    const reply = await request({ state, preferenceUpdates: { [field]: value }, taskId });
    const { inputs = {} } = reply.execution?.jobSearchState ?? {};
    const isRefused =
      field === 'linkedinUrl' &&
      value !== inputs.linkedinUrl &&
      inputs.linkedinUrl === state.inputs.linkedinUrl;
    if (!reply.ok || isRefused) throw new Error(reply.assistantMessage);
    await refresh();
    return inputs;
  }

  async function showResume(resumeId: string | undefined): Promise<void> {
    if (!resumeId) throw new Error('No saved resume is selected.');
    const { resume } = await api
      .json(`/api/job-search/resume?id=${encodeURIComponent(resumeId)}&view=1`, { cache: 'no-store' })
      .catch((error: unknown) => {
        throw new Error(errorMessage(error) || 'Could not open the saved resume.');
      });
    if (!resume) throw new Error('Could not open the saved resume.');
    await openDialog({
      title: resume.filename || 'Saved resume',
      detail: resume.text || 'No preview is available for this resume.',
      confirmLabel: 'Close',
    });
  }

  return Object.freeze({ request, render, pendingExecution });
}

function pendingExecution(): NonNullable<TaskResult['execution']> {
  const inputs = {
    roles: [],
    locations: [],
    experience: '',
    linkedinUrl: '',
    preferencesExtra: '',
    resumeId: 'none',
  };
  return {
    action: 'job_search_chat',
    agentName: AGENT_NAME,
    presentation: 'conversation',
    jobSearchState: { initializing: true, stage: 'searching', inputs },
  };
}
