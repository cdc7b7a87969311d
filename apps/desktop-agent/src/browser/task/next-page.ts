import type { Page } from 'playwright-core';
import type { ToolArguments } from '#shared/browser/tool-arguments.ts';
import { isSameSite } from '#shared/web/registrable-site.ts';
import { currentBrowserExecutionOwner } from '../execution-owner.ts';
import { findNode, withoutMarks } from '../session/snapshot-text.ts';
import { type FieldState, type FieldStateEntry, holdsText } from '../targets/field-state.ts';
import { leftFields } from './commitment.ts';
import type { Step } from './execute.ts';
import { deedsOfPerson } from './own-words.ts';
import type { BrowserRun, Observation, RunState, SentPage } from './run-state.ts';

const NEXT =
  /^(?:next(?: (?:step|page))?|weiter|nächster schritt|suivant|étape suivante|siguiente|avanti|seguinte|próximo|volgende|nästa|næste|neste|dalej|další|seuraava|далее|次へ|下一步)$/i;
/** Names of a button that leads to the next page. Some sites call the one so that ends it all. */
const CONTINUE =
  /^(?:continue|proceed|fortfahren|continuer|continuar|continua|doorgaan|fortsätt|fortsæt|fortsett|kontynuuj|pokračovat|jatka)$/i;
const BACK =
  /^(?:(?:go )?back|previous(?: (?:step|page))?|zurück|retour|précédent|atrás|anterior|indietro|voltar|terug|vorige|tillbaka|tilbage|tilbake|wstecz|zpět|takaisin|назад|戻る|上一步)$/i;
const STEP =
  /\b(?:step|schritt|étape|paso|passo|passaggio|stap|steg|trin|krok|vaihe)\s*(\d+)\s*(?:\/|of|von|sur|de|di|van|av|af|z)\s*(\d+)/i;

/**
 * Whether a press only leads to the next page of a form, whose last page asks the person for all of it, or back to the one
 * before. Only where they want it sent, and only by what the page tells everybody: a button that says so, and for the next
 * page that this is not the last step.
 */
export function leadsOn({ task, page, observation }: BrowserRun, args: ToolArguments): boolean {
  const { snapshot, forms } = observation;
  const name = pressedName(observation, args);
  const [, step, last] = STEP.exec(snapshot) ?? [];
  const form = forms.find(({ references }) => references.includes(args.target ?? ''));
  const host = (url: string) => URL.parse(url)?.hostname ?? '';
  if (!task.requiresCommit || !form || !isSameSite(host(form.action), host(page.url()))) return false;
  if (BACK.test(name)) return Boolean(step) || task.sentBefore.some((part) => part.saysNext);
  return step ? Number(step) < Number(last) && (NEXT.test(name) || CONTINUE.test(name)) : NEXT.test(name);
}

const pressedName = ({ snapshot }: Observation, { target, text }: ToolArguments): string =>
  (text ?? findNode(snapshot, target)?.text ?? '').replace(/[^\p{L}\s]/gu, '').trim();

/** Whether a press is called as if it led on, whatever it does. */
export function saysNext({ observation }: BrowserRun, args: ToolArguments): boolean {
  const name = pressedName(observation, args);
  return NEXT.test(name) || CONTINUE.test(name);
}

/**
 * Keeps what a part of a form holds as it is left, for the approval of the last one. One that stood there again, refused
 * by the site or gone back to, is left once more: what it held before is no longer sent.
 */
export function noteLeft(
  { task, ownTexts, observation }: Pick<BrowserRun, 'task' | 'ownTexts'> & { observation: SeenFields },
  { ownFields, ...left }: Pick<SentPage, 'fields' | 'isSent' | 'saysNext'> & { ownFields: FieldState },
): void {
  if (left.fields.length === 0) return;
  const { document, snapshot } = observation;
  const written = ownFields.filter(
    (field) => holdsText(field) && (field.changedByPerson || ownTexts.has(firstTargetOf(field))),
  );
  const [texts, choices] = [written, ownFields.filter((field) => !holdsText(field))].map((fields) =>
    fields.filter((field) => answerOf(field)),
  );
  // Others may have chosen the same, but have hardly written the same.
  const answers = new Map(
    (texts!.length > 0 ? texts! : choices!).map((field) => [firstTargetOf(field), answerOf(field)]),
  );
  const places = new Set(ownFields.map(firstTargetOf));
  const isLeftAgain = (earlier: SentPage) =>
    earlier.isShown &&
    earlier.document === document &&
    isMost(earlier.places.intersection(places).size, earlier.places.size);
  const others = task.sentBefore.filter((earlier) => !isLeftAgain(earlier));
  const looks = withoutMarks(snapshot);
  const leftAt = Date.now();
  const part = { ...left, document, places, looks, answers, leftAt, isShown: true, stays: false };
  task.sentBefore.splice(0, Number.POSITIVE_INFINITY, ...others, part);
}

/** Notes which parts the person may have gone back to, changed, and left by a press of their own. */
export async function notePartsOfPerson(run: BrowserRun): Promise<void> {
  for (const part of run.task.sentBefore)
    if (isOutOfSight(run, part) && (await hasPersonGoneOn(run, part.leftAt))) part.isTheirs = true;
}

/** Whether they may have done so since then with any part. */
export const hasChangedParts = async (run: BrowserRun, since: number): Promise<boolean> =>
  run.task.sentBefore.some((part) => isOutOfSight(run, part)) && (await hasPersonGoneOn(run, since));

/** Whether a part is still to be sent, though the page no longer shows it. */
function isOutOfSight({ observation }: BrowserRun, { isSent, isShown, document }: SentPage): boolean {
  // A form may draw its next part without a new page, though its button says that it sends the one before.
  const isLoadedAway = isSent && document !== observation.document;
  return !isLoadedAway && !isShown;
}

/** Whether they have written or chosen something since then, and gone on from there by a press. */
async function hasPersonGoneOn(run: BrowserRun, since: number): Promise<boolean> {
  const frames = await deedsOfPerson(run, since);
  return frames.some((deeds) => {
    const written = deeds.findIndex(({ isPress }) => !isPress);
    return written >= 0 && deeds.slice(written).some(({ isPress }) => isPress);
  });
}

/** What of an observation tells which part of a form it shows. */
type SeenFields = Pick<Observation, 'document' | 'snapshot' | 'fieldState'>;

const firstTargetOf = ({ target, firstTarget = target }: FieldStateEntry) => firstTarget;

const answerOf = ({ type = '', checked, value }: FieldStateEntry): string =>
  ['checkbox', 'radio'].includes(type) ? (checked ? 'Yes' : '') : value;

interface Unfinished extends Pick<Observation, 'document'> {
  readonly taskId: string | undefined;
  readonly parts: readonly SentPage[];
}

/**
 * The parts of a form that the person may still go on with in other words, such as with another address once the site has
 * refused the first.
 */
const unfinished = new WeakMap<Page, Unfinished>();

export function keepParts({ page, task, observation: { document } }: RunState): void {
  const taskId = currentBrowserExecutionOwner()?.taskId;
  // Where an application shows one thing after the other, only such a press tells that they belong together.
  const parts = task.sentBefore.filter(({ isSent, saysNext }) => isSent || saysNext);
  if (document) unfinished.set(page, { document, taskId, parts });
}

export const forgetParts = (page: Page): unknown => unfinished.delete(page);

/**
 * Brings back what was filled in on earlier pages of a form. Without that the next approval would leave out
 * what these have taken along.
 */
export function recallParts({ page, task, observation }: BrowserRun): void {
  const { document, taskId, parts = [] } = unfinished.get(page) ?? {};
  const isSame = document === observation.document && taskId === currentBrowserExecutionOwner()?.taskId;
  if (isSame && task.journal.length === 0) task.sentBefore.push(...parts);
}

/**
 * What was filled in before and goes along with a step: on earlier pages of a form, and on its other tabs. What still stands
 * there is told as it is now.
 */
export function filledBefore(
  { task, ownTexts, observation: { document } }: BrowserRun,
  step: Step,
  seen: Parameters<typeof leftFields>[1],
): SentPage['fields'] {
  const parts = task.sentBefore.filter((part) => part.isSent || part.document === document);
  // One that the person has changed, and the task has gone through again since, is told by what that has left.
  const isLeftAnew = (part: SentPage) =>
    part.isTheirs === true &&
    part.fields.every(({ label }) =>
      parts.some(
        ({ leftAt, fields }) => leftAt > part.leftAt && fields.some((field) => field.label === label),
      ),
    );
  const gone = parts.filter((part) => !part.isShown && !isLeftAnew(part));
  const left = leftFields(step, seen, parts.length > 0 ? ownTexts : new Set());
  // The same fields may have been filled in for somebody else since.
  const isOld = (part: SentPage, { label, value }: SentPage['fields'][number]) =>
    part.document === document &&
    left.some(
      (field) =>
        part.answers.get(field.reference) !== OTHERS &&
        part.places.has(field.reference) &&
        (field.label === label ||
          (field.value === value && !part.fields.some((one) => one.label === field.label))),
    );
  return [
    ...left.map(({ label, value }) => ({ label, value })),
    ...gone.flatMap((part) => (part.isTheirs ? [] : part.fields.filter((field) => !isOld(part, field)))),
    ...(gone.some(({ isTheirs }) => isTheirs) ? [CHANGED_BY_PERSON] : []),
  ];
}

/** What stands for the earlier steps once the person has changed them. */
const CHANGED_BY_PERSON = { label: 'Earlier steps', value: 'Sent as you have left them yourself' };

/** Stands for an answer that no field holds. */
const OTHERS = '\0';

/**
 * Notes that fields were answered anew. They no longer tell whether a part of the form still stands there.
 * What a choice takes away, such as the address of a delivery, wasn't left: it is no longer sent.
 */
export function noteAnswered(
  { task, observation }: Pick<BrowserRun, 'task'> & { observation: SeenFields },
  targets: readonly string[],
  onlyFillsIn: boolean,
): void {
  for (const part of task.sentBefore) part.stays = onlyFillsIn && part.isShown;
  const choices = observation.fieldState.filter((field) => !holdsText(field)).map(firstTargetOf);
  // Who chooses one thing may choose another one off.
  const answered = targets.some((target) => choices.includes(target)) ? [...targets, ...choices] : targets;
  for (const { document, answers, isShown } of task.sentBefore)
    if (document === observation.document)
      for (const target of answered) {
        if (isShown) answers.delete(target);
        // The same fields are now for somebody else, whose answers may be the same.
        else if (answers.has(target)) answers.set(target, OTHERS);
      }
}

/**
 * Looks which parts of a form stand on the page, with most of what was answered in them. The same fields may as well be
 * there for somebody else, such as the next traveller.
 */
export function findShownParts(sentBefore: readonly SentPage[], before: SeenFields, now: SeenFields): void {
  const fields = new Map(now.fieldState.map((field) => [firstTargetOf(field), field]));
  const known = new Set(before.fieldState.map(firstTargetOf));
  for (const part of sentBefore) {
    // In another document this shows only before anything is written there.
    if (part.document !== now.document && before.document === now.document) continue;
    const isHere = part.document === now.document;
    const { places, answers } = part;
    const there = places.intersection(fields);
    if (part.stays && isHere && there.size > 0) {
      part.places = there;
      for (const place of answers.keys()) if (!there.has(place)) answers.delete(place);
      continue;
    }
    const isThere = isHere && isMost(there.size, places.size);
    const standing = [...answers].filter(([place, answer]) => stillHolds(fields.get(place), answer));
    // A "Next" may also turn the pages of a calendar.
    part.isShown = isThere && (answers.size === 0 || isMost(standing.length, answers.size));
    if (part.isShown) continue;
    const made = now.fieldState.filter((field) => !isHere || !known.has(firstTargetOf(field)));
    part.isShown = findAgain(part, made, now);
  }
}

const isMost = (count: number, all: number): boolean => count > all / 2;

/**
 * Whether a field still holds an answer. Buttons of an editor change its text, too: they part it into lines,
 * or put something in. Who chooses what a field suggests completes it.
 */
function stillHolds(field: FieldStateEntry | undefined, answer: string): boolean {
  if (!field) return false;
  const [now, then] = [answerOf(field), answer].map((text) => text.replace(/\s+/g, ''));
  const isEditor = field.control === 'contenteditable' || field.control === 'textarea';
  const isCompleted = then !== '' && now!.toLowerCase().startsWith(then!.toLowerCase());
  return (
    now === then || isCompleted || (isEditor && now !== '' && (now!.includes(then!) || then!.includes(now!)))
  );
}

/**
 * Finds a part of a form in new fields, as it was left. Many pages draw one anew that they refuse or that is gone back
 * to.
 */
function findAgain(part: SentPage, made: FieldState, { document, snapshot }: SeenFields): boolean {
  const texts = made.filter(holdsText);
  const found = [...part.answers].flatMap(([, answer]) => {
    const field = texts.find(({ value }) => value === answer);
    return field ? [[firstTargetOf(field), answer] as const] : [];
  });
  const isSame = made.length > 0 && part.looks === withoutMarks(snapshot);
  if (!isSame && !isMost(found.length, part.answers.size)) return false;
  part.document = document;
  part.places = new Set(isSame ? made.map(firstTargetOf) : found.map(([place]) => place));
  part.answers.clear();
  for (const [place, answer] of found) part.answers.set(place, answer);
  return true;
}
