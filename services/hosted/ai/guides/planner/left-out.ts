// What the person asks for and a plan has forgotten.
import type { AnyFacts } from '#shared/ai/operations.ts';
import { textOf } from '#shared/checks.ts';
import { ACTION_GUIDES, type GuidedAction } from '../actions.ts';
import { ADDRESS, peopleIn, withPeople } from '../addresses.ts';
import { wantsOnlyWords } from '../claims.ts';
import { isSameKind, likeness } from '../same-thing.ts';
import type { StepInput } from '../step-inputs.ts';

/** Where an order begins: neither "don't mail", nor "the mail". */
const ORDERS =
  '(?<=^\\s*|[,;.:!?]\\s+|(?<!\\p{L})(?:and|then|please|also|(?:can|could) you|(?:want|like|need|have|forget) to|und|dann|bitte|auch)\\s+)';
const WRITE =
  '(?:add|(?:you )?forgot|e-?mail|message|write|send|forward|invite|tell|ask|remind|inform|notify|let|schedule|arrange|plan|book|set up|maile?|schreibe?|schicke?|sende?|lade?|sage?|informiere?|frage?|erinnere?)(?!\\p{L})';
/** Words behind which people are only written about: "Tell Ana that bob@a.test left". */
const ABOUT =
  '(?<!\\p{L})(?:that|about|from|of|if|whether|because|but|except|not|dass|über|von|ob|weil|außer|nicht)(?!\\p{L})';
/** "Ana <", "Ana (" or "Ana at ", before her address */
const CALLED = `(?:(?:(?!${ABOUT})[\\p{L} ]){1,30}(?:[<(]|(?<= )(?:at|unter) ))?`;
const AND = `(?:[,;&+\\s()>]|and|und|also|auch|plus|to|an)+${CALLED}`;
const ONE = `${ADDRESS}(?![.-]?[\\p{L}\\d]|['’]s)`;
const WRITTEN_TO = [
  new RegExp(
    `${ORDERS}${WRITE}(?:(?!${ABOUT})[^.!?\\n@]){1,60}?(?<![^\\s<(])(${ONE}(?:${AND}${ONE})*)`,
    'giu',
  ),
  // "Tell ana@a.test that I am late, and bob@a.test that I am ill"
  new RegExp(`(?:,|(?<!\\p{L})(?:and|und))\\s+${CALLED}(${ONE})[)>]?\\s+(?:that|dass)(?!\\p{L})`, 'giu'),
  // "At one, and ana@a.test should come too", but not "Tell bob@a.test that I am ill, and ana@a.test should come"
  new RegExp(
    `(?<!(?<!\\p{L})(?:that|dass)(?!\\p{L})(?:[^.!?\\n]|[.](?=\\S))*)(?:^|[,;.!?]|(?<!\\p{L})(?:and|und))\\s*${CALLED}(${ONE}(?:${AND}${ONE})*)[)>]?\\s+(?:too|as well|(?:should|must) (?:also )?(?:come|join|be there)|auch|soll(?:te)? (?:auch )?(?:kommen|dabei sein))(?!\\p{L})`,
    'giu',
  ),
  // "Make it Sunday, and also to bob@a.test", but not "Don't send it to ana@a.test and to bob@a.test"
  new RegExp(
    `(?<!(?:n['’]t|(?<!\\p{L})(?:that|not|except|without|dass|nicht|außer|ohne))(?!\\p{L})[^,;!?\\n]*)(?<!\\p{L})(?:and|also|und|auch) (?:to|an) ${CALLED}(${ONE}(?:${AND}${ONE})*)`,
    'giu',
  ),
];
/** "Mail Ana and Bob", whose addresses were told before. */
const TWO_NAMES =
  /(?<!\p{L})(?:[Ee]?-?[Mm]ail|[Ww]rite(?: to)?|[Ii]nvite|[Tt]ell|[Mm]aile?|[Ss]chreibe?|[Ll]ade?) (\p{Lu}\p{Ll}+) (?:and|und|&) (\p{Lu}\p{Ll}+)(?![\p{L}@.]\S)/gu;

const DEEDS: readonly (readonly [string, readonly GuidedAction[]])[] = [
  [
    '(?:e-?mail|maile?)(?!\\p{L}|\\s+(?:from|von|address|(?:it|them|this)(?! to(?!\\p{L}))))',
    ['send_email', 'send_email_batch'],
  ],
  ['invite(?!\\p{L})', ['send_calendar_invite', 'slack_user_invite', 'jira_user_invite']],
  [
    // "Write a note to Ana" is a mail.
    '(?:save|speichere?) (?:a|an|the|eine) (?:\\p{L}+ )?(?:note|notiz)(?!\\p{L})|(?:make|create|save|write|erstelle?|speichere?|schreibe?)(?!\\p{L})[^.!?\\n@]{0,40}?\\s(?:(?:file|datei)(?!\\p{L})|[\\w-]+\\.(?:txt|md|csv|json|html))',
    ['create_workspace_file'],
  ],
  // "Invite Ana to come and play chess" is for no music.
  [
    '(?:play|spiele?) (?:(?<=^\\s*\\p{L}+ )|[^.,;!?\\n]{0,20}(?:music|song|jazz|playlist|musik|lied)(?!\\p{L}))',
    ['play_music'],
  ],
];

/** Before what others are told to do: "Tell Ana that she should come and save a seat", not "that I am late and save a note". */
const TOLD_TO_DO =
  /(?<!\p{L})(?:that|dass)(?!\p{L})[^.!?\n]*(?<!\p{L})(?:should|must|can|could|may|will|would|to|soll|muss|kann|darf|wird)(?!\p{L})[^.,;!?\n]*$/iu;

interface Step {
  readonly action: GuidedAction;
  readonly input?: StepInput | undefined;
}

/**
 * People whom the steps have left out. "Make a file, and mail Bob" makes small models forget Bob, and so does
 * "Mail Ana and Bob".
 */
export function leftOutOf(steps: readonly Step[], { message }: AnyFacts): string[] {
  // What stands below or behind a colon is a text that they give. In the middle of a line it ends with its sentence.
  const [above = ''] = textOf(message).split(/:\s*\n|\n\s*\n|\n>/);
  const own = above.replace(/:\s(?:[^.!?\n]|[.!?](?=\S))*(?:[.!?]+(?= )|[\s\S]*)/g, '.');
  if (wantsOnlyWords(own)) return [];
  const planned = JSON.stringify(steps).toLowerCase();
  const isPlanned = (words: string) => planned.includes(words.toLowerCase());
  const people = WRITTEN_TO.flatMap((form) => [...own.matchAll(form)]).flatMap(([order, list = '']) => {
    // Whoever is to be invited and gets a mail is in the mail, too.
    const [, actions = []] = DEEDS.find(([verb]) => new RegExp(`^(?:${verb})`, 'iu').test(order)) ?? [];
    const ofKind = steps.filter(({ action }) => actions.includes(action));
    const theirs = ofKind.length > 0 ? JSON.stringify(ofKind).toLowerCase() : planned;
    const asked = list.match(new RegExp(ADDRESS, 'gu')) ?? [];
    return asked.filter((one) => !theirs.includes(one.toLowerCase()));
  });
  // Of two readers one may be Bob, by an address that doesn't tell.
  const isForOne = steps.flatMap(({ input = {} }) => peopleIn(input)).filter(Boolean).length === 1;
  const names = isForOne
    ? [...own.matchAll(TWO_NAMES)].flatMap(([, ...both]) => {
        const others = both.filter((name) => !isPlanned(name));
        return others.length === 1 ? others : [];
      })
    : [];
  const effects = steps.map(({ action }) => ACTION_GUIDES.get(action)?.effect);
  // Work in an app or on a website may be any of these, and "Invite ideas for a party" is for words.
  const isOpen = effects.includes('depends') || effects.every((effect) => effect === 'none');
  // "Close T-1 and file one for Ben: "Replace toner"" is planned as closing T-1.
  const isAllInApp = steps.length === 1 && effects.includes('depends') && !steps[0]?.input?.url_or_query;
  const texts = isAllInApp
    ? [...above.matchAll(/["“„]([^"“”„\n]{4,})["“”]/g)].map(([, one = '']) => one)
    : [];
  const deeds = DEEDS.filter(
    ([, actions]) => !isOpen && !steps.some(({ action }) => actions.includes(action)),
  )
    .flatMap(([verb]) => [
      ...own.matchAll(new RegExp(`${ORDERS}(?:${verb})(?:[^.,;!?\\n]|[.,](?=\\S)){0,60}`, 'giu')),
    ])
    .filter(({ index }) => !TOLD_TO_DO.test(own.slice(0, index)))
    .map(([words]) => words.trim())
    .filter((words) => !isPlanned(words.split(/\s+/).slice(0, 3).join(' ')));
  const quoted = texts.filter((one) => !isPlanned(one.replace(/[.!?]$/, '')));
  return [...deeds, ...names, ...quoted, ...new Set(people.filter((one) => !deeds.join().includes(one)))];
}

/** The steps of a plan that has left something out, with those of a later one, which may hold only the rest. */
export function joinedSteps<Given extends Step>(
  earlier: readonly Given[],
  later: readonly Given[],
): readonly Given[] {
  const anew = (old: Given) => later.find((step) => isAgain(step, old));
  return [
    ...earlier.filter((old) => !anew(old)),
    ...later.map((step) =>
      earlier.filter((old) => anew(old) === step).reduce((joined, old) => forBoth(joined, old, later), step),
    ),
  ];
}

function isAgain(step: Step, old: Step): boolean {
  const rank = isSameKind(step, old) ? likeness(step, old, '') : 0;
  // One text for Ana and another for Bob are two mails.
  const isOne = (['body', 'path', 'email'] as const).every(
    (name) => step.input?.[name] === old.input?.[name],
  );
  return rank > 1 || (rank === 1 && isOne);
}

/** A step of both plans in one. Nobody gets a mail twice, though the later plan may have one for each. */
function forBoth<Given extends Step>(step: Given, old: Given, later: readonly Given[]): Given {
  if (old.action !== step.action) return step;
  const named = later.filter((one) => isSameKind(one, old)).flatMap(({ input = {} }) => peopleIn(input));
  const others = peopleIn(old.input ?? {}).filter((one) => one && !named.includes(one));
  const whole = { ...step, input: { ...old.input, ...step.input } };
  const people = [...peopleIn(step.input ?? {}), ...others].filter(Boolean);
  return others.length > 0 ? withPeople(whole, people) : whole;
}
