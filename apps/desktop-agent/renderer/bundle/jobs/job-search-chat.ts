// Joins the conversation of the job search to its task: turns, changes of the wishes, and the state that is shown.
import { errorMessage } from '#shared/coded-error.ts';
import type { JobSearchChatRequest, JobSearchState, PreferenceField } from '#shared/jobs/job-search.ts';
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

const PREFERENCE_FIELD_WORDS: Readonly<Record<PreferenceField, string>> = {
  roles: 'roles',
  locations: 'locations',
  preferencesExtra: 'other job preferences',
  experience: 'professional background',
  linkedinUrl: 'LinkedIn profile URL',
};

export function createController(page: JobSearchChatSources): JobSearchChatController {
  const { task, chat, api, openDialog } = page;
  let generation = 0;

  async function request(
    body: JobSearchChatRequest,
    { signal, onAnswerDelta, userMessageId }: JobSearchTurnOptions = {},
  ): Promise<TaskResult> {
    const owner = task.capture();
    const taskId = owner.taskId || task.snapshot().currentTaskId || undefined;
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
    const show = (changes: Partial<JobSearchView['state']> = {}) =>
      renderJobSearch({
        ...actionsFor(state, owner, isCurrent),
        state: { ...state, ...changes },
        statusOverride,
      });
    show();
    void complete(state, isCurrent, show);
  }

  /** Adds what the runtime knows meanwhile. */
  async function complete(
    state: JobSearchView['state'],
    isCurrent: () => boolean,
    show: (changes: Partial<JobSearchView['state']>) => void,
  ): Promise<void> {
    let { resume } = state;
    if (!resume) {
      const found = await api.json('/api/job-search/resume', { cache: 'no-store' }).catch(() => null);
      resume = found?.resume;
    }
    const saved = await api.json('/api/job-search/schedule', { cache: 'no-store' }).catch(() => null);
    if (!isCurrent()) return;
    show({
      ...(resume && { resume }),
      ...(saved && { schedule: saved.schedule }),
      scheduleError: !saved,
    });
  }

  function actionsFor(
    shown: JobSearchView['state'],
    owner: TaskInteractionOwner,
    isCurrent: () => boolean,
  ): Omit<JobSearchView, 'state'> {
    const state = shown as JobSearchState;

    const onChoice: JobSearchView['onChoice'] = async (choice, label, details = {}) => {
      if (isCurrent()) await runTurn(label, { state, choice, ...details } as JobSearchChatRequest);
    };

    return {
      onChoice,
      async onSave(field, value) {
        if (!isCurrent()) throw new Error('This Job Search task is no longer active.');
        const update = { state, preferenceUpdates: { [field]: value } };
        if (task.hasPendingTurn(owner.taskId)) return saveBesideTurn(field, value, update, owner);
        if (field !== 'experience') return runTurn(formatPreferenceUpdate(field), update);
        const message = formatPreferenceUpdate(field, String(value));
        return runTurn(message, { state, message });
      },
      async onUpload(file) {
        const limits = await api.json('/api/config/product-policy/resumeProcessing').catch(() => null);
        if (!limits?.policy) throw new Error('Refresh product settings and try again.');
        const { uploadBytes } = limits.policy;
        if (file.size > uploadBytes) {
          throw new Error(`Choose a resume under ${uploadBytes.toLocaleString()} bytes.`);
        }
        const resumeId = await uploadResume(file);
        await onChoice('uploaded_resume', `Uploaded ${file.name}`, { resumeId });
      },
      async onAction(action) {
        if (!isCurrent()) return;
        if (action !== 'view_resume') return onChoice('edit_background', 'Edit experience or resume');
        await showResume(state.inputs.resumeId);
      },
    };
  }

  function runTurn(message: string, body: JobSearchChatRequest): Promise<unknown> {
    return chat.runTurn(message, {
      displayMessage: message,
      execute: (signal, { onAnswerDelta, userMessageId }) =>
        request(body, { signal, onAnswerDelta, userMessageId }),
    });
  }

  /** Remembered and sent at once, so that the result of the running turn does not bring the old value back. */
  async function saveBesideTurn(
    field: PreferenceField,
    value: string | readonly string[],
    update: JobSearchChatRequest,
    owner: TaskInteractionOwner,
  ): Promise<unknown> {
    const { taskId } = owner;
    const { pendingJobSearchPreferenceUpdates: pending } = task.snapshot();
    const updates = {
      ...(pending?.taskId === taskId && pending.updates),
      [field]: value,
      ...(field === 'experience' && { resumeId: 'none' }),
    };
    task.patch({ pendingJobSearchPreferenceUpdates: { taskId, updates } });
    const reply = await request(update);
    // The result of a turn that has ended meanwhile is shown already, with this change.
    if (!task.isCurrent(owner) || !task.hasPendingTurn(taskId)) return reply;
    const state = reply.execution?.jobSearchState;
    if (state) render({ ...state, stage: 'searching' }, { statusOverride: 'Working' });
    return reply;
  }

  async function showResume(resumeId = 'none'): Promise<void> {
    if (resumeId === 'none') throw new Error('No saved resume is selected.');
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

/** How a change reads in the conversation. A background is a message of its own, so it is told in full. */
function formatPreferenceUpdate(field: PreferenceField, value?: string): string {
  const words = PREFERENCE_FIELD_WORDS[field];
  if (!words) throw new Error('Unknown preference field.');
  return value === undefined ? `Update my ${words}.` : `Update my ${words} to:\n${value}`;
}
