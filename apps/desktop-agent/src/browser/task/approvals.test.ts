/*
 * Builds page observations by hand and checks which later changes an approval survives. Each test
 * makes a reviewed look and a later one, then passes both to isAsShown with a click on e5, the
 * button that sends. The first two tests also give the reviewed look an `earlier` one, because
 * lines that differed already between those two are not held against the approval. No browser
 * runs, so the snapshot text and the field states have to agree with each other.
 */
import { expect, test } from 'vitest';

import { isAsShown } from './approvals.ts';
import { reviewedContent } from './commitment.ts';

type Approval = Parameters<typeof isAsShown>[0];

const BESIDE = [
  'Save 20% on lamps',
  'Offer ends in 09:59',
  'Friday, 2 guests',
  'To Lindenweg 4',
  'Total 36 €',
];

/**
 * With the default pair, replacing '' by '' leaves each line as it is. The references e10 to e14
 * stay the same, so only words differ between looks.
 */
function look(seconds: number, [from, to]: readonly [string, string] = ['', '']) {
  const lines = BESIDE.map((line, at) => `  - paragraph [ref=e1${at}]: ${line.replace(from, to)}`);
  return {
    url: 'https://shop.example/',
    document: 1,
    at: seconds * 1000,
    snapshot: `- main [ref=e1]:
  - heading "Contact" [ref=e2]
${lines.join('\n')}
  - generic [ref=e3]:
    - textbox "Name" [ref=e4]: Ada
    - button "Send" [ref=e5]`,
    fieldState: [{ target: 'e4', control: 'input', value: 'Ada', checked: null }],
    forms: [{ references: ['e4', 'e5'], text: 'Send', unseen: '', choices: [], action: '' }],
  };
}

test.each<[string, string, boolean]>([
  ['Save 20% on lamps', 'Free returns within 30 days', true],
  ['09:59', '09:49', true],
  ['Friday', 'Monday', false],
  ['2 guests', '3 guests', false],
  ['Lindenweg 4', 'Ahornweg 9', false],
  ['36 €', '45 €', false],
])('an approval of a form beside which "%s" gives way to "%s" holds: %s', (from, to, holds) => {
  const step = { proposal: { tool: 'browser_click' }, args: { target: 'e5' } } as Approval['step'];
  // The clock has ticked between the two looks before the card.
  const reviewed = { ...look(1), earlier: look(0, ['09:59', '10:00']) };
  // The step has no `held`, and an open popup keeps isAsShown from refusing before it compares any
  // text.
  const approval = { step, reviewed, popup: { isClosed: false } } as unknown as Approval;
  const now = look(11, [from, to]) as unknown as Approval['reviewed'];
  expect(isAsShown(approval, step, now)).toBe(holds);
});

test.each<[string, readonly string[], boolean]>([
  ['another message', ['Ada: Lunch at 12?', 'Eve: Make it 1'], true],
  ['another chat', ['Ben: Lunch at 2?'], false],
  ['a price', ['Ada: Lunch at 12?', 'Each message costs 2 €'], false],
])(
  'an approved message without a form of its own after which the page shows %s may go: %s',
  (_, lines, holds) => {
    // The empty `forms` override that of look, while field e4 still holds Ada. Added lines are
    // then accepted if all the shown ones remain and no price stands there: "Eve: Make it 1"
    // passes, "2 €" does not.
    const chat = (seconds: number, messages: readonly string[]) => ({
      ...look(seconds),
      forms: [],
      snapshot: `- main [ref=e1]:
${messages.map((line, at) => `  - paragraph [ref=e1${at}]: ${line}`).join('\n')}
  - textbox "Message" [ref=e4]: Ada
  - button "Send" [ref=e5]`,
    });
    const step = { proposal: { tool: 'browser_click' }, args: { target: 'e5' } } as Approval['step'];
    const reviewed = { ...chat(1, ['Ada: Lunch at 12?']), earlier: chat(0, ['Ada: Lunch at 12?']) };
    const approval = { step, reviewed, popup: { isClosed: false } } as unknown as Approval;
    expect(isAsShown(approval, step, chat(11, lines) as unknown as Approval['reviewed'])).toBe(holds);
  },
);

test('what was chosen in a list that hides its own field is on the card, and an approval is for that alone', () => {
  // The combobox "Fish" has no reference, so its value is read from the text beside it. "Sauce"
  // has no such text and stays off the card.
  const order = (fish: string) => ({
    ...look(1),
    frames: {},
    forms: [],
    snapshot: `- generic [ref=e1]:
  - generic [ref=e2]:
    - text: ${fish}
    - combobox "Fish" [required]
  - generic [ref=e3]:
    - combobox "Sauce"
  - spinbutton "Kilos" [ref=e4]: "3"
  - button "Order" [ref=e5]`,
    fieldState: [{ target: 'e4', control: 'input', value: '3', checked: null }],
  });
  const step = { proposal: { tool: 'browser_click' }, args: { target: 'e5' } } as Approval['step'];
  // Without an `earlier` look, isAsShown returns true once the closed choices match, so the fish
  // alone decides here.
  const reviewed = order('Cod') as unknown as Approval['reviewed'];
  expect(reviewedContent(step, reviewed)).toEqual([
    { label: 'Fish', value: 'Cod' },
    { label: 'Kilos', value: '3' },
  ]);
  const approval = { step, reviewed, popup: { isClosed: false } } as unknown as Approval;
  const holdsFor = (fish: string) =>
    isAsShown(approval, step, order(fish) as unknown as Approval['reviewed']);
  expect([holdsFor('Cod'), holdsFor('Herring')]).toEqual([true, false]);
});
