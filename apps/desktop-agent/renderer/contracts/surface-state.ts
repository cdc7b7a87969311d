import type { ComponentChildren } from 'preact';
import type { SurfaceControls, SurfaceName } from './surfaces.ts';

/** Properties of one control. Each overrides the element's own property of the same name. */
export interface SurfaceControlState {
  /** Replaces the element's own content; null empties it. */
  readonly children?: ComponentChildren;
  /** Switches single class names on top of the element's class list. */
  readonly classes?: Readonly<Record<string, boolean>>;
  readonly style?: Readonly<Record<string, string | number>>;
  readonly value?: string;
  readonly checked?: boolean;
  readonly open?: boolean;
  readonly hidden?: boolean;
  readonly disabled?: boolean;
  readonly placeholder?: string;
  readonly title?: string;
  readonly className?: string;
  /** Any other property or attribute, or plain state that no element renders. */
  readonly [property: string]: unknown;
}

export interface SurfaceEvents {
  click: MouseEvent;
  change: Event;
  input: InputEvent;
  submit: SubmitEvent;
  keydown: KeyboardEvent;
  toggle: Event;
}

export type SurfaceEventName = keyof SurfaceEvents;

export interface SurfaceStore<ControlId extends string = string> {
  get(id: ControlId): SurfaceControlState;
  subscribe(id: ControlId, listener: () => void): () => void;
  /** Merges the fields over the record. Bound elements have drawn them when it returns. */
  patch(id: ControlId, fields: SurfaceControlState): void;
  classNames(id: ControlId, classes: Readonly<Record<string, boolean>>): void;
  className(id: ControlId, name: string, on: boolean): void;
  /** One handler per control and event: a later one replaces the earlier. Gives its remover. */
  on<Name extends SurfaceEventName>(
    id: ControlId,
    event: Name,
    handler: (event: SurfaceEvents[Name]) => unknown,
  ): () => void;
  dispatch<Name extends SurfaceEventName>(id: ControlId, event: Name, payload: SurfaceEvents[Name]): unknown;
}

export type SurfaceState = <Name extends SurfaceName>(surface: Name) => SurfaceStore<SurfaceControls[Name]>;
