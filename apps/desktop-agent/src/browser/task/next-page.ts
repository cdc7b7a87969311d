import type { Page } from 'playwright-core';
import type { ToolArguments } from '#shared/browser/tool-arguments.ts';
import { isSameSite } from '#shared/web/registrable-site.ts';
import { currentBrowserExecutionOwner } from '../execution-owner.ts';
import { findNode } from '../session/snapshot-text.ts';
import { type FieldState, type FieldStateEntry, holdsText } from '../targets/field-state.ts';
import type { BrowserRun, Observation, RunState, SentPage } from './run-state.ts';

const NEXT =
  /^(?:next(?: (?:step|page))?|weiter|nächster schritt|suivant|étape suivante|siguiente|avanti|seguinte|próximo|volgende|nästa|næste|neste|dalej|další|seuraava|далее|次へ|下一步)$/i;
/** Some sites call the button so that ends it all. */
const CONTINUE =
  /^(?:continue|proceed|fortfahren|continuer|continuar|continua|doorgaan|fortsätt|fortsæt|fortsett|kontynuuj|pokračovat|jatka)$/i;
const STEP =
  /\b(?:step|schritt|étape|paso|passo|passaggio|stap|steg|trin|krok|vaihe)\s*(\d+)\s*(?:\/|of|von|sur|de|di|van|av|af|z)\s*(\d+)/i;

/**
 * Whether a press only leads to the next page of a form, whose last page asks the person for all of it. Only where they
 * want it sent, and only by what the page tells everybody: a button that says so, before the last step.
 */
export function leadsOn({ task, page, observation }: BrowserRun, args: ToolArguments): boolean {
  const { snapshot, forms } = observation;
  const name = pressedName(observation, args);
  const [, step, last] = STEP.exec(snapshot) ?? [];
  const form = forms.find(({ references }) => references.includes(args.target ?? ''));
  const host = (url: string) => URL.parse(url)?.hostname ?? '';
  if (!task.requiresCommit || !form || !isSameSite(host(form.action), host(page.url()))) return false;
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
  { task, ownTexts }: Pick<BrowserRun, 'task' | 'ownTexts'>,
  left: Omit<SentPage, 'texts' | 'isShown'>,
): void {
  if (left.fields.length === 0) return;
  const written = left.fieldState.filter((field) => {
    const { target, firstTarget = target, value, changedByPerson } = field;
    return holdsText(field) && value && (changedByPerson || ownTexts.has(firstTarget));
  });
  const texts = new Map(written.map(({ target, firstTarget = target, value }) => [firstTarget, value]));
  const isLeftAgain = ({ isShown, fields }: SentPage) =>
    isShown && fields.every(({ label }) => left.fields.some((field) => field.label === label));
  const others = task.sentBefore.filter((earlier) => !isLeftAgain(earlier));
  task.sentBefore.splice(0, Number.POSITIVE_INFINITY, ...others, { ...left, texts, isShown: true });
}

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

/** Without them the next approval would leave out what the parts before have taken along. */
export function recallParts({ page, task, observation }: BrowserRun): void {
  const { document, taskId, parts = [] } = unfinished.get(page) ?? {};
  const isSame = document === observation.document && taskId === currentBrowserExecutionOwner()?.taskId;
  if (isSame && task.journal.length === 0) task.sentBefore.push(...parts);
}

/** What is written anew no longer tells whether a part of the form still stands there. */
export function noteWritten({ task, observation }: BrowserRun, targets: readonly string[]): void {
  for (const { document, texts } of task.sentBefore)
    if (document === observation.document) for (const target of targets) texts.delete(target);
}

/**
 * Looks which parts of a form stand on the page, with most of what was written in them. The same fields may as well be
 * there for somebody else, such as the next traveller.
 */
export function findShownParts(sentBefore: readonly SentPage[], before: Observation, now: Observation): void {
  const textOf = textsByTarget(now);
  const known = textsByTarget(before);
  const made = now.fieldState.filter((field) => holdsText(field) && !known.has(firstTargetOf(field)));
  const values = new Set(now.fieldState.filter(holdsText).map(({ value }) => value));
  for (const part of sentBefore) {
    const isHere = part.document === now.document;
    // In another document this shows only before anything is written there.
    if (!isHere && before.document === now.document) continue;
    if (isHere && ![...part.texts.keys()].some((target) => textOf.has(target))) findAgain(part, made);
    const texts = [...part.texts].filter(([target]) => !isHere || textOf.has(target));
    const standing = texts.filter(([target, text]) =>
      isHere ? textOf.get(target) === text : values.has(text),
    );
    if (texts.length > 0) part.isShown = standing.length > texts.length / 2;
    // A "Next" may also turn the pages of a calendar.
    else part.isShown &&= isHere && part.fieldState.some(({ target }) => textOf.has(target));
  }
}

const firstTargetOf = ({ target, firstTarget = target }: FieldStateEntry) => firstTarget;

const textsByTarget = ({ fieldState }: Observation): ReadonlyMap<string, string> =>
  new Map(fieldState.map((field) => [firstTargetOf(field), field.value]));

/**
 * Finds the texts of a form in its new fields. Many scripts draw a part that they refuse anew, with what was written
 * there.
 */
function findAgain({ texts }: SentPage, made: FieldState): void {
  const found = [...texts.values()].flatMap((text) => {
    const field = made.find(({ value }) => value === text);
    return field ? [[firstTargetOf(field), text] as const] : [];
  });
  if (found.length <= texts.size / 2) return;
  texts.clear();
  for (const [target, text] of found) texts.set(target, text);
}
