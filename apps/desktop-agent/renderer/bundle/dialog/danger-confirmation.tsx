import { useState } from 'preact/hooks';
import type { DangerAction, DangerOption, DialogResult } from '../../contracts/core/orvan-dialog.ts';
import { ActionButtons } from '../core/controls/action-buttons.tsx';
import { Select } from '../core/controls/select.tsx';

export interface DangerConfirmationProps {
  readonly action: DangerAction;
  readonly idPrefix: string;
  readonly cancelLabel: string;
  readonly onConfirm?: (result: DialogResult) => void;
  readonly onCancel?: () => void;
}

/** Asks once more before something is destroyed, and what shall become of what belongs to it. */
export function DangerConfirmation({ action, idPrefix, ...props }: DangerConfirmationProps) {
  const { label = '', defaultValue } = action.confirmOptions ?? {};
  const options = (action.confirmOptions?.options ?? []).filter(({ value }) => value);
  const [chosen, setChosen] = useState(defaultValue || (options[0]?.value ?? ''));
  const [selections, setSelections] = useState<Readonly<Record<string, string>>>({});

  const selectionOf = ({ value, select }: DangerOption) =>
    selections[value] ?? (select?.defaultValue || (select?.choices?.[0]?.value ?? ''));

  function confirm(): void {
    const option = options.find(({ value }) => value === chosen);
    props.onConfirm?.({
      confirmed: true,
      dangerConfirmed: true,
      value: '',
      values: {},
      optionChecked: false,
      color: '',
      ...(options.length > 0 && {
        dangerChoice: chosen,
        dangerSelect: option?.select ? selectionOf(option) : '',
      }),
    });
  }

  return (
    <>
      <h2 id={`${idPrefix}-title`}>{action.confirmTitle}</h2>
      <p id={`${idPrefix}-detail`}>{action.confirmDetail}</p>
      {options.length > 0 && (
        <fieldset className="dialog-choices" aria-label={label}>
          {options.map((option) => (
            <div key={option.value} className="dialog-danger-option">
              <label className="dialog-choice">
                <input
                  type="radio"
                  hidden={options.length === 1}
                  name="orvan-dialog-danger-choice"
                  value={option.value}
                  checked={option.value === chosen}
                  onChange={() => setChosen(option.value)}
                />
                <span className="dialog-choice-text">
                  {option.label || option.value}
                  {option.note && <small>{option.note}</small>}
                </span>
              </label>
              {option.value === chosen && option.select && (
                <Select
                  aria-label={option.select.label}
                  value={selectionOf(option)}
                  onChange={(event) =>
                    setSelections({ ...selections, [option.value]: event.currentTarget.value })
                  }
                >
                  {option.select.choices?.map(({ value, label: text }) => (
                    <option key={value} value={value}>
                      {text || value}
                    </option>
                  ))}
                </Select>
              )}
            </div>
          ))}
        </fieldset>
      )}
      <ActionButtons
        as="footer"
        className="ui-actions"
        tone="danger"
        secondary={{
          label: props.cancelLabel,
          className: 'dialog-cancel',
          onClick: () => props.onCancel?.(),
        }}
        primary={{ label: action.confirmLabel || action.label, onClick: confirm }}
      />
    </>
  );
}
