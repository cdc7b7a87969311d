/*
 * Plays pages of a form through the bookkeeping that decides what an approval lists as filled in
 * earlier. The first table leaves a page, shows others, answers anew and leaves again, all on one
 * `sentBefore` array that each call changes in place, so the calls have to come in the order in
 * which a real task makes them. The other tests hand hand-made state to `filledBefore` and
 * `leadsOn`. No browser is involved: observations are plain objects cast to the types needed.
 */
import { expect, test } from 'vitest';

import type { FieldState } from '../targets/field-state.ts';
import { filledBefore, findShownParts, leadsOn, noteAnswered, noteLeft } from './next-page.ts';
import type { SentPage } from './run-state.ts';

type Answers = Readonly<Record<string, string | boolean>>;

/** A page with one form. Texts are written there, boxes and round buttons ticked. */
function pageOf(answers: Answers, drawn = '', heading = 'Order') {
  // A round button has the value "on" whether ticked or not, so only `checked` tells its answer:
  // "Yes" or nothing. `noteLeft` drops empty answers and so remembers only the ticked ones.
  const fieldState = Object.entries(answers).map(([name, answer]) => ({
    target: `${drawn}${name}`,
    ...(typeof answer === 'string'
      ? { control: name === 'Text' ? 'contenteditable' : 'input', value: answer, checked: false }
      : { control: 'input', type: 'radio', value: 'on', checked: answer }),
  })) as unknown as FieldState;
  // The label leaves out the `drawn` prefix and the ref keeps it. The same answers drawn as "a"
  // and as "b" thus give snapshots that differ in their refs alone, like a form that a site has
  // drawn anew.
  const lines = fieldState.map(
    ({ target, checked }, at) =>
      `- field "${Object.keys(answers)[at]}"${checked ? ' [checked]' : ''} [ref=${target}]`,
  );
  return { document: 1, snapshot: [`- heading "${heading}"`, ...lines].join('\n'), fieldState };
}
type SeenPage = ReturnType<typeof pageOf>;

/**
 * With three texts filled in, `noteLeft` keeps only these as answers. Standard and Express count
 * as places, but not as answers.
 */
const ADDRESS = { Name: 'Ida', Street: 'Lindenweg 4', Town: 'Berlin', Standard: false, Express: true };
const NEW_ADDRESS = { ...ADDRESS, Street: 'Ahornweg 9', Standard: true, Express: false };
/**
 * Without any text the ticked choice is the answer. `findAgain` looks for answers in text fields
 * only, so a redrawn page of this kind can be known again only by its looks.
 */
const CHOICE = { Standard: false, Express: true };
const NEW_CHOICE = { Standard: true, Express: false };
/**
 * Has no fields, so every part is out of sight here, and whatever is drawn after it counts as
 * newly made.
 */
const PAY = pageOf({}, '', 'Check');

/** Each page as it is left, with what the page shows between and what is then answered anew. */
test.each<[string, SeenPage, SeenPage[], string[], SeenPage, number]>([
  [
    'gone back to',
    pageOf(ADDRESS, 'a'),
    [PAY, pageOf(ADDRESS, 'b')],
    ['bStreet', 'bStandard'],
    pageOf(NEW_ADDRESS, 'b'),
    1,
  ],
  [
    'gone back to and answered anew throughout',
    pageOf({ Street: 'Lindenweg 4' }, 'a'),
    [PAY, pageOf({ Street: 'Lindenweg 4' }, 'b')],
    ['bStreet'],
    pageOf({ Street: 'Ahornweg 9' }, 'b'),
    1,
  ],
  [
    'of choices alone, gone back to',
    pageOf(CHOICE, 'a'),
    [PAY, pageOf(CHOICE, 'b')],
    ['bStandard'],
    pageOf(NEW_CHOICE, 'b'),
    1,
  ],
  [
    'whose text a button has parted into lines',
    pageOf({ Text: 'a\nb' }),
    [pageOf({ Text: 'a\n\nb' })],
    [],
    pageOf({ Text: 'a\n\nb' }),
    1,
  ],
  [
    'whose choice was changed by its label, which takes the address away',
    pageOf({ Courier: true, Pickup: false, Street: 'Lindenweg 4', Town: 'Berlin' }),
    [],
    ['label'],
    pageOf({ Courier: false, Pickup: true }),
    1,
  ],
  [
    'for the next person, in the same fields',
    pageOf({ First: 'Ann', Last: 'Lee', Town: 'Graz' }),
    [pageOf({ First: '', Last: '', Town: '' })],
    ['First', 'Last', 'Town'],
    pageOf({ First: 'Bob', Last: 'Lee', Town: 'Graz' }),
    2,
  ],
  [
    'for the next question, with the same answers',
    pageOf({ Yes: true, No: false }),
    [pageOf({ Yes: false, No: false }, '', 'Next question')],
    ['No'],
    pageOf({ Yes: false, No: true }, '', 'Next question'),
    2,
  ],
  [
    'beside a search that stays',
    pageOf({ Search: 'Tea', Name: 'Ida', Street: 'Ahornweg 9' }),
    [pageOf({ Search: 'Tea', Mail: '' })],
    ['Mail'],
    pageOf({ Search: 'Tea', Mail: 'ida@mail.test' }),
    2,
  ],
])(
  'a part of a form is asked for as it was left last: one %s',
  (_, first, between, answered, last, parts) => {
    const task = { sentBefore: [] as SentPage[] };
    // `noteLeft` counts a text only if the person changed it or its target is in here. Without
    // these targets no text would be remembered as an answer.
    const ownTexts = new Set(
      [first, last].flatMap(({ fieldState }) => fieldState.map(({ target }) => target)),
    );
    const leave = (observation: SeenPage, value: string) => {
      // The label and value only mark which leaving a part comes from. The list must not be empty,
      // or `noteLeft` would return without keeping anything.
      const left = { fields: [{ label: 'Left', value }], isSent: false, saysNext: true };
      noteLeft({ task, ownTexts, observation } as never, { ...left, ownFields: observation.fieldState });
    };
    leave(first, 'first');
    let before = first;
    for (const now of between) {
      findShownParts(task.sentBefore, before, now);
      before = now;
    }
    // For the next person First, Last and Town are marked as answered for somebody else. Otherwise
    // "Lee" and "Graz" would match again, 2 of 3 answers, and Bob's page would replace Ann's. For
    // a part still shown the call sets `stays` instead: when Courier gives way to Pickup, 2 of 4
    // fields remain, which is not more than half, and yet it is the same part.
    noteAnswered({ task, observation: before } as never, answered, true);
    findShownParts(task.sentBefore, before, last);
    leave(last, 'last');
    // With 1 the later leaving must have replaced the earlier, so just "last" remains. With 2 both
    // are kept, in the order in which they were left.
    expect(task.sentBefore.map(({ fields }) => fields[0]?.value)).toEqual(['first', 'last'].slice(-parts));
  },
);

test('a part that the person has changed is told by what the task has left there since', () => {
  const part = (value: string, leftAt: number, isTheirs: boolean) => ({
    ...{ document: 1, isSent: true, isShown: false, leftAt, isTheirs },
    fields: [{ label: 'Phone', value }],
  });
  const told = (...sentBefore: ReturnType<typeof part>[]) => {
    const run = { task: { sentBefore }, ownTexts: new Set(), observation: { document: 1 } };
    return filledBefore(run as never, { args: {} } as never, { snapshot: '', forms: [], left: [] });
  };
  // Nothing was left after the person's change, so the old number must not be told as if it were
  // still true. A general note stands in for it.
  expect(told(part('030 111', 1, true))).toEqual([
    { label: 'Earlier steps', value: 'Sent as you have left them yourself' },
  ]);
  // The second part has the same label and was left later, 2 against 1. It therefore outdates the
  // changed one, and the note goes as well.
  expect(told(part('030 111', 1, true), part('030 222', 2, false))).toEqual([
    { label: 'Phone', value: '030 222' },
  ]);
});

test.each([
  ['Next', 'Step 1 of 3', false, true],
  ['Next', 'Step 3 of 3', false, false],
  ['← Back', 'Step 3 of 3', false, true],
  ['Back', 'Guest', true, true],
  // It may as well put money on something.
  ['Back', 'Pledge', false, false],
])(
  '"%s" under "%s" leads on in a form, with an earlier part left: %s, %s',
  (name, heading, hasLeft, leads) => {
    // The button belongs to a form that sends to the page's own host, and the task wants a commit.
    // `leadsOn` thus gets past its early return, and the result rests on name, heading and earlier
    // parts.
    const run = {
      task: { requiresCommit: true, sentBefore: hasLeft ? [{ saysNext: true }] : [] },
      page: { url: () => 'https://stay.example/2' },
      observation: {
        snapshot: `- heading "${heading}"\n- button "${name}" [ref=e1]`,
        forms: [{ references: ['e1'], action: 'https://stay.example/save' }],
      },
    };
    // Without a `text` argument the name is read from the snapshot and stripped to letters and
    // spaces, so "← Back" counts as "Back". "Next" leads on at step 1 of 3, as 1 < 3, but not at 3
    // of 3.
    expect(leadsOn(run as unknown as Parameters<typeof leadsOn>[0], { target: 'e1' })).toBe(leads);
  },
);
