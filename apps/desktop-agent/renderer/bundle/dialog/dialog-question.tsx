import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { DialogOptions } from '../../contracts/core/orvan-dialog.ts';
import { ActionButtons } from '../core/controls/action-buttons.tsx';
import { Button } from '../core/controls/button.tsx';
import { CopyResponseButton } from './copy-response-button.tsx';
import { emailProblem, findUnfinished, hasTickedChoice, readDraft, readResult } from './dialog-answer.ts';
import { DialogChoices } from './dialog-choices.tsx';
import { DialogColor } from './dialog-color.tsx';
import { DialogDetails } from './dialog-details.tsx';
import { DialogFields } from './dialog-fields.tsx';
import { DialogInput } from './dialog-input.tsx';
import { WebsiteInput } from './website-input.tsx';

export interface DialogQuestionProps {
  readonly options: DialogOptions;
  /** Under it stand the ids of the card's title, detail and fields. */
  readonly idPrefix: string;
  readonly onDanger: () => void;
}

/** The question itself and all the ways to answer it. */
export function DialogQuestion({ options, idPrefix, onDanger }: DialogQuestionProps) {
  const { inline = false, visible = true, title = 'Confirm action', dangerAction } = options;
  const root = useRef<HTMLDivElement>(null);
  const choices = options.choices?.filter(Boolean) ?? [];
  const fields = options.inputFields?.filter(({ name }) => name) ?? [];
  const isChoiceRequired = options.choicesRequired === true && choices.length > 0 && !options.choiceButtons;
  const [isBlocked, setBlocked] = useState(isChoiceRequired);
  const [problem, setProblem] = useState('');

  const checkChoices = () => {
    if (root.current) setBlocked(isChoiceRequired && !hasTickedChoice(root.current));
  };
  useLayoutEffect(checkChoices, [visible, isChoiceRequired]);

  function confirm(): void {
    if (!root.current || (isChoiceRequired && !hasTickedChoice(root.current))) return;
    const unfinished = findUnfinished(root.current);
    setProblem(emailProblem(root.current));
    if (unfinished) insistOn(unfinished);
    else options.onConfirm?.(readResult(root.current));
  }

  function takeInput(): void {
    setProblem('');
    reportDraft();
  }

  function reportDraft(): void {
    checkChoices();
    if (root.current) options.onDraftChange?.(readDraft(root.current));
  }

  return (
    <div ref={root} className="dialog-question" onInput={takeInput} onChange={reportDraft}>
      <header>
        {options.eyebrow && <small className="dialog-eyebrow">{options.eyebrow}</small>}
        <h2 id={`${idPrefix}-title`}>{title}</h2>
        <p id={`${idPrefix}-detail`} className="dialog-detail">
          {options.detail !== options.inputLabel && options.detail}
          <DetailLink link={options.detailLink} />
        </p>
      </header>
      <DialogDetails {...options} />
      {options.inputLabel && fields.length === 0 && (
        <div className="dialog-field">
          <label htmlFor={`${idPrefix}-input`}>{options.inputLabel}</label>
          <SingleInput id={`${idPrefix}-input`} options={options} onConfirm={confirm} />
          {problem && (
            <small role="alert" className="dialog-problem">
              {problem}
            </small>
          )}
        </div>
      )}
      <DialogFields idPrefix={idPrefix} fields={fields} onConfirm={confirm} />
      {options.colorLabel && (
        <DialogColor
          label={options.colorLabel}
          value={options.colorValue}
          isCodeVisible={options.colorCodeVisible !== false}
        />
      )}
      {choices.length > 0 && (
        <DialogChoices
          options={options}
          choices={choices}
          onChoose={(value) =>
            options.onConfirm?.({ confirmed: true, value: '', values: {}, choices: [value] })
          }
        />
      )}
      {options.copyText && (
        <div className="task-input-response-copy">
          <CopyResponseButton text={options.copyText} copyLabel={options.copyLabel} />
        </div>
      )}
      {options.optionLabel && (
        <label className="dialog-choice">
          <input type="checkbox" data-dialog-option defaultChecked={options.optionChecked} />
          <span>{options.optionLabel}</span>
        </label>
      )}
      <Actions options={options} isBlocked={isBlocked} onConfirm={confirm}>
        {!inline && dangerAction && !options.choiceButtons && (
          <Button
            type="button"
            variant="quiet"
            className="dialog-danger-trigger"
            title={dangerAction.label}
            onClick={onDanger}
          >
            {dangerAction.label}
          </Button>
        )}
      </Actions>
    </div>
  );
}

function insistOn(field: HTMLElement): void {
  field.focus();
  if (field instanceof HTMLInputElement && field.validity.customError) field.reportValidity();
}

function DetailLink({ link }: { readonly link: DialogOptions['detailLink'] }) {
  if (!link?.href) return null;
  return (
    <>
      <br />
      <br />
      <a href={link.href} target="_blank" rel="noopener noreferrer">
        {link.label}
      </a>
    </>
  );
}

interface InputProps {
  readonly options: DialogOptions;
  readonly onConfirm: () => void;
}

function SingleInput({ id, options, onConfirm }: InputProps & { readonly id: string }) {
  const { inputType = 'text', inputSuggestionProvider, visible = true } = options;
  if (typeof inputSuggestionProvider === 'function') {
    return (
      <WebsiteInput
        id={id}
        options={options}
        provider={inputSuggestionProvider}
        isVisible={visible}
        onConfirm={onConfirm}
      />
    );
  }
  return (
    <DialogInput
      id={id}
      type={inputType}
      data-dialog-input
      accept={options.inputAccept}
      placeholder={options.inputPlaceholder}
      required={options.inputRequired}
      defaultValue={inputType === 'file' ? undefined : options.inputValue}
      onEnter={onConfirm}
    />
  );
}

interface ActionsProps extends InputProps {
  readonly isBlocked: boolean;
  readonly children: ComponentChildren;
}

/** Labels of a main button that only closes. A second way out would do the same. */
const ONLY_CLOSES = ['Close', 'Done', 'Got it', 'OK'];

/**
 * The buttons of the dialog. Choices that are buttons answer by themselves; only the folder dialog keeps a
 * way out beside them.
 */
function Actions({ options, isBlocked, onConfirm, children }: ActionsProps) {
  const { choiceButtons, variant, cancelLabel = 'Cancel', confirmLabel = 'Continue', tone } = options;
  if (choiceButtons && variant !== 'folder') return null;
  return (
    <ActionButtons
      as="footer"
      className="ui-actions"
      tone={tone === 'danger' ? 'danger' : undefined}
      secondary={
        ONLY_CLOSES.includes(confirmLabel)
          ? null
          : { label: cancelLabel, className: 'dialog-cancel', onClick: () => options.onCancel?.() }
      }
      primary={
        choiceButtons
          ? null
          : { label: confirmLabel, className: 'dialog-confirm', disabled: isBlocked, onClick: onConfirm }
      }
    >
      {children}
    </ActionButtons>
  );
}
