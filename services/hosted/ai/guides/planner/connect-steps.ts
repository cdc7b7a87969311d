// How the steps of a plan refer to each other, however the model pointed to the texts of earlier ones.

import { isRecord, type JsonRecord, membersOf } from '#shared/checks.ts';
import { GIVEN_BY_STEPS } from '#shared/tasks/step-output.ts';
import { referencedTaskPlanStepIds } from '#shared/tasks/task-plan-references.ts';
import type { ActionId, RequiredFields } from '#shared/turns/action-definitions.ts';
import { UnfitReply } from '../guide.ts';
import { SOURCE, type StepInput, type WrittenStep } from '../step-inputs.ts';

const WRITER = 'direct_answer' satisfies ActionId;
const FILE = 'create_workspace_file' satisfies ActionId;

/** Where the text goes that an earlier step has written. */
const TEXT_OF: Readonly<Record<string, string>> = {
  create_workspace_file: 'content',
  send_email: 'body',
} satisfies { readonly [Id in keyof RequiredFields]?: RequiredFields[Id] };

export const stepId = (index: number) => `step${index + 1}`;

/** What an earlier plan of the same task leaves to the new one. */
export interface EarlierPlan {
  /** Ids of its finished steps that gave a text. */
  readonly finished: readonly string[];
  /** How many steps were numbered. No new one may take the name of an old one. */
  readonly count: number;
}

/** The input of each step, with exact references to earlier ones, and the ids of the steps that it waits for. */
export function connectSteps(
  steps: readonly WrittenStep[],
  { finished, count }: EarlierPlan = { finished: [], count: 0 },
): { input: JsonRecord; dependsOn: string[] }[] {
  const places = placesOf(steps, finished);
  const known = new Set([...places.keys(), ...finished]);
  const isWriter = (place: number | undefined) => steps[place ?? -1]?.action === WRITER;
  /** What the files hold that the steps before it create. */
  const contents = new Map<number, string>();

  return steps.map(({ action, input: written = {}, needs = [] }, index) => {
    const given: JsonRecord = written;
    const unknown = needs.find((name) => !known.has(name));
    if (unknown !== undefined)
      throw new UnfitReply(`steps[${index}] needs "${unknown}", but no step has that id.`);
    const member = TEXT_OF[action] ?? '';
    const [writer, ...others] = needs.filter((name) => isWriter(places.get(name)));
    const lacksText = member && writer !== undefined && others.length === 0 && !given[member];
    const own = membersOf(connected({ ...given, ...(lacksText && { [member]: `{{${writer}}}` }) }, needs));
    const needed = needs.flatMap((name) => {
      const place = places.get(name);
      return place === undefined ? [] : [stepId(count + place)];
    });
    const input = { ...own, ...informed(action, own, needs) };
    if (action === FILE && typeof own.content === 'string') contents.set(index, own.content);
    return { input, dependsOn: [...new Set([...needed, ...referencedTaskPlanStepIds(input)])] };
  });

  /**
   * Adds to a step's description what it needs of others. The application tells it only what the steps of its
   * own plan gave. An answer gets all that was found.
   */
  function informed(action: string, input: StepInput, needs: readonly string[]): JsonRecord {
    const { description } = input;
    if (typeof description !== 'string' || action === WRITER) return {};
    const found = needs
      .filter((name) => !places.has(name))
      .map((name) => `$completedOutputs.${name}.message`)
      .filter((reference) => !JSON.stringify(input).includes(reference));
    return found.length > 0 ? { description: [description, GIVEN_BY_STEPS, ...found].join('\n\n') } : {};
  }

  function connected(value: unknown, needs: readonly string[], member = ''): unknown {
    if (Array.isArray(value)) return value.map((item) => connected(item, needs, member));
    if (isRecord(value)) {
      return Object.fromEntries(
        Object.entries(value).map(([name, inner]) => [name, connected(inner, needs, name)]),
      );
    }
    return typeof value === 'string' ? withReferences(value, needs, member) : value;
  }

  /**
   * A text with references as the application reads them. Models write `{{poem}}`, `${steps.poem.output}`,
   * `$poem.output.text` and more for what the step "poem" wrote.
   */
  function withReferences(text: string, needs: readonly string[], member: string): string {
    const names = [...known].sort((one, other) => other.length - one.length).map(RegExp.escape);
    const step = `(${names.join('|')})(?![\\w-])(?:\\.output\\b)?((?:\\.[\\w-]+|\\[\\d+\\])*)`;
    const inBraces = new RegExp(`(?:\\{\\{|\\$\\{)\\s*\\$?(?:steps?\\.)?${step}\\s*\\}\\}?`, 'g');
    const bare = new RegExp(`\\$(?=steps?\\.|(?:${names.join('|')})\\.output\\b)(?:steps?\\.)?${step}`, 'g');
    const alone = new RegExp(`^\\s*[<[{(]?\\$?(?:steps?\\.)?${step}[>\\]})]?\\s*$`);

    const refer = (_: string, name: string, path: string) => {
      const place = places.get(name);
      // "Created pancakes.txt" is what the step says to the person, and no mail.
      const content = HOLDS_TEXT.has(member) && /^(?:\.message)?$/.test(path) && contents.get(place ?? -1);
      if (content) return content;
      // Only a source may be a record. A file or a mail would hold its JSON.
      const isGuessed = place !== undefined && isGuessedMember(path);
      const part = isWriter(place) || isGuessed || (!path && member !== SOURCE) ? '.message' : path;
      return place === undefined
        ? `$completedOutputs.${name}${part}`
        : `$steps.${stepId(count + place)}.output${part}`;
    };
    const isNeeded = needs.includes(text) && HOLDS_TEXT.has(member);
    const isMeant = isNeeded || (alone.test(text) && MARKED.test(text));
    const result = isMeant
      ? text.replace(alone, refer)
      : text.replace(inBraces, (_, name, path) => `$steps.${name}.output${path}`).replace(bare, refer);
    const [, left, inner] = LEFT_OPEN.exec(result) ?? [];
    if (left ?? inner) {
      throw new UnfitReply(`An input refers to "${left ?? inner}", but no step has that id.`);
    }
    return result;
  }
}

/**
 * Whether a reference names a member that the model has guessed. Before a step has run, that can only guess
 * what its own output has, such as ".key", and its message tells that, too.
 */
export const isGuessedMember = (path: string): boolean =>
  /^\.(?!(?:message|answer|url|title|sources|text|content|metadata|output)(?![\w-]))/.test(path);

/** Whether a text has a gap for what a step gives, in any of the forms that models write. */
export const refersToStep = (text: string): boolean => /\$steps?\.|\{\{|\$\{/.test(text);

/** Whether a text is nothing but what one of these steps gives. */
export function isOutputAlone(text: string, names: readonly string[]): boolean {
  const step = names.map(RegExp.escape).join('|');
  return step !== '' && new RegExp(`^\\W*(?:steps?\\.)?(?:${step})(?:\\.output\\b[\\w.]*)?\\W*$`).test(text);
}

/**
 * Members where a step's text goes. Elsewhere a bare name is one of a file or a person: "poem.txt" is no
 * reference.
 */
const HOLDS_TEXT = new Set([...Object.values(TEXT_OF), SOURCE]);
const MARKED = /^\s*(?:[<[{($]|steps?\.)|\.output\b/;

/** A reference to a step that there is not. */
const LEFT_OPEN =
  /\$steps?\.(?!step\d+\.output\b)([^.\s]*)|(?:\{\{|\$\{|^\$(?!steps?\.))\s*\$?(?:steps?\.)?([\w-]+)\.output\b/;

/** The place of each step by the names that it goes by. Models name steps "1" or "Read page", or not at all. */
function placesOf(steps: readonly WrittenStep[], finished: readonly string[]): Map<string, number> {
  const places = new Map<string, number>();
  for (const [index, { id }] of steps.entries()) {
    if (!id) continue;
    if (places.has(id)) throw new UnfitReply(`Two steps have the id "${id}".`);
    places.set(id, index);
  }
  const needed = steps.flatMap(({ needs = [] }) => needs);
  for (const [index, { id }] of steps.entries()) {
    // Some count the steps that they need.
    const names = [stepId(index), ...needed.filter((name) => name === String(index + 1))];
    for (const name of names) {
      if (!id && !places.has(name) && !finished.includes(name)) places.set(name, index);
    }
  }
  return places;
}
