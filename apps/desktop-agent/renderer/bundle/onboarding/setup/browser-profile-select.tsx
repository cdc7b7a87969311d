import { Check } from 'lucide-preact';
import { useEffect, useId, useRef, useState } from 'preact/hooks';
import { classNames } from '../../core/controls/class-names.ts';
import { SelectTrigger } from '../../core/controls/select.tsx';
import { Popover } from '../../core/popover/popover.tsx';

export interface SelectableBrowser {
  readonly id: string;
  readonly label: string;
  readonly status?: string | undefined;
  readonly tone?: 'attention' | undefined;
}

/** Chooses any number of browsers, by pointer or by keyboard. */
export function BrowserProfileSelect({
  label,
  options,
  selectedIds,
  onChange,
  disabled = false,
  compact = false,
}: {
  readonly label: string;
  readonly options: readonly SelectableBrowser[];
  readonly selectedIds: readonly string[];
  readonly onChange: (ids: readonly string[]) => void;
  readonly disabled?: boolean;
  /** Says only how many there are. */
  readonly compact?: boolean;
}) {
  const id = useId();
  const trigger = useRef<HTMLButtonElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [active, setActive] = useState(0);
  const chosen = options.filter((option) => selectedIds.includes(option.id));
  const names = chosen.map((option) => option.label);
  const spoken = new Intl.ListFormat('en').format(names) || 'Choose browsers';
  const optionId = (index: number) => `${id}-${index}`;

  useEffect(() => {
    if (disabled) setOpen(false);
  }, [disabled]);

  function open(atEnd = false): void {
    if (disabled || options.length === 0) return;
    const first = options.findIndex((option) => selectedIds.includes(option.id));
    setActive(atEnd ? options.length - 1 : Math.max(0, first));
    setOpen(true);
  }

  function close(): void {
    setOpen(false);
    trigger.current?.focus({ preventScroll: true });
  }

  function toggle(index: number): void {
    const option = options[index];
    if (!option) return;
    setActive(index);
    onChange(
      selectedIds.includes(option.id)
        ? selectedIds.filter((selected) => selected !== option.id)
        : [...selectedIds, option.id],
    );
  }

  function onTriggerKey(event: KeyboardEvent): void {
    if (isOpen || !['ArrowDown', 'ArrowUp', 'Enter', ' '].includes(event.key)) return;
    event.preventDefault();
    open(event.key === 'ArrowUp');
  }

  function onListKey(event: KeyboardEvent): void {
    const last = options.length - 1;
    const moves: Readonly<Record<string, number>> = {
      ArrowDown: Math.min(active + 1, last),
      ArrowUp: Math.max(active - 1, 0),
      Home: 0,
      End: last,
    };
    const next = moves[event.key];
    if (event.key === 'Tab') {
      setOpen(false);
      return;
    }
    if (next !== undefined) setActive(next);
    else if (event.key === ' ') toggle(active);
    else if (event.key === 'Enter') close();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    <div className="browser-select">
      <span id={`${id}-label`} className={compact ? 'visually-hidden' : 'setup-label'}>
        {label}
      </span>
      <SelectTrigger
        ref={trigger}
        id={`${id}-trigger`}
        disabled={disabled}
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        aria-labelledby={`${id}-label ${id}-value`}
        onClick={() => (isOpen ? setOpen(false) : open())}
        onKeyDown={onTriggerKey}
      >
        <span id={`${id}-value`} className="visually-hidden">
          {spoken}
        </span>
        <span className="browser-select-value" aria-hidden="true">
          {chosen.length === 0 || compact
            ? chosen.length > 1
              ? `${chosen.length} browsers`
              : (names[0] ?? 'Choose browsers')
            : names.map((name) => (
                <span key={name} className="pill">
                  {name}
                </span>
              ))}
        </span>
      </SelectTrigger>
      <Popover
        open={isOpen}
        anchor={trigger}
        role="presentation"
        matchAnchorWidth
        coversPage={compact}
        onShown={() => list.current?.focus({ preventScroll: true })}
        onDismiss={() => setOpen(false)}
      >
        {isOpen && (
          <div
            ref={list}
            role="listbox"
            tabIndex={0}
            className="browser-select-list"
            aria-labelledby={`${id}-label`}
            aria-multiselectable="true"
            aria-activedescendant={optionId(active)}
            onKeyDown={onListKey}
          >
            {options.map((option, index) => (
              // biome-ignore lint/a11y/useFocusableInteractive: the list keeps the focus and names the active option.
              // biome-ignore lint/a11y/useKeyWithClickEvents: the list hears the keys.
              <div
                key={option.id}
                id={optionId(index)}
                role="option"
                aria-selected={selectedIds.includes(option.id)}
                className={classNames('ui-menu-item', index === active && 'is-active')}
                onPointerMove={() => setActive(index)}
                onPointerDown={(event) => event.preventDefault()}
                onClick={() => toggle(index)}
              >
                <Check size={16} aria-hidden="true" />
                <span>{option.label}</span>
                {option.status && (
                  <small className={classNames(option.tone && `is-${option.tone}`)}>{option.status}</small>
                )}
              </div>
            ))}
          </div>
        )}
      </Popover>
    </div>
  );
}
