// Texts that can only be written once a step has read what they are about.
import { textOf } from '#shared/checks.ts';
import { ANSWER, BROWSE, READ_PAGE } from '../actions.ts';
import { withKnownNames } from '../step-inputs.ts';
import { isGuessedMember, isOutputAlone, refersToStep, stepId } from './connect-steps.ts';
import { type Facts, mayAnswer } from './facts.ts';
import { tasksGoneOnWith, waitingOfKind } from './gone-on-with.ts';
import { effectOf, type Plan, type Step } from './plan.ts';
import { planOf, waitingList } from './waiting.ts';

/**
 * "Write a card and save it": small models plan both, and forget to say that the file holds what was written. One that
 * waits keeps its text.
 */
export function withLastResultSaved(steps: readonly Step[], plan: Plan, facts: Facts): readonly Step[] {
  if (tasksGoneOnWith(plan, facts).length > 0) return steps;
  return steps.map((step, at) => {
    const before = steps[at - 1];
    const isLeftOut =
      step.action === 'create_workspace_file' && !step.input?.content && (step.needs ?? []).length === 0;
    if (!isLeftOut || !before || !['none', 'read'].includes(effectOf(before))) return step;
    const content = `$steps.${before.id ?? stepId(at - 1)}.output.message`;
    return { ...step, input: { ...step.input, content } };
  });
}

/**
 * The steps with what the person wants of a page written out of it. "Save the prices from this page in prices.csv" makes
 * small models put the whole page there.
 */
export function withPartOfPage(steps: readonly Step[], { message }: Facts): readonly Step[] {
  const file = steps.at(-1);
  const { path, content } = file?.input ?? {};
  const words = textOf(message);
  const isPart = /\.[ct]sv$/i.test(textOf(path)) || (PART_OF_PAGE.test(words) && !WHOLE_PAGE.test(words));
  if (file?.action !== 'create_workspace_file' || !isPart) return steps;
  const page = pagesAmong(steps).find(([id, at]) =>
    isOutputAlone(textOf(content), [id, stepId(at), String(at + 1)]),
  );
  if (!page) return steps;
  const description = `Write what ${textOf(path)} is to hold, and nothing else. The person said: ${words}`;
  const writer: Step = { id: 'part', action: ANSWER, input: { description }, needs: [page[0]] };
  const input = { ...file.input, content: '$steps.part.output.message' };
  return [...steps.slice(0, -1), writer, { ...file, input, needs: ['part'] }];
}

const PART_OF_PAGE =
  /(?<!\p{L})(?:from|on|off|of|von|aus|auf) (?:this|the|that|dies\p{L}*|der) (?:web ?)?(?:page|site|seite)(?!\p{L})/iu;

const WHOLE_PAGE =
  /(?<!\p{L})(?:all|complete|contents?|copy|entire|everything|full|text|whole|alles|ganze[ns]?|inhalt|kopie)(?!\p{L})/iu;

/**
 * The steps with each text written by who has read what it is about. Small models write "Opening hours: 9:00 - 17:00" out
 * of a page before anybody has looked at it: no plan ever sees the page.
 */
export function withUnreadWritten(steps: readonly Step[], plan: Plan, facts: Facts): readonly Step[] {
  const message = textOf(facts.message);
  const isOfWhatIsOpen = !mayAnswer(facts) && NAMES_WHAT_IS_OPEN.test(message);
  const needed = steps.flatMap(({ needs = [] }) => needs);
  // Others may need a step by its place, which changes.
  const nameOf = ({ id }: Step, at: number) =>
    id ?? (needed.includes(String(at + 1)) ? String(at + 1) : stepId(at));
  const written = steps.flatMap((step, at): Step[] => {
    const id = nameOf(step, at);
    const member = step.action === 'create_workspace_file' ? 'content' : 'body';
    const text = member === 'content' || step.action === 'send_email' ? textOf(step.input?.[member]) : '';
    const readers = steps
      .slice(0, at)
      .filter(({ action, changes }) => action === READ_PAGE || (action === BROWSE && !changes));
    const mostWords = member === 'content' ? 0 : WORDS_OF_COURTESY;
    if (!(isOfWhatIsOpen || readers.length > 0) || !isMadeUp(text, mostWords, facts))
      return [{ ...step, id }];
    const waiting = textOf(waitingOfKind(step.action, plan, facts)?.[member]);
    const what = member === 'content' ? `what ${textOf(step.input?.path)} is to hold` : 'the letter';
    const order = `Write ${what}, and nothing else. The person said: ${message}`;
    const writer = `${id}-text`;
    return [
      {
        id: writer,
        action: ANSWER,
        input: { description: waiting ? `${order}\n\nSo far it is:\n${waiting}` : order },
        needs: readers.map((reader) => nameOf(reader, steps.indexOf(reader))),
      },
      {
        ...step,
        id,
        input: { ...step.input, [member]: `$steps.${writer}.output.message` },
        needs: [...(step.needs ?? []), writer],
      },
    ];
  });
  return written.length > steps.length ? written : steps;
}

/** Whether a text says what nobody has told: a number, or more words than these. */
function isMadeUp(text: string, mostWords: number, facts: Facts): boolean {
  if (refersToStep(text)) return false;
  const { actionCatalog: _, ...others } = facts;
  const told = JSON.stringify(others).toLowerCase();
  const isNew = (word: string) => !told.includes(word.toLowerCase());
  const numbers = text.match(/\d+(?:[.,:]\d+)*/g) ?? [];
  return numbers.some(isNew) || (text.match(/\p{L}{3,}/gu) ?? []).filter(isNew).length > mostWords;
}

/** "Hi Ana, here is the page that I told you about. Best wishes" */
const WORDS_OF_COURTESY = 12;

const NAMES_WHAT_IS_OPEN =
  /(?<!\p{L})(?:this|the|that|open|current|attached|dies\p{L}*|de[rmn]|das|die|angehängt\p{L}*) (?:web ?)?(?:page|site|article|screen|attachment|document|pdf|photo|picture|image|(?:web)?seite|artikel|bild(?:schirm)?|anhang|dokument)(?!\p{L})/iu;

/** Puts before each step whose text has this gap another one, which writes that text. */
export function withGapsFilled({ steps = [] }: Plan, gap: string): Step[] {
  return steps.flatMap((step, index) => {
    const known = withKnownNames(step).input ?? {};
    const whole = Object.entries(known).find(([, value]) => textOf(value).trim() === gap);
    if (whole && VARIABLE.test(gap)) return withVariableWritten(step, index, whole[0], gap);
    return index > 0 && step.action === 'send_email'
      ? withLetterWritten(step, steps.slice(0, index), gap)
      : step;
  });
}

/** For an input that is nothing but the gap. */
function withVariableWritten(step: Step, index: number, name: string, gap: string): Step[] {
  const description = `Give the text that the person means, word for word, and nothing else. It was called "${gap.replace(/\W+/g, ' ').trim()}".`;
  const id = `text${index}`;
  const input = { ...withKnownNames(step).input, [name]: `$steps.${id}.output.message` };
  return [
    { id, action: ANSWER, input: { description } },
    { ...step, input, needs: [...(step.needs ?? []), id] },
  ];
}

/** For a letter with the gap in it: it is written once the steps before have read what belongs there. */
function withLetterWritten(step: Step, before: readonly Step[], gap: string): Step[] {
  const { subject, ...texts } = withKnownNames(step).input ?? {};
  // "New bug: {{bug.key}}": its letter tells which.
  const bare = textOf(subject)
    .replaceAll(gap, '')
    .replace(/[\s:–—-]+$/, '');
  const input = { ...texts, subject: bare || subject };
  const text = Object.entries(texts).find(([, value]) => textOf(value).includes(gap));
  if (!text) return [{ ...step, input }];
  const [name, letter] = text;
  const [, detail = '…'] = /\.output\.(?!message)([\w-]+)/.exec(gap) ?? [];
  const told = gap.includes('.output') ? textOf(letter).replaceAll(gap, `[${detail}]`) : textOf(letter);
  const description = `Write this letter with its gaps filled in. Give only the letter.\n\n${told.replace(/\{\{|\}\}/g, '"')}`;
  const pages = pagesAmong(before).map(([id]) => id);
  // Who refers to a step often leaves out that it is needed.
  const needs = [...new Set([...(step.needs ?? before.map(({ id }, at) => id ?? stepId(at))), ...pages])];
  const writer: Step = { id: 'letter', action: ANSWER, input: { description }, needs };
  return [
    writer,
    { ...step, input: { ...input, [name]: '$steps.letter.output.message' }, needs: ['letter'] },
  ];
}

/** "$previous_answer", for what the conversation has. */
const VARIABLE = /^(?:\$|\$\{|\{\{\s*\$?)([a-z][\w-]*)\s*\}{0,2}$/i;

const pagesAmong = (steps: readonly Step[]) =>
  steps.flatMap(({ action, id }, at) => (action === READ_PAGE ? [[id ?? stepId(at), at] as const] : []));

/** A gap that small models leave in a text for what they should have read: "[Opening hours]", "{{price}}". */
export function gapIn(
  { action, input = {} }: Step,
  steps: readonly Step[],
  facts: Facts,
): string | undefined {
  const message = textOf(facts.message);
  const ids = [...steps.map(({ id }) => id), ...waitingList(facts).flatMap((task) => planOf(task).finished)];
  const isStep = (name: string) => /^(?:steps?|\d+)/.test(name) || ids.includes(name);
  const whole = textOf(action === 'send_email' ? input.body : input.content).trim();
  const [, variable] = VARIABLE.exec(whole) ?? [];
  if (variable && !isStep(variable) && !message.includes(whole)) return whole;
  if (action === 'send_email') {
    const body = textOf(input.body);
    const open = [...body.matchAll(/\{\{\s*\$?([\w-]+)[^}\n]*\}\}/g)].find(([, name = '']) => !isStep(name));
    if (open && !message.includes(open[0])) return open[0];
    const part = pageWithin(body, steps) ?? detailWithin(`${textOf(input.subject)}\n${body}`, steps);
    if (part) return part;
  }
  // A file may have lines such as "[Chorus]". Beside a step that reads something, "[price]" is one, too.
  const form =
    action === 'create_workspace_file'
      ? /^\s*\[[^\]\n]{4,}\]\s*$/
      : steps.length > 1
        ? /\[\p{L}[^\]\n]{3,}\](?![(:[])/gu
        : /\[\p{Lu}[^\]\n]{3,}\](?![(:[])/gu;
  const gaps = textOf(action === 'send_email' ? input.body : input.content).match(form) ?? [];
  // The name under a letter is taken off later.
  return gaps.find((gap) => !/name|nom/i.test(gap) && !message.includes(gap));
}

/** "They are open $steps.page.output.message": what stands for a page that is read, amid a sentence. */
function pageWithin(body: string, steps: readonly Step[]): string | undefined {
  const names = pagesAmong(steps).flatMap(([id, at]) => [RegExp.escape(id), stepId(at), String(at + 1)]);
  if (names.length === 0) return undefined;
  const page = new RegExp(
    `(?:\\$|\\{\\{\\s*)\\$?(?:steps?\\.)?(?:${names.join('|')})\\.output\\b(?:\\.\\w+)*(?:\\s*\\}\\})?`,
  );
  const line = body.split('\n').find((one) => page.test(one) && /\p{L}/u.test(one.replace(page, '')));
  return line && page.exec(line)?.[0];
}

/** "I filed {{bug.key}}": the step before it tells that only in its message, which would stand there as a whole. */
function detailWithin(body: string, steps: readonly Step[]): string | undefined {
  const form =
    /(?:\{\{\s*\$?|\$\{\s*|\$(?=steps?\.))(?:steps?\.)?([\w-]+)(?:\.output)?((?:\.[\w-]+|\[\d+\])+)(?:\s*\}\}?)?/g;
  const isFound = (name: string) =>
    steps.some(({ action, id }, at) => action !== ANSWER && name === (id ?? stepId(at)));
  return [...body.matchAll(form)].find(
    ([, name = '', path = '']) => isFound(name) && isGuessedMember(path),
  )?.[0];
}
