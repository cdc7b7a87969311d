// Finds the element that a recorded step means on the page as it is now. What the page fails to tell counts as no match.
import type { Frame, Locator, Page } from 'playwright-core';

import { isOneOf } from '#shared/checks.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { elementLabel } from '#shared/workflows/element-label.in-page.ts';
import type { RecordedStep, RecordedTarget } from '#shared/workflows/recording.ts';
import { tellApart } from '#shared/workflows/tell-apart.in-page.ts';
import { recordedUrlStateMatches } from './addresses.ts';
import { firstLabels, kindOf, linkedFrom, linksTo } from './elements.in-page.ts';

const ROLES = [
  ...['article', 'button', 'group', 'link', 'listitem', 'row'],
  ...['checkbox', 'radio', 'textbox', 'combobox', 'menuitem', 'option', 'tab'],
] as const;
const SWITCHES =
  'input:is([type="checkbox" i], [type="radio" i]), [role="switch"], [role$="checkbox"], [aria-pressed]';
const MOST_MATCHES = 20;
const MOST_LABELS = 200;
/** How many menus may be open, one inside the other. */
const MOST_MENUS = 4;
/** How long to wait for an element that was there a moment ago. */
const READ = { timeout: 1000 };

type Root = Frame | Locator;
type Role = (typeof ROLES)[number];

export const TARGET_NOT_FOUND = 'recorded target was not found';

/** What is looked for on the page. */
export type Wanted = RecordedTarget &
  Partial<Pick<RecordedStep, 'action' | 'checked' | 'options'>> & {
    /** Where the recorded click led. */
    readonly leadsTo?: string;
    /** Something is written or chosen behind it, so it must be the same entry's. */
    readonly changesIt?: boolean;
    /** The newest entry of a list is wanted, so its place counts and not its words. */
    readonly isNewest?: boolean;
    /** What the recording writes and chooses from here on. Its last run may have left that on the page. */
    readonly enters?: readonly string[];
  };

export async function recordedElementLocator(page: Page, step: Wanted): Promise<Locator | null> {
  for (const frame of await recordedDocuments(page, step)) {
    const found = await findInDocument(page, frame, step);
    if (found) return found;
  }
  return null;
}

async function findInDocument(page: Page, frame: Frame, step: Wanted): Promise<Locator | null> {
  const { label, selector, selectors = [] } = step;
  if (step.isNewest) {
    const places = selectors.filter((one) => one.includes(' > ') && !/[#[]/.test(one));
    const newest = await firstVisibleRecordedLocator(
      page,
      places.map((one) => frame.locator(one)),
      (match) => isOfKind(match, step),
    );
    if (newest) return newest;
  }
  const sameLink = step.beside ? null : await linkTo(frame, step);
  if (sameLink) return sameLink;
  if (step.beside) {
    const told = await toldApart(frame, step);
    if (told && (await isVisible(told))) return told;
    if (told || !belongsToRow(step)) return null;
  }
  const scope = await recordedScopeLocator(page, frame, step);
  // Of several switches in a row, only the words there told which one it was.
  const isSwitch = !label && (step.action === 'check' || step.checked !== undefined);
  if (scope && step.beside && isSwitch && (await countOf(scope.locator(SWITCHES))) > 1) return null;
  // Each row has the same buttons: without its row only what has a name of its own can be told from the others.
  if (!scope && belongsToRow(step)) {
    const own = selectors.filter((one) => /#|\[name=/.test(one));
    const named = await firstVisibleRecordedLocator(
      page,
      own.map((one) => frame.locator(one)),
    );
    return named ?? cellWithOtherNumber(frame, step);
  }
  const root = scope ?? frame;
  // A selector was recorded for the whole document, and may name what lies outside the scope.
  const select = (one: string) => (scope ? frame.locator(one).and(scope.locator('*')) : frame.locator(one));
  // Lists of choices reuse their classes and ids, so only the label proves that it is the same choice.
  const isChoice = step.action === 'click' && (step.role === 'option' || step.control?.tag === 'div');
  const hasLabel = async (match: Locator) =>
    !isChoice || !label || saysSame(await labelOf(match, false), plain(label), shownIn(step));
  const isMeant = async (match: Locator, place: number) =>
    (await hasLabel(match)) && (namesElement(selectors[place]) || (await isAlike(match, step)));
  const found = selectors.map(select);
  const recorded = await firstVisibleRecordedLocator(page, found, isMeant);
  if (recorded)
    return isControl(step) && (await hasNewTwin(found, isMeant)) ? onlyNamed(frame, step) : recorded;

  const groups: Locator[] = [];
  let isOneOfSeveral = false;
  const role = normalizedRecordedRole(step.role);
  if (role && label) {
    const named = root.getByRole(role, { name: label, exact: true });
    const pattern = normalizedRecordedControlLabel(label);
    if (await countOf(named)) groups.push(named);
    else if (pattern.includes('{number}')) {
      // Of times, and of several days or seats, the number is the name. Where one is gone, no other will do.
      const renumbered = await allLabelled(root, role, (other) => other === pattern);
      isOneOfSeveral = renumbered.length > 1 || /\d:\d/.test(label);
      if (renumbered[0] && !isOneOfSeveral) return renumbered[0];
    }
  }
  if (label) groups.push(root.getByText(label, { exact: true }));
  if (selector && selectors.length === 0) groups.push(select(selector));
  for (const group of groups) {
    const named = await firstVisibleRecordedLocator(page, [group], hasLabel);
    // By its words alone none of several is the recorded one.
    if (named) return isControl(step) && (await hasNewTwin([group], hasLabel)) ? null : named;
  }
  // What is written behind it belongs to that entry, and is lost in another.
  const isChosen = step.changesIt || (isOneOfSeveral && !step.leadsTo);
  if (step.role !== 'link' || isChosen || !isHeadline(label)) return null;
  // The newest entry of a list has other words each day.
  return firstVisibleRecordedLocator(
    page,
    selectors.map(select),
    async (match) => (await isOfKind(match, step)) && isHeadline(await labelOf(match, true)),
  );
}

/**
 * Whether a link is called as the entries of a list of news are. Those of a menu have a word or two, and in the place of
 * "Admin" may stand "Log out".
 */
const isHeadline = (label = '') => /\d/.test(label) || plain(label).split(' ').length > 2;

const NEWEST =
  /(?<!\p{L})(newest|latest|most recent|neueste[mnrs]?|derni(er|ère)s?|últim[oa]s?|más recientes?)(\s+\p{L}+)?/giu;
const SMALL_WORDS = /^(an?|the|my|our|of|on|in|at|and|from|for|to|is|it|read|open|show|view|more)$/;

/**
 * Whether somebody wants the newest entry of a list, whichever that is: "the newest post". The latest bill of Ann is Ann's,
 * wherever it stands.
 */
export function wantsNewest(goal: string, { label, scope, beside }: RecordedTarget): boolean {
  const rest = goal.replace(NEWEST, '');
  const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const entry = new Set(wordsOf([label, scope?.label, beside?.words].join(' ')));
  return rest !== goal && !wordsOf(rest).some((word) => entry.has(word) && !SMALL_WORDS.test(word));
}

/** A cell of a table that held a number, in the row that is the same but for its numbers. */
async function cellWithOtherNumber(frame: Frame, { label, scope, selectors = [] }: Wanted) {
  const column = selectors.map((one) => /> (td:nth-of-type\(\d+\))$/.exec(one)?.[1]).find(Boolean);
  const wordsOf = (text = '') =>
    plain(text)
      .split(' ')
      .filter((word) => !/^[^\p{L}]*\d[^\p{L}]*$/u.test(word))
      .join(' ');
  if (!column || !label || wordsOf(label)) return null;
  const rows = frame.locator('tr');
  const texts = await rows.evaluateAll(firstLabels, MOST_LABELS).catch(() => []);
  const same = [...texts.keys()].filter((place) => {
    const first = plain(texts[place]?.split('\t')[0] ?? '');
    const isNamed = wordsOf(first) && plain(scope?.label ?? '').startsWith(`${first} `);
    return isNamed && wordsOf(texts[place]) === wordsOf(scope?.label);
  });
  const [place] = same;
  return place !== undefined && same.length === 1 ? rows.nth(place).locator(`> ${column}`) : null;
}

/** Whether it does something when it is pressed or filled in, so that another one won't do. */
const isControl = ({ role = '', control, selectors = [] }: Wanted) =>
  // It was recorded with how many components like its own there were.
  selectors.some((one) => one.includes(':nth-last-of-type(')) ||
  isOneOf(control?.tag, ['button', 'input', 'select', 'textarea']) ||
  /^(button|switch|checkbox|radio)$/.test(role);

/**
 * Whether others have come that look like the recorded control. Each selector was that one's alone, so its place, too,
 * may be theirs by now.
 */
async function hasNewTwin(
  groups: readonly Locator[],
  isMeant: (match: Locator, group: number) => Promise<boolean>,
): Promise<boolean> {
  for (const [place, group] of groups.entries()) {
    const count = Math.min(await countOf(group), MOST_MATCHES);
    let alike = 0;
    for (let index = 0; count > 1 && index < count; index++) {
      const match = group.nth(index);
      if ((await isVisible(match)) && (await isMeant(match, place)) && ++alike > 1) return true;
    }
  }
  return false;
}

/** The control that has a name of its own. A number in that may only count it. */
async function onlyNamed(frame: Frame, { selectors = [] }: Wanted): Promise<Locator | null> {
  for (const selector of selectors) {
    const named = frame.locator(selector);
    if (namesElement(selector) && !/\d/.test(selector) && (await countOf(named)) === 1) return named;
  }
  return null;
}

/** The one among controls that look the same. */
async function toldApart(frame: Frame, step: Wanted): Promise<Locator | null> {
  const { beside, control } = step;
  const named = beside?.alone ? null : await onlyNamed(frame, step);
  if (named) return named;
  const all = frame.locator(control?.tag ?? 'button');
  const path = beside ? await all.evaluateAll(tellApart, beside).catch(() => null) : null;
  return path ? frame.locator(path) : null;
}

/**
 * The link that leads where the recorded one led. Each row of a list may have its "Edit": this one is for the same
 * entry, wherever that stands.
 */
async function linkTo(frame: Frame, { role, label, leadsTo }: Wanted): Promise<Locator | null> {
  if (role !== 'link' || !label || !leadsTo) return null;
  const all = frame.locator('a[href]');
  const places = await all.evaluateAll(linksTo, leadsTo).catch(() => []);
  for (const place of places) {
    const link = all.nth(place);
    if ((await isVisible(link)) && (await labelOf(link, true)) === plain(label)) return link;
  }
  return null;
}

/**
 * Whether a selector names its element by an id or the like. A class or a place in the page's structure soon
 * belongs to something else.
 */
const namesElement = (selector = '') =>
  /[#[]/.test(selector) && !/ [a-z][\w-]*(\.[^\s[#]+|:nth-of-type\(\d+\))*$/.test(selector);

/** Whether what now stands in the element's place can be the same control. */
async function isAlike(match: Locator, step: Wanted): Promise<boolean> {
  const { action, label } = step;
  const now = label ? await readLabel(match, true).catch(() => null) : '';
  // A busy page that doesn't say what stands there may have another entry there by now.
  if (now === null) return false;
  if (label && saysSame(now, plain(label), shownIn(step))) return true;
  // Earlier recordings took the entries of a list for a part of its name.
  const isEarlier = action === 'select' && !step.options;
  if (isEarlier && now && plain(label ?? '').startsWith(`${now} `)) return true;
  const takesInput = action === 'fill' || action === 'select' || action === 'check';
  if (label && (now || !takesInput)) return false;
  return isOfKind(match, step);
}

async function isOfKind(match: Locator, { control }: Wanted): Promise<boolean> {
  const { tag, inputType } = control ?? {};
  const recorded = [tag, inputType].filter(Boolean).join(' ');
  return !tag || (await match.evaluate(kindOf, null, READ).catch(() => '')) === recorded;
}

/**
 * The values that a field may show among its words. A list does so with what was chosen. What others say is
 * their name.
 */
const shownIn = ({ role, enters }: Wanted) => (role === 'combobox' ? enters : []);

/**
 * Whether a text still says what was recorded, or has since got what the recording enters: "Cohen active" for "Cohen
 * new". Anything else that has changed may make it another entry's.
 */
function saysSame(now: string, recorded: string, enters: readonly string[] = []): boolean {
  if (now === recorded) return true;
  const [words, before] = [now.split(' '), recorded.split(' ')];
  const start = words.findIndex((word, place) => word !== before[place]);
  // What it begins with names it.
  if (!/\p{L}/u.test(words.slice(0, Math.max(start, 0)).join(' '))) return false;
  while (words.length > start && before.length > start && words.at(-1) === before.at(-1)) {
    words.pop();
    before.pop();
  }
  let changed = ` ${words.slice(start).join(' ')} `;
  if (!changed.trim()) return false;
  for (const text of enters.toSorted((one, other) => other.length - one.length))
    changed = changed.replace(` ${text} `, ' ');
  return !changed.trim();
}

/**
 * Whether only numbers have changed in a row, such as how many are left. What stands before them has to be its name: no
 * other row begins so. Of "Invoice 7" the number itself is the name.
 */
function saysSameButCounts(now: string, recorded: string, rows: readonly string[]): boolean {
  const withoutNumbers = (text: string) => text.replace(/\d+(?:[.,]\d+)*/g, '#');
  const [name = ''] = /^\D*/.exec(recorded) ?? [];
  const isName = /\p{L}/u.test(name) && now.startsWith(name) && !/\d:\d/.test(recorded);
  const others = rows.filter((row) => /\p{L}/u.test(row) && !row.startsWith(name));
  return (
    isName &&
    withoutNumbers(now) === withoutNumbers(recorded) &&
    others.length > 0 &&
    others.length === rows.length - 1
  );
}

const plain = (text: string) => oneLine(text.normalize('NFKC'), 160).trim();
const readLabel = async (match: Locator, labels: boolean) =>
  plain(await match.evaluate(elementLabel, { labels, typed: true }, READ));
const labelOf = (match: Locator, labels: boolean) => readLabel(match, labels).catch(() => '');

/** Opens the menu in which an element is hidden, by pointing at what it stands in, and finds it there. */
export async function pointTowards(page: Page, step: Wanted): Promise<Locator | null> {
  for (const frame of await recordedDocuments(page, step)) {
    const told = step.beside ? await toldApart(frame, step) : null;
    // An entry of a menu is itself a row, and the one that it stands in says less while the menu is closed.
    if (!told && belongsToRow(step) && step.control?.tag !== 'li') {
      const row = await recordedScopeLocator(page, frame, step);
      await row?.hover(READ).catch(() => {});
      const shown = row && (await findInDocument(page, frame, step));
      if (shown) return shown;
      continue;
    }
    const selectors = step.beside ? [] : (step.selectors ?? []);
    const matches = told ? [told] : selectors.map((one) => frame.locator(one).first());
    for (const [place, match] of matches.entries()) {
      if (!(await countOf(match)) || (await isVisible(match))) continue;
      if (!told && !namesElement(selectors[place]) && !(await isAlike(match, step))) continue;
      const around = match
        .locator('xpath=ancestor::*[not(self::html or self::body)]')
        .filter({ visible: true });
      for (let level = 0; level < MOST_MENUS && !(await isVisible(match)); level++)
        await around
          .last()
          .hover(READ)
          .catch(() => {});
      return (await isVisible(match)) ? match : null;
    }
  }
  return null;
}

/** Whether the recorded entry is gone, and others have a control of the same name. */
export async function showsForOthers(page: Page, step: Wanted): Promise<boolean> {
  const { label, beside } = step;
  if (!label || !(beside || belongsToRow(step))) return false;
  const role = normalizedRecordedRole(step.role);
  const exact = { name: label, exact: true };
  const shown = (await recordedDocuments(page, step)).map((root) =>
    isVisible((role ? root.getByRole(role, exact) : root.getByText(label, exact)).first()),
  );
  return (await Promise.all(shown)).includes(true);
}

/**
 * A link or button that has gained or lost its first words: "Open Reports" for "Reports". A link has to lead to the same
 * page: "Delete profile" is none for "Profile".
 */
export async function semanticNavigationTarget(page: Page, step: Wanted): Promise<Locator | null> {
  const role = normalizedRecordedRole(step.role);
  const label = normalizedRecordedControlLabel(step.label);
  if (
    !role ||
    step.beside ||
    belongsToRow(step) ||
    label.length < 4 ||
    step.control?.submit ||
    step.control?.inputType === 'submit'
  )
    return null;
  const fits = (other: string) =>
    other.length >= 4 && (label.endsWith(` ${other}`) || other.endsWith(` ${label}`));
  const [document = page.mainFrame()] = await recordedDocuments(page, step);
  for (const found of await allLabelled(document, role, fits)) {
    const address = await found.evaluate(linkedFrom, null, READ).catch(() => null);
    // A script may do all that the click does.
    const isOwn = address === '' || address?.split('#')[0] === document.url().split('#')[0];
    if (isOwn || recordedUrlStateMatches(address ?? '', step.leadsTo)) return found;
  }
  return null;
}

function normalizedRecordedRole(value = ''): Role | null {
  const role = value.toLowerCase();
  return isOneOf(role, ROLES) ? role : null;
}

/** The label with each count, amount or number as one token. */
function normalizedRecordedControlLabel(label = ''): string {
  const lowered = label.normalize('NFKC').toLocaleLowerCase();
  return oneLine(lowered.replace(/[+-]?\p{Sc}?\s*\d+(?:[.,]\d+)*/gu, '{number}'));
}

/** Where the element may stand: in the document of its address, else in a frame that the page itself has filled. */
export async function recordedDocuments(
  page: Page,
  { pageUrl = '', frame }: RecordedTarget,
): Promise<Frame[]> {
  const recorded = URL.parse(pageUrl);
  const holdsIt = (one: Frame) => {
    const url = URL.parse(one.url());
    return url?.origin === recorded?.origin && url?.pathname === recorded?.pathname;
  };
  const main = page.mainFrame();
  const inner = page.frames().filter((one) => one !== main);
  const filled = framesFilledByPage(page);
  if (!frame) return [...new Set([(recorded && [main, ...inner].find(holdsIt)) || main, ...filled])];

  // A field of the page itself may look the same, and is another one. So may that of the next editor.
  const possible = [...new Set([...inner.filter((one) => recorded && holdsIt(one)), ...filled])];
  const fits = await Promise.all(possible.map((one) => standsAt(one, frame)));
  const fitting = possible.filter((_, place) => fits[place]);
  return fitting.length > 0 ? fitting : possible;
}

const standsAt = (frame: Frame, selector: string) =>
  frame
    .frameElement()
    .then((element) => element.evaluate((one, wanted) => (one as Element).matches(wanted), selector))
    .catch(() => false);

/**
 * The frames that the page fills itself: those without an address of their own, as editors have them, and
 * none in what it embeds of other sites.
 */
export function framesFilledByPage(page: Page): Frame[] {
  const ownUrl = (frame: Frame) =>
    frame.url() === frame.parentFrame()?.url() ? null : parseWebUrl(frame.url());
  const siteOf = (frame: Frame | null): string | undefined =>
    frame ? (ownUrl(frame)?.origin ?? siteOf(frame.parentFrame())) : undefined;
  const main = page.mainFrame();
  return page.frames().filter((frame) => frame !== main && !ownUrl(frame) && siteOf(frame) === siteOf(main));
}

/**
 * Whether the step is for one entry of a list or table. Of links the place counts, as in a list of news, unless
 * something is changed where they lead.
 */
export function belongsToRow({ action, role, label: own, scope, leadsTo, changesIt }: Wanted): boolean {
  const { selectors = [], role: kind = '', label } = scope ?? {};
  const isRow = /^(listitem|row)$/.test(kind) || selectors.some((one) => /(^|> )(li|tr)\b[^>]*$/.test(one));
  const isForIt = role !== 'link' || Boolean(leadsTo && changesIt);
  return Boolean(label) && label !== own && isRow && isForIt && isOneOf(action, ['click', 'check']);
}

async function recordedScopeLocator(page: Page, root: Frame, target: Wanted): Promise<Locator | null> {
  if (!target.scope) return null;
  const { selectors = [], label } = target.scope;
  const own = plain(target.label ?? '');
  // The control itself may show only under the pointer.
  const restOf = (row: string) => plain(plain(row).replace(own, ''));
  const rows = root.locator('li, tr, [role="listitem"], [role="row"]');
  const labelsOfRows = () => rows.evaluateAll(firstLabels, MOST_LABELS).catch(() => []);
  if (label && belongsToRow(target)) {
    const same = (await labelsOfRows()).filter((one) => restOf(one) === restOf(label));
    // An older entry may stand in its place by now.
    if (same.length > 1) return null;
  }
  // All that the row says may be the element itself. A link is taken by its place, as in a list of news.
  const isAllOfRow =
    Boolean(own) && own === plain(label ?? '') && target.action === 'click' && target.role !== 'link';
  const isSameRow = async (row: Locator, place: number) => {
    if (isAllOfRow) return (await labelOf(row, true)) === own;
    if (!label || !belongsToRow(target) || selectors[place]?.includes('#')) return true;
    const now = await labelOf(row, true);
    // A menu may have been open.
    return restOf(now) === restOf(label) || now === own;
  };
  const recorded = await firstVisibleRecordedLocator(
    page,
    selectors.map((one) => root.locator(one)),
    isSameRow,
  );
  if (recorded || !label) return recorded;

  const labels = await labelsOfRows();
  const moved = labels.findIndex((one) => (isAllOfRow ? plain(one) === own : restOf(one) === restOf(label)));
  if (moved >= 0) return rows.nth(moved);
  if (belongsToRow(target)) {
    const hasChanged = (one: string) => saysSame(restOf(one), restOf(label), target.enters);
    const hasOtherCount = (one: string) => saysSameButCounts(restOf(one), restOf(label), labels.map(plain));
    for (const isIt of [hasChanged, hasOtherCount])
      if (labels.filter(isIt).length === 1) return rows.nth(labels.findIndex(isIt));
  }

  const role = normalizedRecordedRole(target.scope.role);
  const text = root.getByText(label, { exact: true });
  // The text is that of something inside the row, beside which the control stands.
  const row = text.locator(
    'xpath=ancestor-or-self::*[self::li or self::tr or self::article or self::fieldset][1]',
  );
  for (const named of [role && root.getByRole(role, { name: label, exact: true }), row, text]) {
    if (named && (await countOf(named))) return named.first();
  }
  return null;
}

/** The first visible match that is in view, else the first visible one. */
async function firstVisibleRecordedLocator(
  page: Page,
  groups: readonly Locator[],
  isMeant: (match: Locator, group: number) => Promise<boolean> = async () => true,
) {
  const viewport = page.viewportSize();
  let outOfView: Locator | null = null;
  for (const [place, group] of groups.entries()) {
    const count = Math.min(await countOf(group), MOST_MATCHES);
    for (let index = 0; index < count; index++) {
      const match = group.nth(index);
      if (!(await isVisible(match)) || !(await isMeant(match, place))) continue;
      if (!viewport) return match;
      const box = await match.boundingBox(READ).catch(() => null);
      const isInView =
        box &&
        box.x < viewport.width &&
        box.y < viewport.height &&
        box.x + box.width > 0 &&
        box.y + box.height > 0;
      if (isInView) return match;
      outOfView ??= match;
    }
  }
  return outOfView;
}

/** All visible elements of a role whose label fits. */
async function allLabelled(root: Root, role: Role, fits: (label: string) => boolean): Promise<Locator[]> {
  const all = root.getByRole(role);
  const labels = await all.evaluateAll(firstLabels, MOST_LABELS).catch(() => []);
  const fitting = [...labels.keys()].filter((place) => fits(normalizedRecordedControlLabel(labels[place])));
  const visible = await Promise.all(fitting.map((place) => isVisible(all.nth(place))));
  return fitting.filter((_, place) => visible[place]).map((place) => all.nth(place));
}

const countOf = (locator: Locator) => locator.count().catch(() => 0);
const isVisible = (locator: Locator) => locator.isVisible().catch(() => false);
