/*
 * Drives rendered elements through the store of one surface and checks both directions: patches
 * must show in the DOM, and user events must end up in the records. The expectations follow each
 * patch without waiting, so updates have to be drawn synchronously. The store outlives each test
 * and is not emptied between them, which is why every test uses ids of its own.
 */
import { type ComponentType, render } from 'preact';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { SurfaceStore } from '../../contracts/surface-state.ts';
import { CompactSwitch } from './controls/compact-switch.tsx';
import { Select } from './controls/select.tsx';
import { SurfaceElement } from './surface-element.tsx';
import { surfaceState } from './surface-state.ts';

// As if a control of this surface could have any id.
const store: SurfaceStore = surfaceState('agents');
/**
 * Drops the typing of ids and properties, so that the tests can use ids no real surface declares.
 */
const AnyElement = SurfaceElement as ComponentType<Readonly<Record<string, unknown>>>;
const Control = (props: { readonly id: string; readonly [property: string]: unknown }) => (
  <AnyElement {...props} surface="agents" />
);

let root: HTMLElement;
beforeEach(() => {
  root = document.body.appendChild(document.createElement('div'));
});
afterEach(() => {
  // Unmounts the components before their container goes, so that none is left mounted for the next
  // test.
  render(null, root);
  root.remove();
});

const find = <Kind extends Element = HTMLElement>(id: string) => root.querySelector<Kind>(`#${id}`)!;

/**
 * Setting a value from script fires no event, so the input event is sent by hand.
 */
function enter(element: HTMLInputElement, value: string) {
  element.value = value;
  element.dispatchEvent(new Event('input', { bubbles: true }));
}

test('what is written is on the page before the call returns', () => {
  render(
    <Control id="note" className="card wide" title="Own">
      Own content
    </Control>,
    root,
  );
  expect(find('note').outerHTML).toContain('data-renderer-surface="agents"');

  store.patch('note', { title: 'Written', children: 'Written content', 'data-state': 'ready' });
  expect(find('note').title).toBe('Written');
  expect(find('note').textContent).toBe('Written content');
  expect(find('note').dataset.state).toBe('ready');

  store.classNames('note', { wide: false, 'is-open': true });
  expect(find('note').className).toBe('card is-open');

  // Null is content, namely nothing, and empties the element. Undefined means that the record has
  // no say, and the element's own children return.
  store.patch('note', { children: null });
  expect(find('note').textContent).toBe('');
  store.patch('note', { children: undefined });
  expect(find('note').textContent).toBe('Own content');
});

test('a patch made while another is being drawn is drawn too', () => {
  render(
    <>
      <Control id="first" />
      <Control id="second" />
    </>,
    root,
  );
  // The listener patches a second element while the first patch is still being delivered; the
  // inner one must be on the page before its call returns.
  store.subscribe('first', () => {
    store.patch('second', { children: 'inner' });
    expect(find('second').textContent).toBe('inner');
  });
  store.patch('first', { children: 'outer' });
  expect(find('first').textContent).toBe('outer');
});

test('typed text reaches the store first, then the element’s handler, then the page controller', () => {
  const heard: string[] = [];
  // Reads the store at the moment a handler runs, which proves that the text was written there
  // before either handler heard of it.
  const value = () => String(store.get('field').value);
  render(
    <Control id="field" as="input" defaultValue="draft" onInput={() => heard.push(`own ${value()}`)} />,
    root,
  );
  store.on('field', 'input', () => heard.push(`controller ${value()}`));
  const field = find<HTMLInputElement>('field');
  expect(field.value).toBe('draft');

  enter(field, 'typed');
  expect(heard).toEqual(['own typed', 'controller typed']);
  store.patch('field', { value: 'replaced' });
  expect(field.value).toBe('replaced');
});

test('each kind of control writes back what the user changed', () => {
  render(
    <>
      <Control id="switch" as={CompactSwitch} label="Switch" />
      <Control id="radio" as="input" type="radio" value="left" />
      <Control id="list" as={Select}>
        <option value="a">A</option>
        <option value="b">B</option>
      </Control>
      <Control id="more" as="details" />
    </>,
    root,
  );
  find('switch').click();
  find('radio').click();
  expect(store.get('switch')).toEqual({ checked: true });
  // A radio button keeps its value and not whether it is checked, unlike the switch above.
  expect(store.get('radio')).toEqual({ value: 'left' });

  const list = find<HTMLSelectElement>('list');
  // Nothing has been chosen or recorded yet, so the first option stands.
  expect(list.value).toBe('a');
  list.value = 'b';
  list.dispatchEvent(new Event('change', { bubbles: true }));
  expect(store.get('list')).toEqual({ value: 'b' });

  find<HTMLDetailsElement>('more').open = true;
  // The browser sends its own toggle event only later; this one lets the record be checked at
  // once.
  find('more').dispatchEvent(new Event('toggle'));
  expect(store.get('more')).toEqual({ open: true });
});

test('an element that comes back shows the last record at once', () => {
  // Patched before anything with this id is mounted: the record waits in the store.
  store.patch('count', { children: '3' });
  render(<Control id="count" as="span" />, root);
  expect(find('count').textContent).toBe('3');
});

test('an element follows when it is given another id', () => {
  store.patch('a', { children: 'A' });
  store.patch('b', { children: 'B' });
  // Both calls render the same component at the same place, so the instance is kept and its
  // subscription has to move from "a" to "b".
  const show = (id: string) => render(<Control id={id} />, root);
  show('a');
  show('b');
  store.patch('b', { children: 'B2' });
  expect(root.textContent).toBe('B2');
});
