import { ArrowRight } from 'lucide-preact';
import type { DialogChoice, DialogOptions } from '../../contracts/core/orvan-dialog.ts';
import { classNames } from '../core/controls/class-names.ts';

export interface DialogChoicesProps {
  readonly options: DialogOptions;
  readonly choices: readonly DialogChoice[];
  /** A choice that is a button was pressed. */
  readonly onChoose: (value: string) => void;
}

export function DialogChoices({ options, choices, onChoose }: DialogChoicesProps) {
  const { choiceButtons, choicesLabel = 'Choices', singleChoice, choiceSwatches } = options;
  const selected = new Set((options.selectedChoices ?? []).map(String));

  if (choiceButtons) {
    return (
      <fieldset className="dialog-choices has-buttons" aria-label={choicesLabel}>
        {choices.map((choice) => (
          <ChoiceButton key={choice.value} choice={choice} onChoose={onChoose} />
        ))}
      </fieldset>
    );
  }
  return (
    <fieldset className={classNames('dialog-choices', choiceSwatches && 'has-swatches')}>
      <legend>{choicesLabel}</legend>
      {choices.map(({ value, label, description, color }) => (
        <label key={value} className="dialog-choice">
          <input
            type={singleChoice ? 'radio' : 'checkbox'}
            name={singleChoice ? 'orvan-dialog-choice' : undefined}
            value={String(value)}
            data-dialog-choice
            defaultChecked={selected.has(String(value))}
          />
          {choiceSwatches && (
            <span
              className="dialog-swatch"
              data-space-color={color || value}
              style={{ backgroundColor: color || value }}
            />
          )}
          <span className="dialog-choice-text">
            {label || value}
            {description && <small>{description}</small>}
          </span>
        </label>
      ))}
    </fieldset>
  );
}

interface ChoiceButtonProps {
  readonly choice: DialogChoice;
  readonly onChoose: (value: string) => void;
}

function ChoiceButton({ choice, onChoose }: ChoiceButtonProps) {
  const { value, label, description, badge, badgeAriaLabel } = choice;
  return (
    <button type="button" className="dialog-choice-button" onClick={() => onChoose(String(value))}>
      <span className="dialog-choice-text">
        {label || value}
        {description && <small>{description}</small>}
      </span>
      {badge && (
        <span className="pill" role="img" aria-label={badgeAriaLabel || badge}>
          {badge}
        </span>
      )}
      <ArrowRight size={16} aria-hidden="true" />
    </button>
  );
}
