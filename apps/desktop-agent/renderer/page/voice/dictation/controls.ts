import type { SurfaceStore } from '../../../contracts/surface-state.ts';
import type { SurfaceName } from '../../../contracts/surfaces.ts';
import type { DictatedField } from '../../../contracts/voice/voice-input.ts';

/** The text field of a composer, beside its microphone. */
export const textFieldOf = (composer: HTMLElement | null | undefined) =>
  composer?.querySelector<DictatedField>('textarea, input:is([type="text"], :not([type]))');

export interface ControlChange {
  readonly classes?: Readonly<Record<string, boolean>>;
  readonly label?: string;
  readonly title?: string;
  readonly disabled?: boolean;
  readonly placeholder?: string;
  readonly value?: string;
}

/**
 * Changes a control of the page, whoever draws it. One that belongs to a surface is changed there, or the next drawing
 * would take the change back.
 */
export function changeControl(control: HTMLElement, change: ControlChange): void {
  const { classes = {}, label, ...fields } = change;
  const surface = control.dataset.rendererSurface as SurfaceName | undefined;
  if (!surface) {
    Object.assign(control, fields);
    if (label) control.setAttribute('aria-label', label);
    for (const [name, on] of Object.entries(classes)) control.classList.toggle(name, on);
    return;
  }
  const store: SurfaceStore = window.OrvanRenderer.surfaceState(surface);
  // What was typed since the last drawing must not be lost either.
  const typed = 'value' in control && 'placeholder' in control ? { value: String(control.value) } : {};
  store.patch(control.id, { ...typed, ...fields, ...(label && { 'aria-label': label }) });
  if (change.classes) store.classNames(control.id, classes);
}
