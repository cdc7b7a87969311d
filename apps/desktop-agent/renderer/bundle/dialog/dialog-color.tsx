import { useRef } from 'preact/hooks';

const DEFAULT_COLOR = '#8b3dff';
const INVALID = 'Enter a six-digit hex color such as #8B3DFF.';

export const isColor = (text: string) => /^#[\da-f]{6}$/i.test(text);

export interface DialogColorProps {
  readonly label: string;
  readonly value?: string;
  readonly isCodeVisible: boolean;
}

/** A colour, picked or written as its hex code; each follows the other. */
export function DialogColor({ label, value = '', isCodeVisible }: DialogColorProps) {
  const picker = useRef<HTMLInputElement>(null);
  const code = useRef<HTMLInputElement>(null);
  const initial = isColor(value.trim()) ? value.trim().toLowerCase() : DEFAULT_COLOR;

  function followPicker(): void {
    if (!picker.current || !code.current) return;
    code.current.value = picker.current.value.toUpperCase();
    code.current.setCustomValidity('');
  }

  function followCode(): void {
    if (!picker.current || !code.current) return;
    const text = code.current.value.trim();
    code.current.setCustomValidity(isColor(text) ? '' : INVALID);
    if (isColor(text)) picker.current.value = text.toLowerCase();
  }

  return (
    <div className={isCodeVisible ? 'dialog-color' : 'dialog-color is-picker-only'}>
      <span>{label}</span>
      <input
        ref={picker}
        type="color"
        data-dialog-color
        aria-label="Choose color"
        defaultValue={initial}
        onInput={followPicker}
      />
      {!isCodeVisible && <span>Choose color</span>}
      <input
        ref={code}
        type="text"
        className="ui-field"
        data-dialog-color-code
        aria-label="Color hex code"
        maxLength={7}
        pattern="#[0-9A-Fa-f]{6}"
        spellcheck={false}
        defaultValue={initial.toUpperCase()}
        hidden={!isCodeVisible}
        onInput={followCode}
      />
    </div>
  );
}
