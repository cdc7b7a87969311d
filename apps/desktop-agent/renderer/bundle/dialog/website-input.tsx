import { useEffect, useRef, useState } from 'preact/hooks';
import { createEpoch } from '#shared/epoch.ts';
import type { DialogOptions, WebsiteSuggestion } from '../../contracts/core/orvan-dialog.ts';
import { domainCompletion } from '../../page/utilities/website-ranking.ts';
import { WebsiteSuggestionList } from '../suggestions/website-suggestion-list.tsx';

const LEAVE_MS = 120;
const LIST_ID = 'orvan-dialog-suggestions';

interface Offer {
  readonly rows: readonly WebsiteSuggestion[];
  readonly selected: number;
  /** The user chose among the rows with the keyboard. */
  readonly isNavigated: boolean;
  /** The row whose host the input was completed to. */
  readonly completion: WebsiteSuggestion | null;
}

const NOTHING: Offer = { rows: [], selected: -1, isNavigated: false, completion: null };

export interface WebsiteInputProps {
  readonly id: string;
  readonly options: DialogOptions;
  readonly provider: NonNullable<DialogOptions['inputSuggestionProvider']>;
  readonly isVisible: boolean;
  readonly onConfirm: () => void;
}

/** An input for a website: it offers places to go and completes the host while it is typed. */
export function WebsiteInput({ id, options, provider, isVisible, onConfirm }: WebsiteInputProps) {
  const input = useRef<HTMLInputElement>(null);
  const [lookups] = useState(createEpoch);
  const [offer, setOffer] = useState(NOTHING);

  function clear(): void {
    lookups.begin();
    setOffer(NOTHING);
  }

  useEffect(() => {
    if (!isVisible) clear();
    return () => {
      lookups.begin();
    };
  }, [isVisible]);

  async function lookUp(isDeleting: boolean): Promise<void> {
    const typed = input.current?.value ?? '';
    if (!typed.trim()) return clear();
    const isCurrent = lookups.begin();
    const rows = await provider(typed.trim()).catch(() => []);
    if (!isCurrent() || input.current?.value !== typed) return;
    const completed = isDeleting || typed !== typed.trim() ? '' : domainCompletion(typed, rows[0]);
    if (completed) {
      input.current.value = completed;
      input.current.setSelectionRange(typed.length, completed.length);
    }
    setOffer({ ...NOTHING, rows, selected: rows.length ? 0 : -1, completion: completed ? rows[0]! : null });
  }

  function apply(row: WebsiteSuggestion | undefined): void {
    if (!row?.url || !input.current) return;
    input.current.value = row.url;
    clear();
  }

  function onKeyDown(event: KeyboardEvent): void {
    const { rows, selected, isNavigated, completion } = offer;
    if (event.isComposing) return;
    if (event.key === 'Enter') {
      event.preventDefault();
      apply((isNavigated ? rows[selected] : completion) ?? undefined);
      onConfirm();
      return;
    }
    if (rows.length === 0) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      event.preventDefault();
      const next = (selected + step + rows.length) % rows.length;
      setOffer({ rows, selected: next, isNavigated: true, completion: null });
    } else if (event.key === 'Escape') {
      event.stopPropagation();
      clear();
    }
  }

  /**
   * Chooses the pressed row. The press must not take the focus out of the input, or the list would close
   * under it.
   */
  function onPointerDown(event: PointerEvent): void {
    const row = (event.target as Element).closest<HTMLElement>('[data-address-suggestion]');
    if (!row) return;
    event.preventDefault();
    apply(offer.rows[Number(row.dataset.addressSuggestion)]);
    input.current?.focus();
  }

  const isExpanded = offer.rows.length > 0;
  return (
    <>
      <input
        ref={input}
        id={id}
        type="text"
        role="combobox"
        className="ui-field"
        data-dialog-input
        autocomplete="off"
        aria-autocomplete="both"
        aria-expanded={isExpanded}
        aria-controls={LIST_ID}
        defaultValue={options.inputValue}
        placeholder={options.inputPlaceholder}
        required={options.inputRequired}
        onFocus={() => void lookUp(false)}
        onInput={(event) => void lookUp(event.inputType?.startsWith('delete') === true)}
        onKeyDown={onKeyDown}
        onBlur={() => setTimeout(clear, LEAVE_MS)}
      />
      <div
        id={LIST_ID}
        className="dialog-suggestions"
        role="listbox"
        aria-label="Website suggestions"
        hidden={!isExpanded}
        onPointerDown={onPointerDown}
      >
        <WebsiteSuggestionList suggestions={offer.rows} selectedIndex={offer.selected} />
      </div>
    </>
  );
}
