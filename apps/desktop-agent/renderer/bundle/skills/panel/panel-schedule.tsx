import { useId, useState } from 'preact/hooks';
import type { AgentPanelSchedule, PanelDescriptor } from '../../../contracts/skills/agent-preferences.ts';
import { ActionButtons } from '../../core/controls/action-buttons.tsx';
import { Button } from '../../core/controls/button.tsx';
import { Select } from '../../core/controls/select.tsx';
import type { PanelUpdates } from './panel-updates.ts';

const CADENCES = [
  { id: 'daily', label: 'Daily' },
  { id: 'weekly', label: 'Weekly' },
];
const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
const PRESSABLE = ['daily', 'weekly', 'off'];
/** While a choice waits for one of these, nothing else is asked. */
const SETTLING = ['confirm', 'cancel'];

interface ScheduleProps {
  readonly schedule: AgentPanelSchedule;
  readonly onSchedule: PanelDescriptor['onSchedule'];
  readonly updates: PanelUpdates;
}

/** When the agent works by itself. */
export function PanelSchedule({ schedule, onSchedule, updates }: ScheduleProps) {
  const [isEditing, setEditing] = useState(false);
  const { status, timingLabel, nextRunAt, lastRunAt, value, choices = [], editableTime, note } = schedule;
  const isDisabled = updates.isBlocked || schedule.disabled;

  const choose: NonNullable<PanelDescriptor['onSchedule']> = async (id, timing) => {
    if (await updates.run(() => onSchedule?.(id, timing))) setEditing(false);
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
        <details>
          <summary>Change schedule</summary>
          {editableTime &&
            (isEditing ? (
              <AgentScheduleEditor
                schedule={schedule}
                isDisabled={isDisabled}
                onCancel={() => setEditing(false)}
                onSchedule={choose}
              />
            ) : (
              <Button type="button" size="compact" disabled={isDisabled} onClick={() => setEditing(true)}>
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

interface EditorProps {
  readonly schedule: AgentPanelSchedule;
  readonly isDisabled: boolean;
  readonly onCancel: () => void;
  readonly onSchedule: NonNullable<PanelDescriptor['onSchedule']>;
}

function AgentScheduleEditor({ schedule, isDisabled, onCancel, onSchedule }: EditorProps) {
  const { value = {}, cadenceChoices = CADENCES } = schedule;
  const cadences = cadenceChoices.filter(({ id }) => CADENCES.some((known) => known.id === id));
  const ownZone = value.timeZone || Intl.DateTimeFormat().resolvedOptions().timeZone;
  const [cadence, setCadence] = useState(
    () => (cadences.find(({ id }) => id === value.cadence) ?? cadences[0])?.id ?? '',
  );
  const [time, setTime] = useState(value.time || '09:00');
  const [timeZone, setTimeZone] = useState(ownZone);
  const [weekday, setWeekday] = useState(value.weekday ?? new Date().getDay());
  const [zones] = useState(() =>
    [...new Set([ownZone, 'UTC', ...Intl.supportedValuesOf('timeZone')])].toSorted(),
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
        disabled={isDisabled}
        onChange={setCadence}
      />
      {cadence === 'weekly' && (
        <Choice
          label="Day"
          value={String(weekday)}
          options={WEEKDAYS.map((day, index) => [String(index), day])}
          disabled={isDisabled}
          onChange={(day) => setWeekday(Number(day))}
        />
      )}
      <label>
        Time
        <input
          type="time"
          className="ui-field"
          required
          value={time}
          disabled={isDisabled}
          onInput={(event) => setTime(event.currentTarget.value)}
        />
      </label>
      <Choice
        label="Timezone"
        value={timeZone}
        options={zones.map((zone) => [zone, zone])}
        disabled={isDisabled}
        onChange={setTimeZone}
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
  readonly disabled: boolean;
  readonly onChange: (value: string) => void;
}

function Choice({ label, value, options, disabled, onChange }: ChoiceProps) {
  const id = useId();
  return (
    <label htmlFor={id}>
      {label}
      <Select
        id={id}
        value={value}
        disabled={disabled}
        onChange={(event) => onChange(event.currentTarget.value)}
      >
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
