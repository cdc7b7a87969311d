import type { DialogField } from '../../contracts/core/orvan-dialog.ts';
import { DialogInput } from './dialog-input.tsx';

const DEFAULT_ROWS = 4;
const FEWEST_ROWS = 3;

export interface DialogFieldsProps {
  readonly idPrefix: string;
  readonly fields: readonly DialogField[];
  readonly onConfirm: () => void;
}

/** Several texts to fill in. Enter in the last one answers, unless it takes several lines. */
export function DialogFields({ idPrefix, fields, onConfirm }: DialogFieldsProps) {
  return fields.map((field, position) => {
    const { name, label, type, placeholder, value = '', multiline, rows } = field;
    const id = `${idPrefix}-field-${name}`;
    const shared = {
      id,
      className: 'ui-field',
      'data-orvan-dialog-field': name,
      autocomplete: 'off',
      placeholder,
      required: field.required === true,
      defaultValue: value,
    } as const;

    const isLast = position === fields.length - 1;
    return (
      <div key={name} className="dialog-field">
        <label htmlFor={id}>{label || name}</label>
        {multiline ? (
          <textarea {...shared} rows={Math.max(FEWEST_ROWS, Number(rows) || DEFAULT_ROWS)} />
        ) : (
          <DialogInput {...shared} type={type} onEnter={() => isLast && onConfirm()} />
        )}
      </div>
    );
  });
}
