import type { ToolArguments } from '#shared/browser/tool-arguments.ts';
import { isSameSite } from '#shared/web/registrable-site.ts';
import { findNode } from '../session/snapshot-text.ts';
import { holdsText } from '../targets/field-state.ts';
import type { BrowserRun, SentPage } from './run-state.ts';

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
export function leadsOn({ task, page, observation }: BrowserRun, { target, text }: ToolArguments): boolean {
  const { snapshot, forms } = observation;
  const name = (text ?? findNode(snapshot, target)?.text ?? '').replace(/[^\p{L}\s]/gu, '').trim();
  const [, step, last] = STEP.exec(snapshot) ?? [];
  const form = forms.find(({ references }) => references.includes(target ?? ''));
  const host = (url: string) => URL.parse(url)?.hostname ?? '';
  if (!task.requiresCommit || !form || !isSameSite(host(form.action), host(page.url()))) return false;
  return step ? Number(step) < Number(last) && (NEXT.test(name) || CONTINUE.test(name)) : NEXT.test(name);
}

/**
 * Keeps what a part of a form holds as it is left, for the approval of the last one. Refused by the site, or gone back to,
 * it is left once more: what it held before is no longer sent.
 */
export function noteLeft({ task, ownTexts }: Pick<BrowserRun, 'task' | 'ownTexts'>, left: SentPage): void {
  if (left.fields.length === 0) return;
  const texts = ({ fieldState }: SentPage) => fieldState.filter((field) => holdsText(field) && field.value);
  // What was typed anew may be for somebody else, such as the next traveller.
  const isSame = (earlier: SentPage) =>
    earlier.fields.every(({ label }) => left.fields.some((field) => field.label === label)) &&
    texts(left).some(({ target, firstTarget = target, value }) => {
      const stays = (was: { target: string }) => earlier.document === left.document && was.target === target;
      return texts(earlier).some((was) => was.value === value && (stays(was) || !ownTexts.has(firstTarget)));
    });
  const before = task.sentBefore.findIndex(isSame);
  if (before < 0) task.sentBefore.push(left);
  else task.sentBefore[before] = left;
}
