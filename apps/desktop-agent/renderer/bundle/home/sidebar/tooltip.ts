// The one tooltip of the sidebar. A control gets it by `data-tooltip`.
import type { PageLifetime } from '../../../contracts/core/page-lifetime.ts';
import { openPopovers, pageCover } from '../../core/popover/page-cover.ts';
import { shownLayout } from './layout.ts';

const CONTROL = ':is(.side-rail, .sidebar-head) [data-tooltip]:not(.ui-popover *)';
const SHOW_AFTER_MS = 500;
const LONGEST_DELAY_MS = 2000;
const HIDE_AFTER_MS = 1800;
const GAP = 6;
const EDGE = 8;

/** The control that it is shown for, or about to be. */
let current: HTMLElement | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;

const tooltipElement = () => document.getElementById('sidebar-tooltip');

export function startTooltip(lifetime: PageLifetime): void {
  const controlAt = (target: EventTarget | null) =>
    target instanceof Element ? target.closest<HTMLElement>(CONTROL) : null;
  const leave = ({ target, relatedTarget }: PointerEvent | FocusEvent) => {
    if (current && controlAt(target) === current && controlAt(relatedTarget) !== current) hideTooltip();
  };

  lifetime.listen(document, 'pointerover', ({ target, relatedTarget, buttons }) => {
    const control = controlAt(target);
    if (!control || buttons || control === controlAt(relatedTarget)) return;
    const delay = Number(control.dataset.tooltipDelayMs ?? SHOW_AFTER_MS);
    schedule(control, Math.min(delay, LONGEST_DELAY_MS));
  });
  lifetime.listen(document, 'focusin', ({ target }) => {
    const control = controlAt(target);
    if (control?.matches(':focus-visible')) schedule(control, 0);
  });
  lifetime.listen(document, 'pointerout', leave);
  lifetime.listen(document, 'focusout', leave);
  for (const type of ['pointerdown', 'click', 'visibilitychange'] as const)
    lifetime.listen(document, type, hideTooltip, { capture: true });
  for (const type of ['blur', 'resize'] as const) lifetime.listen(window, type, hideTooltip);
  lifetime.add(hideTooltip);
}

function schedule(control: HTMLElement, delay: number): void {
  hideTooltip();
  current = control;
  timer = setTimeout(() => show(control), delay);
}

/**
 * Whether a control needs its tooltip. Where the rail has labels, only one without a label, or with one that
 * is cut short, does.
 */
function isWanted(control: HTMLElement): boolean {
  const { collapsed, handlers } = shownLayout();
  if (
    !control.isConnected ||
    !control.dataset.tooltip ||
    openPopovers.size > 0 ||
    handlers?.isBrowserOpening()
  )
    return false;
  if (collapsed) return !control.closest('#sidebar-media');
  const label = control.querySelector('.rail-label');
  return (
    control.dataset.tooltipAlways === 'true' || (label !== null && label.scrollWidth > label.clientWidth)
  );
}

function show(control: HTMLElement): void {
  const tooltip = tooltipElement();
  if (!tooltip || !isWanted(control)) {
    hideTooltip();
    return;
  }
  tooltip.textContent = control.dataset.tooltip ?? '';
  tooltip.showPopover();
  control.setAttribute('aria-describedby', tooltip.id);

  const box = place(control, tooltip);
  Object.assign(tooltip.style, { left: `${box.x}px`, top: `${box.y}px` });
  pageCover.openAt(tooltip);
  clearTimeout(timer);
  timer = setTimeout(hideTooltip, HIDE_AFTER_MS);
}

export function hideTooltip(): void {
  if (!current) return;
  clearTimeout(timer);
  current.removeAttribute('aria-describedby');
  current = null;
  const tooltip = tooltipElement();
  tooltip?.hidePopover();
  if (tooltip) pageCover.closeAt(tooltip);
}

/**
 * Where a tooltip lies: below a control that has neighbours at its side. Beside any other, clear of the rows
 * of Recent tasks.
 */
function place(control: HTMLElement, { offsetWidth: width, offsetHeight: height }: HTMLElement): DOMRect {
  const { isOnTop, collapsed } = shownLayout();
  const at = control.getBoundingClientRect();
  const within = (start: number, room: number) => Math.round(Math.max(EDGE, Math.min(start, room - EDGE)));
  if (isOnTop || control.closest('.sidebar-head') || (!collapsed && !control.matches('.rail-row'))) {
    return new DOMRect(
      within(at.x + (at.width - width) / 2, innerWidth - width),
      at.bottom + GAP,
      width,
      height,
    );
  }
  const rows = Array.from(document.querySelectorAll('.task-switcher-item'), (row) =>
    row.getBoundingClientRect(),
  );
  const left =
    (collapsed ? (control.closest('.side-rail') ?? control) : control).getBoundingClientRect().right + GAP;
  const centred = at.y + (at.height - height) / 2;
  const candidates = [
    centred,
    ...[at, ...rows].flatMap(({ top, bottom }) => [top - height - EDGE, bottom + EDGE]),
  ]
    .map((top) => new DOMRect(left, within(top, innerHeight - height), width, height))
    .sort((a, b) => Math.abs(a.y - centred) - Math.abs(b.y - centred));
  return candidates.find((box) => !rows.some((row) => overlaps(box, row))) ?? candidates[0]!;
}

function overlaps(a: DOMRect, b: DOMRect): boolean {
  return (
    Math.min(a.right, b.right) > Math.max(a.left, b.left) &&
    Math.min(a.bottom, b.bottom) > Math.max(a.top, b.top)
  );
}
