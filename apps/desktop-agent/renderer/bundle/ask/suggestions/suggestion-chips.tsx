import { render } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { extensionsFor } from '#shared/documents/file-types.ts';
import type { ChipHandler, SuggestionChip, SuggestionsFeature } from '../../../contracts/ask/suggestions.ts';
import { Button } from '../../core/controls/button.tsx';

const BUSY_LABELS: Partial<Record<SuggestionChip['kind'], string>> = {
  form: 'Inspecting form…',
  application: 'Starting autofill…',
  resumeUpload: 'Saving resume…',
};

export function createSuggestionChips(root: Element | null): SuggestionsFeature {
  return { render: (chips, onSelect) => root && render(<Chips chips={chips} onSelect={onSelect} />, root) };
}

function Chips({
  chips,
  onSelect,
}: {
  readonly chips: readonly SuggestionChip[];
  readonly onSelect: ChipHandler;
}) {
  const [busy, setBusy] = useState<SuggestionChip['kind']>();
  // Of the row: a chip that finds its form gone goes away itself.
  const [error, setError] = useState<string>();

  async function select(chip: SuggestionChip, file?: File): Promise<void> {
    setError(undefined);
    if (BUSY_LABELS[chip.kind]) setBusy(chip.kind);
    setError(await onSelect(chip, file).finally(() => setBusy(undefined)));
  }

  if (chips.length === 0) return null;
  return (
    <>
      {chips.map((chip, index) => (
        <Chip key={`${chip.label}:${index}`} chip={chip} isBusy={busy === chip.kind} onSelect={select} />
      ))}
      {error && (
        <p className="browser-assistant-suggestion-error" role="alert">
          {error}
        </p>
      )}
    </>
  );
}

interface ChipProps {
  readonly chip: SuggestionChip;
  readonly isBusy: boolean;
  readonly onSelect: (chip: SuggestionChip, file?: File) => unknown;
}

function Chip({ chip, isBusy, onSelect }: ChipProps) {
  const picker = useRef<HTMLInputElement>(null);

  function takeFile(input: HTMLInputElement): void {
    const [file] = input.files ?? [];
    // So that the same file can be chosen again.
    input.value = '';
    if (file) onSelect(chip, file);
  }

  return (
    <>
      <Button
        type="button"
        variant="suggestion"
        disabled={isBusy}
        data-browser-assistant-application-fill={chip.kind === 'application' ? 'true' : undefined}
        onClick={() => (picker.current ? picker.current.click() : onSelect(chip))}
      >
        {isBusy ? BUSY_LABELS[chip.kind] : chip.label}
      </Button>
      {chip.kind === 'resumeUpload' && (
        <input
          ref={picker}
          type="file"
          accept={extensionsFor('resume').join()}
          hidden
          onChange={({ currentTarget }) => takeFile(currentTarget)}
        />
      )}
    </>
  );
}
