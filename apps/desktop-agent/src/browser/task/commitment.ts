// What a step that waits for approval does to the page, told from the page and the step alone: no word is the planner's.

import { saysYes } from '#shared/browser/tool-arguments.ts';
import { textOf } from '#shared/checks.ts';
import { oneLine } from '#shared/text/one-line.ts';
import type { ProposalSubject } from '#shared/turns/proposal.ts';
import {
  findNode,
  focusedReference,
  frameOf,
  isChosen,
  isFieldRole,
  linesOfElement,
  parseSnapshotLine,
  type SnapshotNode,
  snapshotNodes,
} from '../session/snapshot-text.ts';
import { type FieldState, type FieldStateEntry, holdsText } from '../targets/field-state.ts';
import {
  answerByPlace,
  choicesBeside,
  chosenFor,
  closedLists,
  dialogWords,
  hasPrice,
  headingOver,
  itemAround,
  itemBeside,
  newMenuAround,
  popupAround,
  pressSummary,
  questionOf,
  rowBeside,
  shownIn,
  thingBeside,
  wordsBeside,
  wordsIn,
} from './around-control.ts';
import type { Step } from './execute.ts';
import type { Observation } from './run-state.ts';

type SeenPage = Pick<Observation, 'url' | 'snapshot' | 'fieldState' | 'forms' | 'frames'>;

const LONGEST_NAME = 120;
const LONGEST_VALUE = 2000;
const MOST_VALUES = 40;
const MOST_EMPTY_BOXES = 3;
const MOST_EMPTY_BOXES_NAMED = 12;

export function commitmentSubject(step: Step, seen: SeenPage): ProposalSubject {
  const { proposal, args } = step;
  const { snapshot } = seen;
  const nodes = snapshotNodes(snapshot);
  const named = (reference: string | undefined) => {
    const node = nodes.find((one) => one.reference === reference);
    const label = node && labelOf(node);
    return label
      ? quotedName(label)
      : (describeUnnamed(snapshot, reference) ??
          `a ${node?.role === 'generic' ? 'part' : (node?.role ?? 'part')} without a name`);
  };
  // A card of a board may say inside what it is.
  const thing = (reference = '') => {
    const words = !findNode(snapshot, reference)?.text && wordsIn(snapshot, reference);
    return words ? quotedName(words) : named(reference);
  };
  const { target, fields = [], values = [], key = '', times = 1 } = args;
  const actions: Readonly<Partial<Record<Step['proposal']['tool'], () => string>>> = {
    browser_click: () => `${pressOn(step, snapshot)} ${args.text ? quotedName(args.text) : named(target)}`,
    browser_type: () =>
      `Type ${quotedName(textOf(args.text))} into ${named(target)}${args.submit ? ' and send it' : ''}`,
    browser_press_key: () => `Press the key ${key}${times > 1 ? ` ${times} times` : ''}`,
    browser_select_option: () => `Choose ${values.map(quotedName).join(', ')} in ${named(target)}`,
    browser_fill_form: () => `Fill in ${fields.map((field) => named(field.target)).join(', ')}`,
    browser_set_fields: () => `Fill in ${fields.map((field) => named(field.target)).join(', ')}`,
    browser_drag: () => `Drag ${thing(args.startTarget)} to ${thing(args.endTarget)}`,
    browser_handle_dialog: () => (args.accept ? 'Agree to what the page asks' : 'Refuse what the page asks'),
  };
  return {
    what: actions[proposal.tool]?.() ?? 'Change the page',
    where: receivingHost(args, seen),
    toWhom: [],
  };
}

/** The name of a switch or box that a site saves at once doesn't say which way a press moves it. */
const SWITCHING: Readonly<Record<string, readonly [on: string, off: string]>> = {
  switch: ['Switch on', 'Switch off'],
  checkbox: ['Tick', 'Untick'],
};

function pressOn({ args, held }: Step, snapshot: string): string {
  const isMeant = (line: string) => parseSnapshotLine(line)?.reference === args.target;
  const line = (args.target && snapshot.split('\n').find(isMeant)) || '';
  const [on, off] = SWITCHING[parseSnapshotLine(line)?.role ?? ''] ?? [];
  // What was tried once may have moved already.
  const isMoved = held?.requests && !held.seen && !held.anew;
  return (!isMoved && (isChosen(line) ? off : on)) || 'Press';
}

/** Who gets what is sent, which may be another site than the page's: by an embedded form, or by the form's address. */
function receivingHost(args: Step['args'], { url, snapshot, forms, frames }: SeenPage): string {
  const reference = usedControl(args, snapshot);
  const form = formOf(forms, reference);
  const frame = frames[frameOf(reference)];
  return [form?.action, frame, url].map((address) => URL.parse(address ?? '')?.host).find(Boolean) ?? '';
}

/** The control that a step uses: what is dragged, and for a key the one that has the focus. */
export function usedControl({ target, startTarget }: Step['args'], snapshot: string): string {
  return target ?? startTarget ?? focusedReference(snapshot) ?? '';
}

/**
 * An icon in words: what the page calls it, and the item that it stands in. Null for one that the page does not call
 * anything, or that stands by itself, of which nobody could tell what it does.
 */
export function describeUnnamed(snapshot: string, reference: string | undefined): string | null {
  if (!reference) return null;
  const inside = linesOfElement(snapshot, reference).slice(1);
  // What is around a single icon and holds nothing else is that icon.
  const looks = inside.filter((line) => !/^\s*- generic \[/.test(line));
  const word = looks.length === 1 && /^\s*- \/unnamed: .*[#.]([\w-]+)/.exec(looks[0]!)?.[1];
  if (!word) return null;
  // Many pages make their items of plain parts: then each has such an icon.
  const alike = snapshot.split('\n').filter((line) => line.trim() === looks[0]!.trim());
  const item = itemAround(snapshot, reference) || (alike.length > 1 && thingBeside(snapshot, reference));
  return item ? `the icon ${quotedName(word)} of ${quotedName(item)}` : null;
}

/**
 * What a dialog or menu doesn't say itself: on which thing of the page it was opened, be it by a menu or by another
 * dialog. Empty where the press before did something else.
 */
export function openedOn(
  { args }: Step,
  { snapshot, document }: Pick<Observation, 'snapshot' | 'document'>,
  before: LastPress,
): string {
  if (before?.seen.document !== document) return '';
  const control = usedControl(args, snapshot);
  const pressed = usedControl(before.step.args, before.seen.snapshot);
  const popup =
    popupAround(snapshot, control) ??
    // Else the page may have gone on to something else.
    (findNode(snapshot, pressed) && newMenuAround(snapshot, control, before.seen.snapshot));
  if (!popup) return pressed === control ? before.openedOn : '';
  const around = popupAround(before.seen.snapshot, pressed);
  if (findNode(before.seen.snapshot, popup)) return around === popup ? before.openedOn : '';
  const thing = thingBeside(before.seen.snapshot, pressed);
  return thing.includes(before.openedOn) ? thing : [before.openedOn, thing].filter(Boolean).join('\n');
}

type LastPress = {
  readonly step: Step;
  readonly seen: Pick<Observation, 'snapshot' | 'document'>;
  readonly openedOn: string;
} | null;

/**
 * What is sent, and what it is about where the fields don't tell: the item, or what is ordered at which price. `thing` is
 * on the page behind.
 */
export function reviewedContent(step: Step, seen: SeenPage, thing = '') {
  const fields = filledFields(step, seen);
  const [whole, beside] = contentAround(step, seen, fields.length > 0);
  const known = [...beside.split(/\n|: /), ...fields.map(({ value }) => value)];
  const pressed = pressedChoices(step, seen).filter((choice) => !known.includes(choice));
  const chosen = [beside, ...pressed].filter(Boolean).join('\n');
  const words = thing && dialogWords(seen.snapshot, usedControl(step.args, seen.snapshot));
  // The page behind may name all the others, too, but only it knows what an order comes to.
  const isOrder = hasPrice(whole) && !hasPrice(thing) && !hasPrice(words);
  // What else a menu offers says nothing.
  const isMenu = thing && !popupAround(seen.snapshot, usedControl(step.args, seen.snapshot));
  const around = isOrder ? whole : words || (isMenu ? '' : whole);
  const isTold = !(words && isOrder) && around.includes(thing);
  const told = chosen.split(/\n|: /);
  const labels = new Set(fields.map(({ label }) => label));
  // The box of a to-do may be all that says its name.
  labels.delete(thingBeside(seen.snapshot, usedControl(step.args, seen.snapshot)));
  // Who gets it may stand there once more, with a word beside it: "To ada@example.com Cc".
  const repeats = (line: string) =>
    line.includes('@') && /^\s*\S*\s*$/.test(told.reduce((rest, one) => rest.replace(one, ''), line));
  const about = [...(isTold ? [] : [thing]), ...around.split('\n').filter((line) => isTold || line !== thing)]
    .filter((line) => line && !told.includes(line) && !labels.has(line) && !repeats(line))
    .join('\n');
  const switched = switchedBy(step, seen);
  // A message alone doesn't say who gets it.
  const isBare = fields.length === 1 && !about && !chosen;
  const place = isBare ? headingOver(seen.snapshot, usedControl(step.args, seen.snapshot)) : about;
  return [
    ...(place ? [{ label: 'On the page', value: shortened(place) }] : []),
    ...(chosen ? [{ label: 'Chosen', value: shortened(chosen) }] : []),
    ...fields.filter(({ label }) => label !== switched),
    ...(fields.length > 0 ? emptyBoxes(step, seen) : []).filter(
      ({ label }) => label !== switched && !fields.some((field) => field.label === label),
    ),
  ];
}

/** The box or switch that a step presses. How it stood before is no part of what is sent, and how it will, "Tick" says. */
function switchedBy({ proposal, args }: Step, { snapshot }: SeenPage): string | null {
  const node = proposal.tool === 'browser_click' ? findNode(snapshot, args.target) : undefined;
  return node?.name && node.role in SWITCHING ? shortName(node.name) : null;
}

/** What goes with a step's form and stands in no field, as it was chosen by a press on its words. */
export function pressedChoices({ args }: Step, { snapshot, forms }: Pick<SeenPage, 'snapshot' | 'forms'>) {
  const control = usedControl(args, snapshot);
  const name = findNode(snapshot, control)?.text;
  return formOf(forms, control)?.choices.filter((choice) => choice !== name) ?? [];
}

/**
 * The boxes of a form that nobody has ticked: the planner may say that it orders "with insurance" all the same. In a long
 * list they say nothing.
 */
function emptyBoxes({ args }: Step, { snapshot, fieldState, forms }: SeenPage) {
  const form = formOf(forms, usedControl(args, snapshot));
  const empty = new Set(
    fieldState.flatMap(({ target, checked }) =>
      checked === false && !isOfOther(form, formOf(forms, target)) ? target : [],
    ),
  );
  const nodes = snapshotNodes(snapshot);
  const boxes = nodes.flatMap((node) =>
    node.role === 'checkbox' && node.name && empty.has(node.reference ?? '') && !isOneOfMany(node, nodes)
      ? { label: shortName(node.name), value: 'No' }
      : [],
  );
  if (boxes.length <= MOST_EMPTY_BOXES) return boxes;
  const names = boxes.map(({ label }) => label).join(', ');
  return boxes.length <= MOST_EMPTY_BOXES_NAMED ? [{ label: 'Not ticked', value: names }] : [];
}

/** What the card shows beside the fields: what the step is about, and what is chosen there. */
export function contentAround(
  { args }: Step,
  { snapshot, forms }: Pick<SeenPage, 'snapshot' | 'forms'>,
  hasFields: boolean,
) {
  // What is dragged, and where to, says it all: beside it are others that stay.
  if (args.startTarget) return ['', ''] as const;
  const control = usedControl(args, snapshot);
  const form = formOf(forms, control);
  const isElsewhere = (reference: string) => isOfOther(form, formOf(forms, reference));
  // Who gets a letter stands in its form. A list beside one has things of its own, each with a button.
  const isOutside = (reference: string) => Boolean(form && !form.references.includes(reference));
  return [
    pressSummary(snapshot, control, hasFields),
    choicesBeside(snapshot, control, isElsewhere, isOutside),
  ] as const;
}

/** Whether a control stands in a form of its own. The words beside that may be about it, or an advertisement. */
export function hasOwnForm({ args }: Step, { snapshot, forms }: Pick<SeenPage, 'snapshot' | 'forms'>) {
  const control = usedControl(args, snapshot);
  return typeof formOf(forms, control)?.text === 'string' && itemBeside(snapshot, control) === '';
}

const formOf = (forms: SeenPage['forms'], reference: string) =>
  forms.find(({ references }) => references.includes(reference));

/** Whether a field belongs to another form. What stands there stays behind when this one is sent. */
const isOfOther = (form: ReturnType<typeof formOf>, own: ReturnType<typeof formOf>) =>
  Boolean(form && own && own !== form);

/** The fields that are sent with a step. Another form's stay behind. */
export function fieldsSentWith(
  { args }: Pick<Step, 'args'>,
  { snapshot, fieldState, forms }: Pick<SeenPage, 'snapshot' | 'fieldState' | 'forms'>,
): FieldState {
  const form = formOf(forms, usedControl(args, snapshot));
  return fieldState.filter(({ target }) => !isOfOther(form, formOf(forms, target)));
}

/** The hidden fields that go along. What the task has `written` a script may send without any form, too. */
export function leftFields(
  { args }: Pick<Step, 'args'>,
  { snapshot, forms, left = [] }: Pick<Observation, 'snapshot' | 'forms' | 'left'>,
  written: ReadonlySet<string>,
) {
  const form = formOf(forms, usedControl(args, snapshot));
  return left.flatMap(({ reference, label, value, isNamed }) => {
    const own = formOf(forms, reference);
    const goesAlong = written.has(reference) ? !isOfOther(form, own) : isNamed && form && own === form;
    return goesAlong ? [{ reference, label: shortName(label), value: shortened(value) }] : [];
  });
}

/** Whether all texts of the page stand in the form that the step uses. */
export function sendsAllTexts(
  { args }: Step,
  { snapshot, fieldState, forms }: Pick<SeenPage, 'snapshot' | 'fieldState' | 'forms'>,
): boolean {
  const form = formOf(forms, usedControl(args, snapshot));
  const texts = fieldState.filter((field) => holdsText(field) && field.value);
  return form !== undefined && texts.every(({ target }) => form.references.includes(target));
}

/**
 * What the page's fields hold that may go with it, once the step has filled in its own. Passwords, codes and cards are
 * never read.
 */
export function filledFields(
  { proposal, args }: Step,
  { snapshot, fieldState, forms }: Pick<SeenPage, 'snapshot' | 'fieldState' | 'forms'>,
) {
  const { target = '', text = '', fields = [] } = args;
  const given = new Map(fields.map((field) => [field.target, String(field.value)]));
  if (proposal.tool === 'browser_type') given.set(target, text);
  const open = fieldState.find((field) => field.target === focusedReference(snapshot) && holdsText(field));
  const chosen = proposal.tool === 'browser_click' && open && chosenFor(open.value, snapshot, target);
  if (chosen) given.set(open.target, chosen);
  const nodes = new Map(snapshotNodes(snapshot).map((node) => [node.reference, node]));
  // A box or a list that the page draws itself says what it holds to screen readers only.
  const ticked = new Set(
    snapshot
      .split('\n')
      .filter(isChosen)
      .map((line) => parseSnapshotLine(line)?.reference),
  );
  let real: { readonly label: string; readonly value: string } | null = null;
  const filled = fieldsSentWith({ args }, { snapshot, fieldState, forms }).flatMap((field) => {
    if (field.onlySearches) return [];
    const node = nodes.get(field.target);
    const role = node?.role ?? '';
    const drawn = {
      checked: field.checked ?? ticked.has(field.target),
      value:
        field.value ||
        field.chosen ||
        (role === 'combobox' && field.control === 'button' ? shownIn(snapshot, field.target) : ''),
    };
    const value = shownValue({ ...field, ...drawn }, role, given.get(field.target));
    if (!value) return [];
    const called =
      node?.name ||
      field.calledBefore ||
      field.displayText ||
      (isTicked(role) && wordsIn(snapshot, field.target));
    const unnamed = () =>
      field.control === 'contenteditable' ? 'Text' : wordsBeside(snapshot, field.target) || 'Field';
    const label = shortName(called || unnamed());
    if (!DRAWN.has(field.control)) real = { label, value };
    else if (real?.value === value && (label === real.label || label === value)) return [];
    const row = role === 'checkbox' && value === 'Yes' && !called && rowBeside(snapshot, field.target);
    if (row) return [{ label: 'Ticked', value: shortName(row) }];
    if (role === 'checkbox' && value === 'Yes' && node && isOneOfMany(node, [...nodes.values()])) {
      const thing = itemBeside(snapshot, field.target) || wordsBeside(snapshot, field.target);
      if (thing && thing !== node.name) return [{ label, value: shortName(thing) }];
    } else if (role !== 'radio' || value !== 'Yes') return [{ label, value }];
    const answer = called ? { value: '' } : answerByPlace(snapshot, field.target);
    if (answer.value) return [{ label: shortName(answer.label ?? label), value: answer.value }];
    const question = shortName(questionOf(snapshot, field.target));
    return [question ? { label: question, value: label } : { label, value }];
  });
  const all = [...closedChoices({ args }, { snapshot, forms }), ...filled];
  const more = all.length - MOST_VALUES;
  return more > 0
    ? [...all.slice(0, MOST_VALUES), { label: 'More', value: `${more} other fields are filled in.` }]
    : all;
}

/** What was chosen in lists that show no field of theirs while they are closed. */
export function closedChoices(
  { args }: Pick<Step, 'args'>,
  { snapshot, forms }: Pick<SeenPage, 'snapshot' | 'forms'>,
) {
  const form = formOf(forms, usedControl(args, snapshot));
  return closedLists(snapshot).flatMap(({ label, value, within }) =>
    isOfOther(form, formOf(forms, within)) ? [] : { label: shortName(label), value: shortened(value) },
  );
}

/** What a page shows beside a real list, which it hides. */
const DRAWN: ReadonlySet<string> = new Set(['span', 'div']);

/**
 * Whether a control's name is that of others, too. Each mail of a list has a box "Select", and each day a box
 * "Kitchen": which one it is stands beside or above it.
 */
const isOneOfMany = ({ role, name }: SnapshotNode, nodes: readonly SnapshotNode[]): boolean =>
  Boolean(name) && nodes.filter((one) => one.role === role && one.name === name).length > 1;

const shortName = (text: string) => oneLine(text, LONGEST_NAME);

/** The label of a part. The text of a field without a name is what it holds, and no label. */
const labelOf = ({ role, name, text }: SnapshotNode) => (isFieldRole(role) ? name : text);

const isTicked = (role: string): boolean => role === 'checkbox' || role === 'radio';

/** What will be sent, whatever the page writes beside it. */
function shownValue({ checked, selected, value }: FieldStateEntry, role: string, given?: string): string {
  if (isTicked(role)) {
    if (given === undefined) return checked ? 'Yes' : '';
    return saysYes(given) ? 'Yes' : 'No';
  }
  if (given !== undefined) return shortened(given.trim()) || '(empty)';
  return shortened((selected?.join(', ') || value).trim());
}

/** The beginning of a long text, marked as such: nobody should take it for all of it. */
function shortened(text: string): string {
  return text.length > LONGEST_VALUE ? `${text.slice(0, LONGEST_VALUE)}… (and more)` : text;
}

/** A name of the page's between quotation marks. It may be any, and cannot end the quotation and go on in our words. */
export function quotedName(text: string): string {
  const plain = text.replace(/[“”]/g, '"').replace(/\s+/g, ' ').trim();
  return `“${plain.length > LONGEST_NAME ? `${plain.slice(0, LONGEST_NAME)}…` : plain}”`;
}
