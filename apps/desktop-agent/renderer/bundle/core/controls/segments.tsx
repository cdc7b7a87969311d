import type { ComponentChildren } from 'preact';
import { Button } from './button.tsx';

export interface SegmentsProps<Value extends string> {
  readonly label: string;
  readonly choices: readonly (readonly [value: Value, content: ComponentChildren])[];
  readonly value: Value;
  readonly disabled?: boolean;
  readonly onChoose: (value: Value) => unknown;
}

/** One of a few choices, which are all in sight. */
export function Segments<Value extends string>(props: SegmentsProps<Value>) {
  return (
    <fieldset className="ui-segments" aria-label={props.label}>
      {props.choices.map(([value, content]) => (
        <Button
          key={value}
          type="button"
          variant="tab"
          disabled={props.disabled}
          aria-pressed={value === props.value}
          onClick={() => props.onChoose(value)}
        >
          {content}
        </Button>
      ))}
    </fieldset>
  );
}
