// What a press on a control is about, in the page's own words: the item that it stands beside, or what is ordered.
import { oneLine } from '#shared/text/one-line.ts';
import {
  findNode,
  indentationOf,
  isChosen,
  isFieldRole,
  isForPointer,
  isOpen,
  parseSnapshotLine,
  type SnapshotNode,
} from '../session/snapshot-text.ts';
import { isSaveNote } from './save-notes.ts';

/** An element of a snapshot with what lies in it. */
interface Part extends SnapshotNode {
  readonly depth: number;
  readonly above: Part | null;
  readonly inside: Part[];
  readonly isChosen: boolean;
  readonly isOpen: boolean;
  readonly isForPointer: boolean;
}

/** What holds one thing of a list. */
const ITEMS = new Set(['listitem', 'row', 'article', 'option', 'treeitem']);
/** Parts that are on every page of a site. They say nothing about a press elsewhere. */
const ELSEWHERE = new Set(['banner', 'navigation', 'contentinfo', 'search']);
/** What an editor can do, and what it shows to be chosen there. */
const TOOLS = new Set(['toolbar']);
const BARS = new Set([...TOOLS, 'menubar']);
const OPTIONS = new Set(['option']);
const DIALOGS = new Set(['dialog', 'alertdialog']);
/**
 * Parts that are taken as a whole. A press in one of these is about nothing outside, unless that has the
 * prices.
 */
const WHOLE = new Set([...ELSEWHERE, 'main', ...DIALOGS]);
/** What opens over a page. It is often the same for all things there. */
const POPUPS = new Set([...DIALOGS, 'menu']);
/** Parts in which a page says what has happened, and takes it away again. */
export const MESSAGES = new Set(['status', 'alert', 'log']);
const CURRENCY = String.raw`(?:\p{Sc}|\b(?:EUR|USD|GBP|CHF|JPY|SEK|NOK|DKK|PLN|CZK)\b|kr|zł|Kč|Ft)`;
/** A comma after it belongs to the sentence. */
const AMOUNT = String.raw`\d(?:[\d.,]*\d)?`;
const PRICE = new RegExp(String.raw`${CURRENCY}\s?${AMOUNT}|${AMOUNT}\s?${CURRENCY}`, 'gu');

/** What only an order has. */
const SUM =
  /total|\bsum\b|amount due|summe|gesamt|betrag|somme|montant|importe|suma\b|soma\b|totaal|razem|celkem|yhteensä|合計|总计|总额|итого/i;

const LONGEST_WHOLE = 600;
const MOST_LINES = 40;
const LONGEST_LABEL = 80;
const MOST_ADDRESSES = 20;
/** The longest text without a price that may be a summary. A longer one beside a filled form is none. */
const LONGEST_REMARK = 300;

/**
 * What stands around a control that is to be pressed. Empty where nothing tells. With `hasFields`, the fields tell most
 * of it by themselves.
 */
export function pressSummary(snapshot: string, control: string, hasFields = false): string {
  const around = lookAround(snapshot, control);
  const whole = [around.find(({ isWhole }) => isWhole), around.at(-1)].find(
    (part) => part && hasPrice(part.text),
  );
  // The price beside the button may be just the total, or that of the delivery.
  const order = whole && SUM.test(whole.text) ? whole : undefined;
  // The steps of an order may be a list, too.
  const item = widest(around.filter(({ isOne }) => isOne === 'surely' || (isOne && !order)));
  // Behind an open basket stands all that the shop sells, and none of it need be in there.
  const dialog = around.findIndex(({ isDialog, text }) => isDialog && /\d/.test(text));
  const isShop = (whole?.text.match(PRICE) ?? []).length > 1;
  const near = dialog >= 0 && isShop ? around.slice(0, dialog + 1) : around;
  const bought = order ?? near.find((part) => hasPrice(part.text));
  const text = item?.own ?? bought?.text ?? near.find((part) => part.text)?.own ?? '';
  const details = detailsOf(text, hasFields, item !== undefined);
  // "Delete" says nothing without what it deletes, whatever else the page tells.
  const thing = item ?? widest(around.filter(({ hasLike }) => hasLike));
  if (!thing) {
    const opened = openBeneath(snapshot, control);
    return details.includes(opened) ? details : [opened, details].filter(Boolean).join('\n');
  }
  const name = thing.own.length > LONGEST_REMARK ? oneLine(thing.own, LONGEST_REMARK) : thing.own;
  if (item) return details || name;
  if (name.includes(details)) return name;
  const named = name.split('\n');
  return [...named, ...details.split('\n').filter((line) => !named.includes(line))].join('\n');
}

function detailsOf(text: string, hasFields: boolean, isItem: boolean): string {
  if (hasPrice(text)) return pricesOf(text);
  // Of what the fields leave out, a day or a number matters, and who gets it, however much stands there.
  const isRemark = text.length <= LONGEST_REMARK && (isItem || /\d/.test(text));
  return hasFields && !isRemark ? addressesOf(text) : text;
}

/** Of things that lie in each other the one that says most in few words: a time stands in its day, a comment below its post. */
const widest = (things: readonly Around[]): Around | undefined =>
  things.findLast(({ own }) => own.length <= LONGEST_REMARK) ?? things[0];

/** The one thing of several beside which a control stands. */
export const itemBeside = (snapshot: string, control: string): string =>
  lookAround(snapshot, control).find(({ isOne }) => isOne)?.text ?? '';

/** The same also where nothing but such controls beside others of its kind tells that it is one of several. */
export const thingBeside = (snapshot: string, control: string): string =>
  lookAround(snapshot, control).find(({ isOne, hasLike }) => isOne || hasLike)?.own ?? '';

/** What the row of a table says in which a box is the only field. */
export function rowBeside(snapshot: string, box: string): string {
  const fieldsIn = ({ role, inside }: Part): number =>
    inside.reduce((count, one) => count + fieldsIn(one), isFieldRole(role) ? 1 : 0);
  let part = partsOf(snapshot).find(({ reference }) => reference === box) ?? null;
  while (part && part.role !== 'row') part = part.above;
  return part && fieldsIn(part) === 1 ? thingBeside(snapshot, box) : '';
}

/** The heading under which a control stands, such as the name over a chat. */
export function headingOver(snapshot: string, control: string): string {
  let part = partsOf(snapshot).find(({ reference }) => reference === control);
  for (; part?.above && !DIALOGS.has(part.role); part = part.above) {
    const before = part.above.inside.slice(0, part.above.inside.indexOf(part));
    const heading = before.map(headingIn).findLast(Boolean);
    if (heading) return heading;
  }
  return '';
}

/** The heading of what is open beneath a bar of buttons. "Delete" over a letter is about that letter. */
export function openBeneath(snapshot: string, control: string): string {
  let part = partsOf(snapshot).find(({ reference }) => reference === control);
  while (part && !BARS.has(part.role)) part = part.above ?? undefined;
  for (; part?.above && !DIALOGS.has(part.role); part = part.above) {
    const at = part.above.inside.indexOf(part);
    const [before, after] = [part.above.inside.slice(0, at), part.above.inside.slice(at + 1)];
    if (before.some(headingIn)) return '';
    const heading = after.map(headingIn).find(Boolean);
    if (heading) return heading;
  }
  return '';
}

/** The first heading of a part, but for those of a list's things, a message or what stands at the side. */
function headingIn({ role, text, inside }: Part): string {
  if (role === 'heading')
    return (
      text?.trim() ||
      oneLine(
        inside
          .filter((one) => one.role !== 'button')
          .map(allTextOf)
          .join(' '),
      )
    );
  const isOther = ITEMS.has(role) || MESSAGES.has(role) || ELSEWHERE.has(role) || role === 'complementary';
  return isOther ? '' : inside.map(headingIn).find(Boolean) || '';
}

/** What a dialog says itself around a control that lies in it, without the page behind. */
export function dialogWords(snapshot: string, control: string): string {
  const around = lookAround(snapshot, control);
  return around.find(({ isDialog }) => isDialog)?.text ?? '';
}

/** The dialog or menu in which a control lies. */
export const popupAround = (snapshot: string, control: string) => findAround(snapshot, control, POPUPS);

/**
 * The same for a menu without that role: what has come since `before`, and has neither a field nor a price.
 */
export function newMenuAround(snapshot: string, control: string, before: string): string | null {
  const part = newPartAround(snapshot, control, before);
  const isMenu = part && !holds(part, ({ role }) => isFieldRole(role)) && !hasPrice(allTextOf(part));
  return (isMenu && part?.reference) || null;
}

export const dialogAround = (snapshot: string, control: string) => findAround(snapshot, control, DIALOGS);

function findAround(snapshot: string, control: string, roles: ReadonlySet<string>): string | null {
  let part = partsOf(snapshot).find(({ reference }) => reference === control) ?? null;
  while (part && !roles.has(part.role)) part = part.above;
  return part?.reference ?? null;
}

/**
 * The names of the buttons in the part that came to a page with a control. None where the control was there before, or the
 * whole page is another.
 */
export function buttonsOfNewPart(snapshot: string, before: string, control: string): readonly string[] {
  const part = newPartAround(snapshot, control, before);
  const namesIn = ({ role, text, inside }: Part): string[] => [
    ...(role === 'button' && text ? [text.trim()] : []),
    ...inside.flatMap(namesIn),
  ];
  return part ? namesIn(part) : [];
}

function newPartAround(snapshot: string, control: string, before: string): Part | null {
  const isNew = ({ reference }: Part) => reference === null || !findNode(before, reference);
  let part = partsOf(snapshot).find(({ reference }) => reference === control);
  if (!part || !isNew(part)) return null;
  while (part.above && isNew(part.above)) part = part.above;
  return part.above && part;
}

/** The prices nearest to a control, which may not change under an approval. */
export function pricesBeside(snapshot: string, control: string): string {
  const part = lookAround(snapshot, control).find(({ text, isOne }) => isOne || hasPrice(text));
  return (part?.text.match(PRICE) ?? []).join(' ');
}

interface Around {
  readonly text: string;
  /** What it says itself, without the things in it that have such a control of their own. */
  readonly own: string;
  readonly isWhole: boolean;
  /** It is one thing of several, such as a product. */
  readonly isOne: 'surely' | 'perhaps' | null;
  /** Others beside it hold such a control, too. */
  readonly hasLike: boolean;
  readonly isDialog: boolean;
}

/** What the parts say in which the control lies, the nearest first. */
function lookAround(snapshot: string, control: string): Around[] {
  const parts = partsOf(snapshot);
  const own = parts.find(({ reference }) => reference === control);
  const menu = own && menuOf(own);
  const opener = menu && openerOf(menu, parts);
  const pressed = opener ?? menu ?? own;
  const labels = new Set(parts.flatMap(({ role, name }) => (isFieldRole(role) && name ? [name.trim()] : [])));
  const around: Around[] = [];
  const others = new Set<Part>();
  for (let part = pressed?.above; part; part = part.above) {
    // Only the thing in which it lies says what a menu is for that nothing shows to have opened.
    if (menu && !opener && !ITEMS.has(part.role)) continue;
    const text = linesOf(part, pressed!, labels).join('\n');
    const alike = othersBeside(part).filter((one) => hasLike(one, pressed!));
    // The box to tick may be all that says what is to be done. Beside the others the control may show under the pointer only.
    const box = boxIn(part, pressed!);
    const isTicked = box && ITEMS.has(part.role) && othersBeside(part).some((one) => boxIn(one, pressed!));
    const isOfMany = alike.length > 0 || Boolean(isTicked);
    const words = linesOf(part, pressed!, labels, others).join('\n');
    const own = words || (isOfMany ? box : '');
    around.push({
      text,
      own,
      isWhole: WHOLE.has(part.role),
      isOne: text && own ? isOneOfSeveral(part, pressed!, text) : null,
      hasLike: own !== '' && isOfMany,
      isDialog: DIALOGS.has(part.role),
    });
    // Without any words it may be about those beside it. The sum of an order stands beside its other parts.
    if (words) for (const one of alike) if (pricesAlike(one, part)) others.add(one);
  }
  return around;
}

/**
 * The words beside a field to which the page gives no name: after a box to tick, before anything else. In a table or a list
 * they may stand beside what holds the field, and the head of its column tells more than the cell before it.
 */
export function wordsBeside(snapshot: string, field: string): string {
  const wordsOf = (part: Part): string =>
    /^(?:heading|button|tab)$/.test(part.role) || isFieldRole(part.role)
      ? ''
      : part.text?.trim() || part.inside.map(wordsOf).join(' ').trim();
  const holdsField = (part: Part): boolean => isFieldRole(part.role) || part.inside.some(holdsField);
  const holdsHeading = (part: Part): boolean => part.role === 'heading' || part.inside.some(holdsHeading);
  /** What stands last in it. */
  function lastWords({ role, text, inside }: Part): string {
    if (role === 'heading') return text?.trim() ?? '';
    const heading = inside.findLastIndex(holdsHeading);
    const words = inside
      .slice(heading + 1)
      .map(wordsOf)
      .join(' ')
      .trim();
    return words || lastWords(inside[heading]!);
  }
  const parts = partsOf(snapshot);
  let part = parts.find(({ reference }) => reference === field);
  const isTicked = part?.role === 'checkbox' || part?.role === 'radio';
  for (; part?.above && !WHOLE.has(part.role); part = part.above) {
    const beside = part.above.inside;
    const at = beside.indexOf(part);
    const head = !isTicked && part.above.role === 'row' && headOfColumn(parts, part.above, at);
    if (head) {
      const thing = beside.filter((one) => !holdsField(one)).map(wordsOf);
      return [thing.find((text) => /\p{L}/u.test(text)), head].filter(Boolean).join(', ');
    }
    // Boxes with the words before them end a line: "Yes [ ] No [ ]".
    const comesAfter = isTicked && !holdsField(beside.at(-1)!);
    const near = comesAfter ? beside.slice(at + 1) : beside.slice(0, at).reverse();
    // What stands before a heading is about something else.
    const heading = isTicked ? -1 : near.findIndex(holdsHeading);
    const words = (heading < 0 ? near : near.slice(0, heading))
      .filter((one) => !holdsField(one))
      .map(wordsOf)
      .concat(near[heading] && !holdsField(near[heading]) ? lastWords(near[heading]) : [])
      .find((text) => /\p{L}/u.test(text));
    if (heading >= 0 && !words) return '';
    if (words) return words.length <= LONGEST_LABEL ? words.replace(/:$/, '') : '';
    if (ITEMS.has(part.above.role)) return '';
  }
  return '';
}

function headOfColumn(parts: readonly Part[], row: Part, at: number): string {
  const heads = parts.find(
    (one) => one.inside[at]?.role === 'columnheader' && one !== row && isSameTable(one, row),
  );
  return heads?.inside.length === row.inside.length ? (heads.inside[at]?.text?.trim() ?? '') : '';
}

/** What a box or a round button says inside: it may be a whole card, such as "Big check €89". */
export function wordsIn(snapshot: string, control: string): string {
  const wordsOf = (part: Part): string => part.text?.trim() || part.inside.map(wordsOf).join(' ');
  const own = partsOf(snapshot).find(({ reference }) => reference === control);
  const words = own?.inside.map(wordsOf).join(' ').trim() ?? '';
  return /\p{L}/u.test(words) ? words : '';
}

/** What one of several round buttons answers, where the page says so of all of them: "Are you a member?" */
export function questionOf(snapshot: string, radio: string): string {
  let part = partsOf(snapshot).find(({ reference }) => reference === radio)?.above;
  while (part && !(part.role === 'radiogroup' || (part.role === 'group' && part.name))) part = part.above;
  return part?.name?.trim() ?? '';
}

/**
 * What a round button without words of its own means: the head of its column, where it surely has one, or else which of
 * its row it is.
 */
export function answerByPlace(
  snapshot: string,
  radio: string,
): { readonly label?: string; readonly value: string } {
  const parts = partsOf(snapshot);
  const isRadio = (part: Part): boolean => part.role === 'radio' || part.inside.some(isRadio);
  const own = parts.find(({ reference }) => reference === radio);
  let cell = own;
  while (cell?.above && cell.above.role !== 'row') cell = cell.above;
  const row = cell?.above;
  if (!cell || !row) {
    const beside = own?.above?.inside ?? [];
    const choices = beside.filter(({ role }) => role === 'radio');
    const first = choices[0] ? beside.indexOf(choices[0]) : 0;
    // With words between them, those say it.
    const isLine = choices.length > 2 && choices.every((one, at) => beside.indexOf(one) === first + at);
    if (!own || !isLine) return { value: '' };
    const ends = [beside[first - 1]?.text, beside[first + choices.length]?.text];
    const label = ends.filter(Boolean).join(' … ');
    return { ...(label && { label }), value: `${choices.indexOf(own) + 1} of ${choices.length}` };
  }
  const choices = row.inside.filter(isRadio);
  const place = choices.indexOf(cell);
  const rows = parts.filter((part) => part.role === 'row' && isSameTable(part, row));
  const head = rows.slice(0, rows.indexOf(row)).findLast((one) => !isRadio(one) && one.inside.length > 1);
  const heads = head?.inside.map(({ text }) => text?.trim() ?? '') ?? [];
  // The corner above the questions may be left out.
  const isWhole = rows.every(
    (one) => one === head || !isRadio(one) || one.inside.length === row.inside.length,
  );
  const answer =
    isWhole && heads.length === row.inside.length
      ? heads[row.inside.indexOf(cell)]
      : isWhole && heads.length === choices.length && heads[place];
  return { value: answer || (choices.length > 1 ? `${place + 1} of ${choices.length}` : '') };
}

function isSameTable(one: Part, other: Part): boolean {
  const tableOf = (part: Part) => {
    let table = part.above;
    while (table && !/^(?:table|grid|treegrid)$/.test(table.role)) table = table.above;
    return table;
  };
  return tableOf(one) === tableOf(other);
}

/** What a list shows that the page draws itself: the option that is chosen there. */
export function shownIn(snapshot: string, reference: string): string {
  const textOf = ({ held, inside }: Part): string => [held ?? '', ...inside.map(textOf)].join(' ').trim();
  const part = partsOf(snapshot).find((one) => one.reference === reference);
  return part ? textOf(part) : '';
}

/**
 * What was chosen in lists whose own field is out of reach while they are closed. The page writes the option beside it.
 * `within` is the part that holds both.
 */
export function closedLists(snapshot: string) {
  return partsOf(snapshot).flatMap(({ role, reference, name, held, above }) => {
    const chosen = above?.inside.flatMap((part) => (part.role === 'text' && part.held) || []).join(', ');
    const isClosed = role === 'combobox' && !reference && !held;
    return isClosed && name && chosen ? [{ label: name, value: chosen, within: above?.reference ?? '' }] : [];
  });
}

function menuOf(part: Part): Part | null {
  let menu = part.above;
  while (menu && menu.role !== 'menu') menu = menu.above;
  return menu;
}

/**
 * The button that opened a menu. What that is about stands beside the button, and not among what else it
 * offers.
 */
function openerOf(menu: Part, parts: readonly Part[]): Part | null {
  const open = parts.filter((part) => part.isOpen && !isInside(part, (one) => one === menu));
  const ofItems = open.filter((part) => isWithin(part, ITEMS) && !isWithin(part, ELSEWHERE));
  const [opener, ...others] = ofItems.length > 0 ? ofItems : open;
  return others.length === 0 ? (opener ?? null) : null;
}

/**
 * What is chosen around the control without any field: pressed buttons, counters, and lists that open from a button, which
 * shows their value. Each with the words before it, that say what it is.
 */
export function choicesBeside(
  snapshot: string,
  control: string,
  isElsewhere: (reference: string) => boolean = () => false,
  isOutside: (reference: string) => boolean = () => false,
): string {
  const parts = partsOf(snapshot);
  const pressed = parts.find(({ reference }) => reference === control);
  let whole = pressed?.above ?? null;
  while (whole?.above && !ITEMS.has(whole.role) && !WHOLE.has(whole.role)) whole = whole.above;
  const told: string[] = [];
  let label = '';
  const isOneOfMany = parts.some((one) => one !== pressed && isSameButton(one, pressed));
  const isTool = (part: Part) => isWithin(part, TOOLS) && !(pressed && isWithin(pressed, TOOLS));
  const receivers = receiversIn(parts);
  // It may lie beside its field, which tells what is chosen. The marked line is only where the keyboard is.
  const openLists = new Set(
    parts.flatMap(({ isOpen, role, name }) => (isOpen && isFieldRole(role) && name) || []),
  );
  const isOpenList = ({ role, name }: Part) => role === 'listbox' && openLists.has(name ?? '');
  // The press may take out one of several itself, and those that stay go nowhere.
  const taken = new Set(parts.flatMap((part) => (removerOf(part) === pressed && wordsOfRemover(part)) || []));
  const isAdded = (part: Part) => {
    const remover = removerOf(part);
    return remover && !isOutside(remover.reference ?? '') && !taken.has(wordsOfRemover(part));
  };
  const isValue = (part: Part) => {
    if (isAdded(part) || receivers.has(part)) return true;
    // A button that has opened a part of the page is pressed, too.
    if (part.isChosen) return !(part.role === 'button' && part.isOpen);
    // Words to press that follow their label open a list: "Assignee: Ada".
    if (part.role === 'generic' && part.isForPointer && label.endsWith(':')) return true;
    if (part.role !== 'button') return isCounter(part) && !(isOneOfMany && isBesideButton(part, pressed));
    // A calendar has a button for every day.
    const alike =
      part.above?.inside.filter(({ role, text }) => role === 'button' && /\d/.test(text ?? '')) ?? [];
    return showsValue(part.text ?? '', label) && alike.length <= MOST_LISTS;
  };
  for (const part of whole ? parts.slice(parts.indexOf(whole) + 1) : parts) {
    if (whole && part.depth <= whole.depth) break;
    const text = oneLine(part.text);
    // What a field offers and holds is told with the fields.
    const isOffered =
      isWithin(part, OPTIONS) && isInside(part, (one) => isFieldRole(one.role) || isOpenList(one));
    const isInField = isOffered || isFieldRole(part.role) || isFieldRole(part.above?.role ?? '');
    // The words before a field are the field's.
    if (isInField) label = '';
    if (!text || part === pressed || isInField || isWithin(part, ELSEWHERE) || isTool(part)) continue;
    if (part.reference && isElsewhere(part.reference)) continue;
    if (opensList(part, label)) {
      told.push(`${label.replace(/:$/, '')}: ${part.held}`);
      label = '';
      continue;
    }
    // A switch says by itself what it is for, and so does a tab, which is no name for what follows either.
    if (part.role === 'switch' || part.role === 'tab') label = '';
    if (!isValue(part)) {
      if (part.role === 'tab') continue;
      // What the page says of the last step is no name for the next thing.
      if (part.role !== 'button' && part.role !== 'option' && !isWithin(part, MESSAGES)) label = text;
      continue;
    }
    told.push(label && label.length <= LONGEST_LABEL ? `${label.replace(/:$/, '')}: ${text}` : text);
    label = '';
  }
  return told.slice(0, MOST_LINES).join('\n');
}

/** The number of a house or a room, a postal code, an address for mail, or a time. */
const PLACE_OR_TIME =
  /\d{4}|\p{Lu}[\p{L}-]+\.? \d+[a-z]?(?=,|$)|\d[a-z]? \p{Lu}\p{L}+ \p{Lu}|\S@\S|\d:\d\d|\d\s?[ap]\.?m\b/u;

/**
 * Whether the details that stood beside a form still do: prices, days, places, and the numbers in the same words. Anything
 * else there may be an advertisement, which gives way to another.
 */
export function keepsDetails(
  shown: string,
  before: string,
  now: string,
  isSame: (one: string, other: string) => boolean,
): boolean {
  const [stood, lines] = [before.split('\n'), now.split('\n')];
  const isDetail = (line: string) =>
    hasPrice(line) ||
    PLACE_OR_TIME.test(line) ||
    namesDay(line) ||
    lines.some((other) => shapeOf(other) === shapeOf(line));
  return shown
    .split('\n')
    .filter((line) => stood.includes(line) && isDetail(line))
    .every((line) => ['', ...lines].some((other) => isSame(line, other)));
}

/** Whether a line names a day, as "Friday" or "7 Nov". Many short names are words as well. */
function namesDay(line: string): boolean {
  const words = line.toLowerCase().match(/\p{L}+|\d+/gu) ?? [];
  const isNumber = (word = '') => /^\d/.test(word);
  return words.some(
    (word, at) =>
      dayNames().has(word) && (word.length > 4 || isNumber(words[at - 1]) || isNumber(words[at + 1])),
  );
}

const MOST_LISTS = 3;

/**
 * Whether a button shows what is chosen, as those do that open a list: "15:00", "Fri 7 Nov" and, behind a label, "2 guests".
 * Others with a number do something, and nobody has pressed them: "Book for 120 €", "Like 12", "Show 5 more".
 */
function showsValue(text: string, label: string): boolean {
  if (!/\d/.test(text) || hasPrice(text)) return false;
  if (/^\d{1,2}[:.]\d\d(?!\d)/.test(text)) return true;
  const [first = '', second = ''] = text.toLowerCase().match(/\p{L}+|\d+/gu) ?? [];
  if (dayNames().has(first) || (/^\d/.test(first) && dayNames().has(second))) return true;
  return /^\d/.test(text) && label !== '' && !/[.!…。]\s*$/.test(label);
}

let names: ReadonlySet<string> | undefined;
/** What days and months are called in the languages that are met most. */
function dayNames(): ReadonlySet<string> {
  names ??= new Set(
    ['en', 'de', 'fr', 'es', 'it'].flatMap((language) =>
      (['short', 'long'] as const).flatMap((style) =>
        [{ weekday: style }, { month: style }].flatMap((part) => {
          const { format } = new Intl.DateTimeFormat(language, part);
          // 31 days apart, twelve days are in all months and on all days of the week.
          return Array.from({ length: 12 }, (_, at) =>
            format(new Date(2024, 0, 1 + 31 * at))
              .replace('.', '')
              .toLowerCase(),
          );
        }),
      ),
    ),
  );
  return names;
}

/**
 * A number between the buttons that change it, also "2 guests" where the page tells of each change. Those of a table's rows
 * or of a scale are nobody's choice.
 */
function isCounter(part: Part): boolean {
  const { role, text, above } = part;
  const holdsButton = (one: Part): boolean => one.role === 'button' || one.inside.some(holdsButton);
  const beside = above?.inside ?? [];
  const at = beside.indexOf(part);
  const isBetween = beside[at - 1]?.role === 'button' && beside[at + 1]?.role === 'button';
  const number = MESSAGES.has(role) && isBetween ? /^\d{1,4}(?: |$)/ : /^\d{1,4}$/;
  return number.test(text?.trim() ?? '') && role !== 'cell' && beside.some(holdsButton);
}

const isSameButton = ({ role, text }: Part, button: Part | undefined): boolean =>
  role === 'button' && /\p{L}/u.test(text ?? '') && text === button?.text;

/** Whether a number stands beside a button like this one: "Like" with how many did. */
const isBesideButton = ({ above }: Part, button: Part | undefined): boolean =>
  above?.inside.some((one) => isSameButton(one, button)) === true;

/** The words before those who get a letter. */
const TO =
  /^(?:to|b?cc|recipients?|an|kopie|blindkopie|empfänger|à|cci|destinataires?|para|cco|destinatarios?|destinatari|aan|till|til):?$/i;

/**
 * Who gets a letter, where a page shows them by name alone: "To Ada Bo", between the word and the next field. A letter
 * that is only read says the same, but has its text there.
 */
function receiversIn(parts: readonly Part[]): ReadonlySet<Part> {
  const labels = new Set(parts.flatMap(({ role, name }) => (isFieldRole(role) && name ? [name.trim()] : [])));
  const receivers = new Set<Part>();
  let found: Part[] = [];
  let group: Part | null = null;
  for (const part of parts) {
    const text = part.text?.trim();
    if (isFieldRole(part.role)) {
      const isForThem = TO.test(part.name ?? '');
      // Where all stands side by side, the letter itself may be among them.
      const isMixed = !isForThem && found.length > 1 && isInside(part, (one) => one === group);
      if (!isMixed) for (const one of found) receivers.add(one);
      found = [];
      if (!isForThem) group = null;
      continue;
    }
    if (!text || /^(?:columnheader|img)$/.test(part.role)) continue;
    if (isInside(part, ({ role }) => isFieldRole(role))) continue;
    const [first = '', next = ''] = text.split(/\s+/);
    if (TO.test(text)) {
      if (part.role !== 'button') group = part.above;
    } else if (TO.test(first) && /^[\p{Lu}\p{Lo}]/u.test(next) && part.inside.length === 0) found.push(part);
    else if (group && isInside(part, (one) => one === group)) {
      if (!isAboutOther(part) && !labels.has(text)) found.push(part);
    } else if (part.role !== 'button' && !labels.has(text)) found = [];
  }
  return receivers;
}

function isInside(part: Part, isMeant: (one: Part) => boolean): boolean {
  for (let one = part.above; one; one = one.above) if (isMeant(one)) return true;
  return false;
}

/** A button beside a name that does something with it. */
function isAboutOther({ role, above }: Part): boolean {
  return role === 'button' && above?.inside.some((one) => one.role !== 'button' && one.text) === true;
}

/** The button beside somebody or something that was put into a field, which takes it out: "Remove Ada". */
function removerOf(part: Part): Part | undefined {
  const { role, text, above } = part;
  const own = text?.trim();
  // The buttons in the head of a table sort it.
  if (!own || role === 'button' || role === 'heading' || isInside(part, (one) => one.role === 'columnheader'))
    return undefined;
  return above?.inside.find(
    (one) => one.role === 'button' && one.name !== own && one.name?.includes(own) && !opensList(one, own),
  );
}

/** What such a button is called beside the name: "Remove". */
const wordsOfRemover = (part: Part) =>
  removerOf(part)
    ?.name?.replace(part.text?.trim() ?? '', '')
    .trim() ?? '';

/** Whether a button opens a list. It may be called by its label and by what is chosen there: "Size Large". */
const opensList = ({ role, name, held }: Part, label: string): boolean =>
  role === 'button' && Boolean(label && held) && name === `${label} ${held}`;

const isWithin = (part: Part, roles: ReadonlySet<string>) =>
  roles.has(part.role) || isInside(part, ({ role }) => roles.has(role));

const ENTRIES: ReadonlySet<string> = new Set(['option', 'generic', 'listitem', 'menuitem']);

/**
 * What a text field holds once an entry of the list under it is pressed. Null for another press: that list offers what
 * stands in the field, or goes on from it.
 */
export function chosenFor(text: string, snapshot: string, pressed: string): string | null {
  const entry = partsOf(snapshot).find(({ reference }) => reference === pressed);
  if (!text || !entry?.text || !ENTRIES.has(entry.role)) return null;
  const goesOn = entry.role === 'option' && entry.text.toLowerCase().startsWith(text.toLowerCase());
  const isAlike = (other: Part) => other.text === text && other.isForPointer === entry.isForPointer;
  return goesOn || othersBeside(entry).some(isAlike) ? entry.text : null;
}

/** All that the nearest item says which has any text. */
export function itemAround(snapshot: string, control: string): string {
  const textOf = (part: Part): string[] => [part.text ?? '', ...part.inside.flatMap(textOf)].filter(Boolean);
  let part = partsOf(snapshot).find(({ reference }) => reference === control) ?? null;
  while (part && !ITEMS.has(part.role)) part = part.above;
  return part ? textOf(part).join(' ') : '';
}

/** A line in which all numbers are alike. */
export const shapeOf = (line: string): string => line.replace(/\d+/g, '0');

export const hasPrice = (text: string): boolean => text.search(PRICE) >= 0;

function partsOf(snapshot: string): Part[] {
  const parts: Part[] = [];
  let above: Part | null = null;
  for (const line of snapshot.split('\n')) {
    const node = parseSnapshotLine(line);
    if (!node) continue;
    const depth = indentationOf(line);
    while (above && above.depth >= depth) above = above.above;
    const state = { isChosen: isChosen(line), isOpen: isOpen(line), isForPointer: isForPointer(line) };
    const part: Part = { ...node, ...state, depth, above, inside: [] };
    above?.inside.push(part);
    parts.push(part);
    above = part;
  }
  return parts;
}

const holds = (part: Part, isMeant: (inner: Part) => boolean): boolean =>
  isMeant(part) || part.inside.some((inner) => holds(inner, isMeant));

const othersBeside = (part: Part): readonly Part[] =>
  part.above?.inside.filter((one) => one !== part && one.role === part.role) ?? [];

/** A text without its numbers. "− 3 +" and "− 1 +" are alike then, but no two days of a calendar. */
const withoutAmount = (text: string | null) => text?.replace(/\d+/g, '').trim() || text;

const hasLike = (part: Part, { role, text }: Part): boolean =>
  holds(part, (one) => one.role === role && withoutAmount(one.text) === withoutAmount(text));

/** Whether two parts are alike in what they say of prices, as things of one kind are. */
const pricesAlike = (one: Part, other: Part): boolean =>
  [hasPrice, (text: string) => SUM.test(text)].every(
    (isTold) => isTold(allTextOf(one)) === isTold(allTextOf(other)),
  );

/** What the box to tick in a thing is called. One that is pressed says it itself. */
const boxIn = (part: Part, pressed: Part): string =>
  part.role === 'checkbox' && part !== pressed
    ? (part.name ?? '')
    : (part.inside.map((one) => boxIn(one, pressed)).find(Boolean) ?? '');

function isOneOfSeveral(part: Part, pressed: Part, text: string): Around['isOne'] {
  const others = othersBeside(part);
  const isListed = ITEMS.has(part.role);
  const isItem = isListed || hasPrice(text);
  if (others.some((one) => hasLike(one, pressed))) {
    if (isItem) return 'surely';
    // A part of an order has a heading, too, and may have the button that places it.
    if (part.inside.some(({ role }) => role === 'heading')) return 'perhaps';
  }
  // Some write a form as a list of its fields.
  const isForm = others.some((one) => holds(one, ({ role }) => isFieldRole(role)));
  // A button that shows only under the pointer is mere text beside the other things.
  const hasSuch = others.some((one) =>
    holds(one, ({ role, text }) => role === pressed.role || Boolean(text && text === pressed.text)),
  );
  return isListed && (!isForm || hasSuch) ? 'perhaps' : null;
}

/**
 * Whether a part only says what has happened. Beside what is still to be sent, "Sent" would mislead. A status
 * with a number may be the sum of an order.
 */
const isMereMessage = (part: Part): boolean =>
  (part.role === 'status' && part.inside.length === 0 && !/\d/.test(part.text ?? '')) ||
  isSaveNote(allTextOf(part));

const allTextOf = ({ text, inside }: Part): string =>
  [text, ...inside.map(allTextOf)].filter(Boolean).join(' ');

/**
 * The lines of a part, without what is told elsewhere: the control itself, the fields with their labels, and
 * other buttons.
 */
function linesOf(
  part: Part,
  pressed: Part,
  labels: ReadonlySet<string>,
  others: ReadonlySet<Part> = new Set(),
): string[] {
  const own = oneLine(part.text);
  const inner = part.inside
    .filter(({ role }) => !ELSEWHERE.has(role) && !TOOLS.has(role))
    .filter(({ role }) => role !== 'button' && !isFieldRole(role))
    .filter((one) => one !== pressed && !others.has(one) && !isMereMessage(one))
    .map((one) => linesOf(one, pressed, labels, others));
  if (own && !labels.has(own)) {
    // A row is called by what stands in it.
    return [own, ...inner.flat().filter((line) => !own.includes(line))];
  }
  const lines = inner.flat();
  const isLine = inner.every((one) => one.length < 2) && lines.filter(hasPrice).length < 2;
  const hasBlocks = part.inside.some(({ role }) => role === 'heading' || role === 'paragraph');
  return isLine && !hasBlocks && lines.join(' ').length <= LONGEST_LABEL
    ? [lines.join(' ')].filter(Boolean)
    : lines;
}

/** The lines nearest to a control at the end that name an address: "Reply to all: ada@example.com, bo@example.com". */
function addressesOf(text: string): string {
  const lines = text.split('\n').filter((line) => /\S@\S+\.\S/.test(line) && line.length <= LONGEST_REMARK);
  return lines.slice(-MOST_ADDRESSES).join('\n');
}

/**
 * What a text says of prices. Of a long one only the lines that name one count, and the two before each that
 * say of what.
 */
function pricesOf(text: string): string {
  if (text.length <= LONGEST_WHOLE) return text;
  const lines = text.split('\n');
  const told = lines.filter((line, at) => {
    const isLabel = line.length <= LONGEST_LABEL && lines.slice(at, at + 3).some(hasPrice);
    return isLabel || hasPrice(line);
  });
  // What it comes to stands at the end.
  return told.length > MOST_LINES
    ? [...told.slice(0, MOST_LINES - 10), '…', ...told.slice(-9)].join('\n')
    : told.join('\n');
}
