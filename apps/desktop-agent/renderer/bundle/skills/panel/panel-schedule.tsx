import { useId, useRef, useState } from 'preact/hooks';
import { isFilledText, membersOf, type Unread } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { AgentPanelSchedule, PanelDescriptor } from '../../../contracts/skills/agent-preferences.ts';
import { ActionButtons } from '../../core/controls/action-buttons.tsx';
import { Button } from '../../core/controls/button.tsx';
import { Select } from '../../core/controls/select.tsx';
import { usePanelDraft } from './panel-drafts.ts';
import type { FieldProps } from './panel-updates.ts';

const CADENCES = [
  { id: 'daily', label: 'Daily' },
  { id: 'weekly', label: 'Weekly' },
];
const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
const PRESSABLE = ['daily', 'weekly', 'off'];
/** The choices that settle a change. While one of these is offered, nothing else is asked. */
const SETTLING = ['confirm', 'cancel'];

interface ScheduleProps extends Pick<FieldProps, 'panel' | 'updates'> {
  readonly schedule: AgentPanelSchedule;
}

interface ScheduleDraft {
  readonly cadence: string;
  readonly time: string;
  readonly timeZone: string;
  readonly weekday: number;
}

/** When the agent works by itself. */
export function PanelSchedule({ schedule, panel, updates }: ScheduleProps) {
  /** What was changed in the editor and isn't sent, as a text that outlives the application. */
  const [draft, change] = usePanelDraft<string>(panel, 'schedule');
  const isOpen = useRef(false);
  if (draft !== undefined) isOpen.current = true;
  const { status, timingLabel, nextRunAt, lastRunAt, value, choices = [], editableTime, note } = schedule;
  const isDisabled = updates.isBlocked || schedule.disabled;

  const choose: NonNullable<PanelDescriptor['onSchedule']> = async (id, timing) => {
    const isChosen = await updates.run(() => panel.onSchedule?.(id, timing));
    if (isChosen) change((newest) => (newest === draft ? undefined : newest));
  };

  const buttons = choices.length > 0 && (
    <div className="agent-choices">
      {choices.map(({ id, label }) => (
        <Button
          key={id}
          type="button"
          size="compact"
          disabled={isDisabled}
          aria-pressed={PRESSABLE.includes(id) ? value?.cadence === id : undefined}
          onClick={() => choose(id)}
        >
          {label}
        </Button>
      ))}
    </div>
  );
  const mustSettle = choices.some(({ id }) => SETTLING.includes(id));

  return (
    <section className="agent-field" aria-label="Schedule">
      <div className="agent-field-heading">
        <h3>Schedule</h3>
        <span className="pill">{status}</span>
      </div>
      {timingLabel && <p className="agent-field-value">{timingLabel}</p>}
      {(nextRunAt || lastRunAt) && (
        <details>
          <summary>Schedule history</summary>
          {nextRunAt && <p>Next run: {momentOf(nextRunAt, value?.timeZone)}</p>}
          {lastRunAt && <p>Last run: {momentOf(lastRunAt, value?.timeZone)}</p>}
        </details>
      )}
      {mustSettle && buttons}
      {!mustSettle && (editableTime || buttons) && (
        <details open={isOpen.current}>
          <summary>Change schedule</summary>
          {editableTime &&
            (draft !== undefined ? (
              <AgentScheduleEditor
                cadences={cadencesOf(schedule)}
                draft={{ ...savedSchedule(schedule), ...changesFrom(draft) }}
                isDisabled={isDisabled}
                onChange={(changes) =>
                  change((newest) => JSON.stringify({ ...changesFrom(newest), ...changes }))
                }
                onCancel={() => change(() => undefined)}
                onSchedule={choose}
              />
            ) : (
              <Button type="button" size="compact" disabled={isDisabled} onClick={() => change(() => '{}')}>
                Set time
              </Button>
            ))}
          {buttons}
        </details>
      )}
      {note && (
        <details>
          <summary>About scheduling</summary>
          <p>{note}</p>
        </details>
      )}
    </section>
  );
}

const cadencesOf = ({ cadenceChoices = CADENCES }: AgentPanelSchedule) =>
  cadenceChoices.filter(({ id }) => CADENCES.some((known) => known.id === id));

/** What was changed in the editor. The rest follows the schedule. */
function changesFrom(text = ''): Partial<ScheduleDraft> {
  const { cadence, time, timeZone, weekday } = membersOf(parseJson(text) as Unread<ScheduleDraft>);
  return {
    ...(isFilledText(cadence) && { cadence }),
    ...(typeof time === 'string' && { time }),
    ...(isFilledText(timeZone) && { timeZone }),
    ...(typeof weekday === 'number' && { weekday }),
  };
}

function savedSchedule(schedule: AgentPanelSchedule): ScheduleDraft {
  const { value = {} } = schedule;
  const cadences = cadencesOf(schedule);
  return {
    cadence: (cadences.find(({ id }) => id === value.cadence) ?? cadences[0])?.id ?? '',
    time: value.time || '09:00',
    timeZone: value.timeZone || Intl.DateTimeFormat().resolvedOptions().timeZone,
    weekday: value.weekday ?? new Date().getDay(),
  };
}

interface EditorProps {
  readonly cadences: AgentPanelSchedule['cadenceChoices'];
  readonly draft: ScheduleDraft;
  readonly isDisabled: boolean;
  readonly onChange: (changes: Partial<ScheduleDraft>) => void;
  readonly onCancel: () => void;
  readonly onSchedule: NonNullable<PanelDescriptor['onSchedule']>;
}

function AgentScheduleEditor({ cadences, draft, isDisabled, onChange, onCancel, onSchedule }: EditorProps) {
  const { cadence, time, timeZone, weekday } = draft;
  const [zones] = useState(() =>
    [...new Set([timeZone, 'UTC', ...Intl.supportedValuesOf('timeZone')])].toSorted(),
  );

  function submit(event: SubmitEvent): void {
    event.preventDefault();
    void onSchedule(cadence, { time, timeZone, weekday: cadence === 'weekly' ? weekday : null });
  }

  return (
    <form className="agent-schedule-editor" onSubmit={submit}>
      <Choice
        label="Frequency"
        value={cadence}
        options={cadences.map(({ id, label }) => [id, label])}
        onChange={(id) => onChange({ cadence: id })}
      />
      {cadence === 'weekly' && (
        <Choice
          label="Day"
          value={String(weekday)}
          options={WEEKDAYS.map((day, index) => [String(index), day])}
          onChange={(day) => onChange({ weekday: Number(day) })}
        />
      )}
      <label>
        Time
        <input
          type="time"
          name="time"
          className="ui-field"
          required
          value={time}
          onInput={({ currentTarget }) => onChange({ time: currentTarget.value })}
        />
      </label>
      <Choice
        label="Timezone"
        value={timeZone}
        options={zones.map((zone) => [zone, zone])}
        onChange={(zone) => onChange({ timeZone: zone })}
      />
      <ActionButtons
        className="ui-actions"
        size="compact"
        secondary={{ label: 'Cancel', disabled: isDisabled, onClick: onCancel }}
        primary={{ label: 'Review schedule', type: 'submit', disabled: isDisabled || cadence === '' }}
      />
    </form>
  );
}

interface ChoiceProps {
  readonly label: string;
  readonly value: string;
  readonly options: readonly (readonly [value: string, label: string])[];
  readonly onChange: (value: string) => void;
}

function Choice({ label, value, options, onChange }: ChoiceProps) {
  const id = useId();
  return (
    <label htmlFor={id}>
      {label}
      <Select id={id} value={value} onChange={(event) => onChange(event.currentTarget.value)}>
        {options.map(([key, text]) => (
          <option key={key} value={key}>
            {text}
          </option>
        ))}
      </Select>
    </label>
  );
}

function momentOf(time: string, timeZone: string | undefined): string {
  const options = { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const;
  return new Date(time).toLocaleString(undefined, { ...options, ...(timeZone && { timeZone }) });
}
