// What the agent's panel beside the conversation shows of a job search: the wishes, the background and the schedule.
import { listOf } from '#shared/checks.ts';
import type { JobSearchSchedule } from '#shared/jobs/job-search.ts';
import type { JobSearchTiming } from '#shared/jobs/job-search-controls.ts';
import type { JobSearchView } from '../../contracts/jobs/job-search-chat.ts';
import type {
  AgentPanel,
  AgentPanelField,
  AgentPanelSchedule,
} from '../../contracts/skills/agent-preferences.ts';
import { AGENT_NAME } from '../../page/jobs/request-chat.ts';

const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
const CADENCES: Readonly<Record<string, string>> = { daily: 'Daily', weekly: 'Weekly' };
const NO_RESUME = 'No resume uploaded';

const STATUS_BY_STAGE: Readonly<Record<string, string>> = {
  results: 'Ready',
  confirm_schedule: 'Ready',
  searching: 'Working',
};

export function agentPanelFor(view: JobSearchView): AgentPanel {
  const { taskId, state, statusOverride, onChoice, onSave, onUpload, onAction } = view;
  const { stage = '', presentation, schedule } = state;
  const labelOf = (id: string) =>
    presentation?.scheduleChoices?.find((choice) => choice.id === id)?.label ?? id;
  return {
    agentName: AGENT_NAME,
    taskId,
    keepsDrafts: !view.isPrivate,
    brief: presentation?.brief,
    status: statusOverride ?? STATUS_BY_STAGE[stage] ?? '',
    fields: fieldsOf(view),
    schedule: scheduleOf(view),
    onSave,
    onResumeUpload: onUpload,
    onSchedule: (id, timing = savedTiming(schedule)) =>
      onChoice(id, labelOf(id), timing && { scheduleOptions: timing }),
    onAction(action) {
      if (action === 'view_resume') return onAction(action);
      return action === 'use_resume'
        ? onChoice(action, 'Use saved resume')
        : onChoice('edit_background', 'Edit experience or resume');
    },
  };
}

function fieldsOf({ state }: JobSearchView): AgentPanelField[] {
  const { inputs = {}, resume, presentation } = state;
  const { roles = [], locations = [], experience = '', linkedinUrl = '', preferences = '' } = inputs;
  const { items, itemChars, textChars } = presentation?.preferenceLimits ?? {};
  const hasSelected = Boolean(inputs.resumeId) && inputs.resumeId !== 'none';
  const isShownResume = !hasSelected || resume?.id === inputs.resumeId;
  const resumeLabel = isShownResume && resume ? resume.filename : 'Saved resume selected';
  const isInOneText = roles.length === 0 && locations.length === 0;
  const tokens = { editor: 'token-list', maxItems: items, itemMaxLength: itemChars } as const;
  return [
    {
      ...tokens,
      id: 'roles',
      label: 'Roles',
      value: roles,
      placeholder: 'Add a role',
      emptyLabel: 'Add one or more target roles',
    },
    {
      ...tokens,
      id: 'locations',
      label: 'Locations',
      value: locations,
      placeholder: 'Add a location',
      emptyLabel: 'Add one or more locations',
    },
    {
      id: 'experience',
      label: 'Experience',
      value: hasSelected ? 'Provided by saved resume' : experience,
      editable: !hasSelected,
      action: { id: 'edit_background', label: 'Change experience or resume' },
    },
    {
      id: 'resume',
      label: 'Resume',
      editor: 'resume',
      value: hasSelected || resume ? resumeLabel : NO_RESUME,
      emptyLabel: NO_RESUME,
      ...(!hasSelected && resume && { action: { id: 'use_resume', label: 'Use saved resume' } }),
    },
    {
      id: 'linkedinUrl',
      label: 'LinkedIn profile',
      value: linkedinUrl,
      editable: true,
      maxLength: 500,
      canBeEmptied: true,
      emptyLabel: 'Add your profile URL once to reuse it on applications',
    },
    {
      id: 'preferencesExtra',
      label: 'Other preferences',
      value: inputs.preferencesExtra || (isInOneText ? preferences : ''),
      editable: true,
      maxLength: textChars,
      canBeEmptied: true,
      emptyLabel: 'Remote, hybrid, salary, employment type, or visa requirements',
    },
  ];
}

function scheduleOf({ state }: JobSearchView): AgentPanelSchedule {
  const { inputs, schedule, scheduleError, stage, presentation } = state;
  const { scheduleChoices = [], scheduleDisabled, scheduleNote } = presentation ?? {};
  const { cadence = '', time, timeZone, weekday, nextRunAt, lastRunAt } = schedule ?? {};
  const day = cadence === 'weekly' ? WEEKDAYS[weekday ?? -1] : undefined;
  const [searched, here] = [schedule, inputs].map((wishes) =>
    [wishes?.roles, wishes?.locations].flatMap(listOf).join(', '),
  );
  // It may have been made in another conversation.
  const others = CADENCES[cadence] && searched !== here && searched;
  const loaded = schedule === undefined ? 'Loading schedule…' : (CADENCES[cadence] ?? 'Only when I ask');
  return {
    status: scheduleError ? 'Schedule unavailable' : loaded,
    timingLabel: [time, time && timeZone, time && day, others].filter(Boolean).join(' · '),
    nextRunAt,
    lastRunAt,
    value: { cadence: schedule === null ? 'off' : cadence, time, timeZone, weekday },
    editableTime: stage !== 'confirm_schedule',
    choices: scheduleChoices,
    cadenceChoices: scheduleChoices,
    disabled: scheduleDisabled !== false,
    note: scheduleNote,
  };
}

/** The time that was saved, which stays when only the cadence changes. */
function savedTiming(schedule: JobSearchSchedule | null | undefined): JobSearchTiming | undefined {
  if (!schedule?.time) return undefined;
  const { time, timeZone, weekday } = schedule;
  return { time, timeZone, weekday: weekday ?? new Date().getDay() };
}
