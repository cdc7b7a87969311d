/*
 * Draws a button with the chosen option and, while open is true, a popover with all the options.
 * The parent owns both the value and the open state: clicks only call toggle or choose, and the
 * list follows once new props arrive. On opening, an effect shows the popover, places it and moves
 * the focus into it, after which the arrow keys, Home and End walk through the enabled options.
 */
import { Check, ChevronDown, type LucideIcon } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import type { ListName } from './panel-state.ts';

export interface ListOption<Value extends string> {
  readonly value: Value;
  readonly label: string;
  readonly icon: LucideIcon;
  readonly disabled?: boolean;
}

/**
 * Pixels between the list and its control, and between the list and the edge of the card.
 */
const GAP = 4;
const STEPS: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };

/** A list that the page draws itself, floating over the card below its control. */
export function ListBox<Value extends string>(props: {
  readonly name: ListName;
  readonly value: Value;
  readonly options: readonly ListOption<Value>[];
  readonly open: boolean;
  readonly disabled?: boolean;
  readonly toggle: () => void;
  readonly choose: (value: Value) => void;
}) {
  const { name, value, options, open, disabled = false, toggle, choose } = props;
  // A value that matches no option falls back to the first. With no options this is undefined,
  // hence the optional reads below.
  const chosen = options.find((option) => option.value === value) ?? options[0];
  const trigger = useRef<HTMLButtonElement>(null);
  const list = useRef<HTMLDivElement>(null);

  // Runs once the list is in the page but before it is painted, so it isn't seen in the wrong
  // place first.
  useLayoutEffect(() => {
    if (!open) return undefined;
    const place = () => placeBelow(list.current, trigger.current);
    // Must come before placing: a popover that isn't shown has no size to measure and can't take
    // focus. Being manual, it doesn't close on an outside click or Escape.
    list.current?.showPopover();
    place();
    const enabled = enabledOptions(list.current);
    const first = enabled.find((option) => option.ariaSelected === 'true') ?? enabled[0];
    first?.focus({ preventScroll: true });
    first?.scrollIntoView({ block: 'nearest' });
    // Scroll events from inner elements don't bubble, so the window listens in the capture phase.
    // Scrolling the list itself doesn't move its control and is left out.
    const scrolled = ({ target }: Event) => target !== list.current && place();
    window.addEventListener('resize', place);
    window.addEventListener('scroll', scrolled, true);
    return () => {
      window.removeEventListener('resize', place);
      window.removeEventListener('scroll', scrolled, true);
    };
  }, [open]);

  function move(event: KeyboardEvent): void {
    const enabled = enabledOptions(list.current);
    const index = enabled.indexOf(event.target as HTMLButtonElement);
    const step = STEPS[event.key];
    const next =
      step === undefined
        ? { Home: 0, End: enabled.length - 1 }[event.key]
        : (index + step + enabled.length) % enabled.length;
    // Compared with undefined because Home gives a valid 0. Other keys keep their normal effect,
    // so Enter still presses the option.
    if (next === undefined) return;
    event.preventDefault();
    enabled[next]?.focus();
  }

  return (
    <div className="panel-list" data-list>
      <button
        ref={trigger}
        type="button"
        className="ui-select-control"
        data-key={name}
        aria-label={`${name}: ${chosen?.label}`}
        aria-haspopup="listbox"
        aria-expanded={open}
        disabled={disabled}
        onClick={toggle}
      >
        <Label icon={chosen?.icon}>{chosen?.label}</Label>
        <ChevronDown className="panel-chevron" aria-hidden="true" />
      </button>
      {open && (
        <div
          ref={list}
          className="panel-options"
          role="listbox"
          aria-label={name}
          popover="manual"
          onKeyDown={move}
        >
          {options.map((option) => (
            <button
              key={option.value}
              type="button"
              role="option"
              aria-selected={option === chosen}
              disabled={option.disabled ?? false}
              onClick={() => choose(option.value)}
            >
              <Label icon={option.icon}>{option.label}</Label>
              {option === chosen && <Check aria-hidden="true" />}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}

function Label({ icon: Icon, children }: { icon: LucideIcon | undefined; children: ComponentChildren }) {
  return (
    <span className="panel-label">
      {Icon && <Icon aria-hidden="true" />}
      {children}
    </span>
  );
}

/**
 * In page order, which the index arithmetic in move relies on. Without a list the result is empty.
 */
function enabledOptions(list: HTMLElement | null): HTMLButtonElement[] {
  return [...(list?.querySelectorAll<HTMLButtonElement>('[role="option"]:enabled') ?? [])];
}

/** Puts a list below its control, or up over that where the window has no room below. */
function placeBelow(list: HTMLElement | null, trigger: HTMLElement | null): void {
  if (!list || !trigger) return;
  const { left, bottom, width } = trigger.getBoundingClientRect();
  const edge = document.querySelector('.panel-card')?.getBoundingClientRect();
  const most = (edge?.height ?? window.innerHeight) - 2 * GAP;
  // The size limits come before the reads of offsetHeight and offsetWidth below, since they change
  // both.
  list.style.maxHeight = `${most}px`;
  list.style.minWidth = `${width}px`;
  // With the card's bottom at 600 and a list 200 high, the top may be 396 at most. A control
  // ending at 500 asks for 504, so the list goes to 396 and covers it.
  const lowest = (edge?.bottom ?? window.innerHeight) - GAP - list.offsetHeight;
  const farthest = (edge?.right ?? window.innerWidth) - GAP - list.offsetWidth;
  list.style.top = `${Math.min(bottom + GAP, lowest)}px`;
  list.style.left = `${Math.min(left, farthest)}px`;
}
