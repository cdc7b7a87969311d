/*
 * Renders an element or component from two sources, its own properties and the record that the
 * surface's store keeps for its id, where the record wins. Events run the other way: what the user
 * changed is written into the record, then the element's own handler runs, then the store's
 * listeners are told. Form fields are always given a value, so the record and the field can't
 * drift apart. Helpers decide which kinds hold a value, what an event changed and how class
 * switches apply.
 */
import {
  type ComponentChildren,
  type ComponentProps,
  type ComponentType,
  type JSX,
  toChildArray,
  type VNode,
} from 'preact';
import type {
  SurfaceControlState,
  SurfaceEventName,
  SurfaceEvents,
  SurfaceStore,
} from '../../contracts/surface-state.ts';
import type { SurfaceControls, SurfaceName } from '../../contracts/surfaces.ts';
import { CompactSwitch } from './controls/compact-switch.tsx';
import { Select, SelectControl } from './controls/select.tsx';
import { TextArea } from './controls/text-area.tsx';
import { surfaceState } from './surface-state.ts';
import { useSubscription } from './use-subscription.ts';

/**
 * With "never" as its properties, a component with any properties fits here.
 */
type ElementKind = keyof JSX.IntrinsicElements | ComponentType<never>;

type OwnProps<Kind extends ElementKind> = Kind extends keyof JSX.IntrinsicElements
  ? JSX.IntrinsicElements[Kind]
  : Kind extends ComponentType<infer Props>
    ? Props
    : never;

export type SurfaceElementProps<Surface extends SurfaceName, Kind extends ElementKind> = Omit<
  OwnProps<Kind>,
  'id' | 'as'
> & {
  readonly surface: Surface;
  readonly as?: Kind;
  readonly id?: SurfaceControls[Surface];
  readonly children?: ComponentChildren;
};

type Properties = Record<string, unknown>;

const HANDLERS: readonly (readonly [property: string, event: SurfaceEventName])[] = [
  ['onClick', 'click'],
  ['onChange', 'change'],
  ['onInput', 'input'],
  ['onSubmit', 'submit'],
  ['onKeyDown', 'keydown'],
  ['onToggle', 'toggle'],
];

/** Types whose value says nothing about what the user chose, or may not be set. */
const TYPES_WITHOUT_HELD_VALUE = new Set<unknown>(['checkbox', 'radio', 'file']);

/**
 * An element that the page controller can drive and hear by its id: it shows the record kept for that id,
 * writes what the user enters back into it, and passes events on.
 */
export function SurfaceElement<Surface extends SurfaceName, Kind extends ElementKind = 'div'>(
  props: SurfaceElementProps<Surface, Kind>,
) {
  const {
    surface,
    as = 'div',
    children,
    ...own
  } = props as SurfaceElementProps<SurfaceName, 'div'> & Properties;
  const id = own.id ?? '';
  const store: SurfaceStore = surfaceState(surface);
  // The store and the id are the dependencies: when either changes, the subscription must move to
  // the new record.
  const record = useSubscription(
    (listener) => store.subscribe(id, listener),
    () => store.get(id),
    [store, id],
  );

  // The default applies to undefined only, so a record with null children shows nothing instead of
  // the element's own content.
  const { classes, children: content = children, ...fields } = record;
  // The order decides: the record overrides the element's own properties, and neither can change
  // the surface mark.
  const merged: Properties = { ...own, ...fields, 'data-renderer-surface': surface };
  const form = formTraits(as, merged.type);

  // The record comes first, then the own value, then the default. With a default of "draft" and no
  // record the field shows "draft"; once "typed" is recorded, that wins. The default is removed
  // because it has already been used for the value.
  if (form.holdsValue) {
    merged.value =
      fields.value ?? own.value ?? own.defaultValue ?? (form.isSelect ? firstOption(children) : '');
    delete merged.defaultValue;
  }
  // The switches apply to whichever class property was given; the other spelling is dropped so
  // that only the merged list remains.
  if (classes) {
    merged.className = switchClasses(String(merged.className ?? merged.class ?? ''), classes);
    delete merged.class;
  }
  for (const [property, event] of HANDLERS) {
    // Writing back comes first, so that both handlers read the new state from the store. The
    // element's own handler is taken from its properties, not from the record.
    merged[property] = (payload: SurfaceEvents[typeof event]) => {
      const written = writtenBack(event, as, form, payload);
      if (written) store.patch(id, written);
      const handler = own[property];
      if (typeof handler === 'function') handler(payload);
      return store.dispatch(id, event, payload as never);
    };
  }

  const Element = (form.isTextArea ? TextArea : as) as unknown as ComponentType<Properties>;
  return <Element {...merged}>{content}</Element>;
}

interface FormTraits {
  readonly isControl: boolean;
  readonly isSelect: boolean;
  readonly isTextArea: boolean;
  readonly isCheckbox: boolean;
  readonly holdsValue: boolean;
}

/**
 * The switch counts as a checkbox whatever its type, and so never gets a value. A radio button is
 * a control, but its value is left as given.
 */
function formTraits(as: unknown, type: unknown): FormTraits {
  const isSelect = as === 'select' || as === Select || as === SelectControl;
  const isInput = as === 'input' || as === CompactSwitch;
  const isTextArea = as === 'textarea';
  const isControl = isInput || isSelect || isTextArea;
  return {
    isControl,
    isSelect,
    isTextArea,
    isCheckbox: as === CompactSwitch || (isInput && type === 'checkbox'),
    holdsValue: isControl && as !== CompactSwitch && !TYPES_WITHOUT_HELD_VALUE.has(type),
  };
}

/** What the event changed in the element, to be kept in its record. */
function writtenBack(
  event: SurfaceEventName,
  as: unknown,
  form: FormTraits,
  payload: Event | boolean,
): SurfaceControlState | null {
  // The switch reports its state instead of an event.
  if (typeof payload === 'boolean') return { checked: payload };
  // The element that carries the handler, not a child in which the event began.
  const element = payload.currentTarget as HTMLInputElement & HTMLDetailsElement;
  if (event === 'toggle' && as === 'details') return { open: element.open };
  if (!form.isControl || (event !== 'change' && event !== 'input')) return null;
  return form.isCheckbox ? { checked: element.checked } : { value: element.value };
}

/**
 * What a select shows before anything is chosen. As in HTML, an option without a value stands for
 * its text: one that contains just "A" gives "A".
 */
function firstOption(children: ComponentChildren): string {
  const option = toChildArray(children).find(
    (child): child is VNode<ComponentProps<'option'>> => typeof child === 'object' && child.type === 'option',
  );
  if (!option) return '';
  return String(option.props.value ?? toChildArray(option.props.children).join(''));
}

/**
 * Names that aren't mentioned stay, in their order, and new ones go to the end: "card wide" with
 * wide off and is-open on gives "card is-open".
 */
function switchClasses(list: string, switches: Readonly<Record<string, boolean>>): string {
  const names = new Set(list.split(/\s+/).filter(Boolean));
  for (const [name, on] of Object.entries(switches)) {
    if (on) names.add(name);
    else names.delete(name);
  }
  return [...names].join(' ');
}
