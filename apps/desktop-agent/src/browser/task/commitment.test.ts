import { expect, test } from 'vitest';

import { isFieldRole, snapshotNodes } from '../session/snapshot-text.ts';
import type { FieldState } from '../targets/field-state.ts';
import { choicesBeside, pressSummary, pricesBeside } from './around-control.ts';
import {
  commitmentSubject,
  contentAround,
  describeUnnamed,
  filledFields,
  openedOn,
  reviewedContent,
} from './commitment.ts';
import { changeBeneath } from './what-changed.ts';

const MAILS = `- list [ref=e1]:
  - listitem [ref=e2]:
    - generic [ref=e3]: Damara
    - generic [ref=e4]:
      - /unnamed: i.icon.trash
    - generic [ref=e5]:
      - /unnamed: i
    - generic [ref=e8] [cursor=pointer]:
      - generic [ref=e9]:
        - /unnamed: i.star svg
  - listitem [ref=e6]: Ben
- generic [ref=e7]:
  - /unnamed: i.icon.trash`;

test.each([
  ['e4', 'the icon “trash” of “Damara”'],
  ['e5', null],
  ['e7', null],
  ['e8', 'the icon “star” of “Damara”'],
])('the icon %s is told as %s', (reference, expected) => {
  expect(describeUnnamed(MAILS, reference)).toBe(expected);
});

test('an icon in one of several plain parts of a page is told by what stands there', () => {
  const comment = (at: number, name: string) =>
    `  - generic [ref=e${at}]:
    - generic [ref=e${at + 1}]: By ${name}
    - paragraph [ref=e${at + 2}]: Mine is fine.
    - generic [ref=e${at + 3}] [cursor=pointer]:
      - /unnamed: i.icon-trash`;
  const page = `- generic [ref=e1]:\n${comment(10, 'Ada')}\n${comment(20, 'Ben')}`;
  expect(describeUnnamed(page, 'e23')).toBe('the icon “icon-trash” of “By Ben Mine is fine.”');
});

test('a field without a name is not called by the letter that it holds', () => {
  const seen = {
    url: 'https://mail.example/',
    snapshot:
      '- textbox "To" [ref=e1]: Anna\n- textbox [ref=e2]: My dear Anna, thank you\n- textbox [ref=e3]: "500.00"',
    fieldState: [
      { target: 'e1', value: 'Anna' },
      { target: 'e2', value: 'My dear Anna,\nthank you' },
      { target: 'e3', value: '500.00', displayText: 'Donation: € 5.00' },
    ] as unknown as FieldState,
    forms: [],
    frames: {},
  };
  const asStep = (step: object) => step as Parameters<typeof commitmentSubject>[0];
  const press = asStep({ proposal: { tool: 'browser_click' }, args: { target: 'e1', text: 'Send' } });
  expect(filledFields(press, seen)).toEqual([
    { label: 'To', value: 'Anna' },
    { label: 'Field', value: 'My dear Anna,\nthank you' },
    // The page's words stand in no value's place.
    { label: 'Donation: € 5.00', value: '500.00' },
  ]);
  const type = asStep({ proposal: { tool: 'browser_type' }, args: { target: 'e2', text: 'Bye' } });
  expect(commitmentSubject(type, seen).what).toBe('Type “Bye” into a textbox without a name');
  const long = asStep({ proposal: { tool: 'browser_type' }, args: { target: 'e2', text: 'x'.repeat(2001) } });
  expect(filledFields(long, seen)[1]?.value).toMatch(/x… \(and more\)$/);
  const fillIn = {
    proposal: { tool: 'browser_fill_form' },
    args: { fields: [{ target: 'e1', value: 'Ben' }] },
  };
  expect([filledFields(type, seen)[1], filledFields(asStep(fillIn), seen)[0]]).toEqual([
    { label: 'Field', value: 'Bye' },
    { label: 'To', value: 'Ben' },
  ]);
});

test('a choice from the list under a cell is told as what the cell will hold', () => {
  const seen = (entries: string) => ({
    snapshot: `- row [ref=e1]:
  - gridcell "Mei" [ref=e2]
  - gridcell [ref=e3]:
    - textbox "Meal" [active] [ref=e4]: Fish
- generic [ref=e5]:
${entries}`,
    fieldState: [{ target: 'e4', control: 'input', type: 'text', value: 'Fish' }] as unknown as FieldState,
    forms: [],
  });
  const press = { proposal: { tool: 'browser_click' }, args: { target: 'e7' } };
  const told = (entries: string) =>
    filledFields(press as Parameters<typeof filledFields>[0], seen(entries)).map(({ value }) => value);
  expect(told('  - generic [ref=e6]: Fish\n  - generic [ref=e7]: Veggie')).toEqual(['Veggie']);
  expect(told('  - option "Fish and chips" [ref=e7]')).toEqual(['Fish and chips']);
  // What is to be sent may stand there as well, beside the button that sends it.
  expect(told('  - generic [ref=e6]: Fish\n  - button "Send" [ref=e7]')).toEqual(['Fish']);
  expect(told('  - generic [ref=e6]: Fish\n  - generic [ref=e7] [cursor=pointer]: Send')).toEqual(['Fish']);
});

test('a field without a name is called by the words beside it', () => {
  const snapshot = `- main [ref=e1]:
  - paragraph [ref=e2]:
    - text: "Meal:"
    - radio [ref=e3]
    - text: Meat
    - radio [checked] [ref=e4]
    - text: Vegetarian
  - paragraph [ref=e5]:
    - text: With a guest
    - checkbox [checked] [ref=e6]
  - table [ref=e7]:
    - row [ref=e8]:
      - cell "Surname" [ref=e9]
      - cell [ref=e10]:
        - textbox [ref=e11]: Lund
    - row [ref=e12]:
      - cell "From 8 – 12" [ref=e13]:
        - text: From
        - textbox [ref=e14]: "8"
        - text: –
        - textbox [ref=e15]: "12"
  - table [ref=e22]:
    - row "Yes No" [ref=e23]:
      - columnheader "Yes" [ref=e24]
      - columnheader "No" [ref=e25]
    - row "Do you smoke?" [ref=e26]:
      - cell "Do you smoke?" [ref=e27]
      - cell [ref=e28]:
        - radio [ref=e29]
      - cell [ref=e30]:
        - radio [checked] [ref=e31]
  - table [ref=e32]:
    - row "Illness Yes No" [ref=e33]:
      - columnheader "Illness" [ref=e34]
      - columnheader "Yes" [ref=e35]
      - columnheader "No" [ref=e36]
    - row "Asthma" [ref=e37]:
      - cell "Asthma" [ref=e38]
      - cell [ref=e39]:
        - radio [ref=e40]
      - cell [ref=e41]:
        - radio [checked] [ref=e42]
      - cell [ref=e43]:
        - textbox [ref=e44]
  - table [ref=e60]:
    - row "Name Team Salary" [ref=e61]:
      - columnheader "Name" [ref=e62]
      - columnheader "Team" [ref=e63]
      - columnheader "Salary" [ref=e64]
    - row "Ada Lund Design" [ref=e65]:
      - cell "Ada Lund" [ref=e66]
      - cell "Design" [ref=e67]
      - cell [ref=e68]:
        - textbox [ref=e69]: "3300"
  - generic [ref=e45]:
    - text: Not at all
    - radio [checked] [ref=e46]
    - radio [ref=e47]
    - radio [ref=e48]
    - text: Very likely
  - radio [ref=e49]:
    - heading "Small check" [ref=e50]
  - radio [checked] [ref=e51]:
    - heading "Big check" [ref=e52]
    - paragraph [ref=e53]: 89 €
  - radio [ref=e54]:
    - heading "Repair" [ref=e55]
  - group "Which day?" [ref=e21]:
    - radio "Mon" [ref=e19]
    - radio "Tue" [checked] [ref=e20]
  - paragraph [ref=e70]: Now 21.4 °C
  - generic [ref=e71]:
    - heading "Humidity" [ref=e72]
  - slider [ref=e73]: "40"
  - slider [ref=e74]: "55"
  - heading "Remarks" [ref=e16]
  - textbox [ref=e17]: None
  - button "Send" [ref=e18]`;
  const held = {
    e3: '',
    e4: '',
    e6: '',
    e11: 'Lund',
    e14: '8',
    e15: '12',
    e29: '',
    e31: '',
    e42: '',
    e69: '3300',
    e46: '',
    e51: '',
    e19: 'Mon',
    e20: 'Tue',
    e73: '40',
    e74: '55',
    e17: 'None',
  };
  // Those of the days are drawn by the page.
  const ticked: Record<string, boolean> = {
    e3: false,
    e4: true,
    e6: true,
    e29: false,
    e31: true,
    e42: true,
    e46: true,
    e51: true,
  };
  const fieldState = Object.entries(held).map(([target, value]) => ({
    target,
    value,
    checked: ticked[target] ?? null,
  })) as unknown as FieldState;
  const press: object = { proposal: { tool: 'browser_click' }, args: { target: 'e18' } };
  const fields = filledFields(press as Parameters<typeof filledFields>[0], {
    snapshot,
    fieldState,
    forms: [],
  });
  expect(fields.map(({ label, value }) => `${label}: ${value}`)).toEqual([
    'Vegetarian: Yes',
    'With a guest: Yes',
    'Surname: Lund',
    'From: 8',
    'From: 12',
    'Do you smoke?: No',
    'Asthma: 2 of 2',
    'Ada Lund, Salary: 3300',
    'Not at all … Very likely: 1 of 3',
    'Big check 89 €: Yes',
    'Which day?: Tue',
    'Humidity: 40',
    'Humidity: 55',
    'Remarks: None',
  ]);
});

test('what widgets draw for a list or an editor is not told beside what these hold', () => {
  const snapshot = `- generic [ref=e1]:
  - text: Team
  - combobox [ref=e2]
  - combobox [ref=e3] [cursor=pointer]:
    - textbox "Billing" [ref=e4]
  - text: Country
  - combobox [ref=e5]:
    - listbox [ref=e6]:
      - option [selected] [ref=e7]:
        - text: Norway
        - 'button "Remove item: Norway" [ref=e13]': Remove item
  - combobox "Office" [ref=e8]: Norway
  - toolbar [ref=e9]:
    - text: Heading 1 Normal
    - button "bold" [pressed] [ref=e10]
  - textbox "Message" [ref=e11]: Hello
  - button "Send" [ref=e12]`;
  const fieldState = [
    ['e2', 'select', 'Billing'],
    ['e3', 'span', 'Billing'],
    ['e4', 'span', 'Billing'],
    ['e5', 'div', 'Norway'],
    ['e8', 'div', 'Norway'],
    ['e11', 'contenteditable', 'Hello'],
  ].map(([target, control, value]) => ({ target, control, value, checked: null }));
  const seen = { url: 'https://help.example/', snapshot, fieldState, forms: [], frames: {} };
  const press: object = { proposal: { tool: 'browser_click' }, args: { target: 'e12' } };
  const content = reviewedContent(...([press, seen] as unknown as Parameters<typeof reviewedContent>));
  expect(content.map(({ label, value }) => `${label}: ${value}`)).toEqual([
    'Team: Billing',
    'Country: Norway',
    'Office: Norway',
    'Message: Hello',
  ]);
});

test('what is chosen in lists and switches that the page draws itself is told', () => {
  const snapshot = `- main [ref=e1]:
  - text: Bike
  - combobox "Bike" [ref=e2]:
    - generic [ref=e3]: E-bike
  - paragraph [ref=e4]:
    - switch "Insurance" [checked] [ref=e5]: ○
    - text: Insurance
  - generic [ref=e6]:
    - text: Pick-up
    - button "Pick-up Old town" [ref=e7]: Old town
  - paragraph [ref=e9]:
    - text: "Helper:"
    - generic [ref=e10] [cursor=pointer]: Ada
  - button "Rent" [ref=e8]`;
  const fieldState = [{ target: 'e2', control: 'button', value: '', checked: null }] as unknown as FieldState;
  const press: object = { proposal: { tool: 'browser_click' }, args: { target: 'e8' } };
  const seen = { snapshot, fieldState, forms: [] };
  expect(filledFields(press as Parameters<typeof filledFields>[0], seen)).toEqual([
    { label: 'Bike', value: 'E-bike' },
  ]);
  expect(choicesBeside(snapshot, 'e8')).toBe('Insurance\nPick-up: Old town\nHelper: Ada');
});

test('an open tab is not told as what another one is set to', () => {
  const snapshot = `- main [ref=e1]:
  - tablist [ref=e2]:
    - tab "Pay" [ref=e3]
    - tab "Access" [selected] [ref=e4]
  - generic [ref=e5]:
    - button "5" [pressed] [ref=e6]
  - button "Save" [ref=e7]`;
  expect(choicesBeside(snapshot, 'e7')).toBe('Access\n5');
});

test('what opens a part of the page, heads one or is a picture in it has not been chosen', () => {
  const snapshot = `- main [ref=e1]:
  - link "View posts" [ref=e2]
  - button "Settings" [expanded] [pressed] [ref=e3]
  - text: From
  - textbox "From" [ref=e4]
  - generic "to" [ref=e5]:
    - img "swap-right" [ref=e6]
  - textbox "To" [ref=e7]
  - generic [ref=e8]:
    - heading "Colour" [level=2] [ref=e9]
    - button "Colour options" [ref=e10]
  - button "Save" [ref=e11]`;
  expect(choicesBeside(snapshot, 'e11')).toBe('');
});

test('the line of an open list at which the keyboard is has not been chosen', () => {
  const snapshot = `- main [ref=e1]:
  - text: Reasons
  - combobox "Reasons" [expanded] [ref=e2]
  - listbox "Reasons" [ref=e3]:
    - option "Check-up" [selected] [ref=e4]
    - option "Vaccination" [ref=e5]
  - button "Book" [ref=e6]`;
  expect(choicesBeside(snapshot, 'e6')).toBe('');
});

test('a box that stays empty is told, but not those of a long list', () => {
  const review = (boxes: readonly string[]) => {
    const lines = boxes.map((name, index) => `- checkbox "${name}" [ref=e1${index}]`);
    const seen = {
      url: 'https://tickets.example/',
      snapshot: ['- textbox "Name" [ref=e1]: Ada', ...lines, '- button "Buy" [ref=e2]'].join('\n'),
      fieldState: [
        { target: 'e1', value: 'Ada', checked: null },
        ...boxes.map((_, index) => ({ target: `e1${index}`, value: 'on', checked: index === 1 })),
      ] as unknown as FieldState,
      forms: [],
      frames: {},
    };
    const press: object = { proposal: { tool: 'browser_click' }, args: { target: 'e2' } };
    return reviewedContent(press as Parameters<typeof reviewedContent>[0], seen).map(
      ({ label, value }) => `${label}: ${value}`,
    );
  };
  expect(review(['Insurance', 'Gift'])).toEqual(['Name: Ada', 'Gift: Yes', 'Insurance: No']);
  const music = ['Rock', 'Jazz', 'Folk', 'Blues', 'Soul'];
  expect(review(music)).toEqual(['Name: Ada', 'Jazz: Yes', 'Not ticked: Rock, Folk, Blues, Soul']);
  const rows = Array.from({ length: 20 }, (_, index) => `Row ${index}`);
  expect(review(rows)).toEqual(['Name: Ada', 'Row 1: Yes']);
});

test('boxes that are all called the same are told by what they stand beside', () => {
  const mails = ['Invoice', 'Contract', 'Photos', 'Letter', 'Offer', 'News'];
  const rows = mails.map(
    (mail, at) =>
      `  - row [ref=e1${at}]:\n    - cell [ref=e2${at}]:\n      - checkbox "Select" [ref=e3${at}]\n    - cell "${mail}" [ref=e4${at}]`,
  );
  const days = ['Monday', 'Tuesday'].map(
    (day, at) => `- group "${day}" [ref=e4${at}9]:\n  - checkbox "Remind me" [ref=e5${at}]`,
  );
  const seen = {
    url: 'https://mail.example/',
    snapshot: ['- table [ref=e1]:', ...rows, ...days, '- button "Delete selected" [ref=e2]'].join('\n'),
    fieldState: [...mails.map((_, at) => `e3${at}`), 'e50', 'e51'].map((target) => ({
      target,
      value: 'on',
      checked: target.endsWith('1'),
    })) as unknown as FieldState,
    forms: [],
    frames: {},
  };
  const press: object = { proposal: { tool: 'browser_click' }, args: { target: 'e2' } };
  const review = reviewedContent(press as Parameters<typeof reviewedContent>[0], seen);
  expect(review.filter(({ label }) => label !== 'On the page')).toEqual([
    { label: 'Select', value: 'Contract' },
    { label: 'Tuesday', value: 'Remind me' },
  ]);
});

test('a ticked box without a name is told by its row', () => {
  const rows = ['Photos load slowly', 'Footer overlaps'].map(
    (issue, at) => `  - row [ref=e1${at}]:
    - cell [ref=e2${at}]:
      - checkbox [ref=e3${at}]
    - cell "Bug" [ref=e4${at}]
    - cell "${issue}" [ref=e5${at}]`,
  );
  const seen = {
    snapshot: ['- table [ref=e1]:', ...rows, '- button "Delete" [ref=e2]'].join('\n'),
    fieldState: ['e30', 'e31'].map((target) => ({
      target,
      value: '',
      checked: target === 'e31',
    })) as unknown as FieldState,
    forms: [],
  };
  const press: object = { proposal: { tool: 'browser_click' }, args: { target: 'e2' } };
  expect(filledFields(press as Parameters<typeof filledFields>[0], seen)).toEqual([
    { label: 'Ticked', value: 'Bug Footer overlaps' },
  ]);
});

test('what a table that can be sorted or a scale shows is not chosen', () => {
  const snapshot = `- main [ref=e1]:
  - table [ref=e2]:
    - columnheader "Role Role: Activate to sort" [ref=e3]:
      - generic [ref=e4]:
        - generic [ref=e5]: Role
        - button "Role: Activate to sort" [ref=e6]
    - row "Editor 2023 Remove" [ref=e9]:
      - cell "Editor" [ref=e10]
      - cell "2023" [ref=e11]
      - cell "Remove" [ref=e12]:
        - button "Remove" [ref=e13]
  - status [ref=e7]: Showing 1 to 10 of 40 entries
  - radiogroup "How was it?" [ref=e14]:
    - text: Bad
    - generic [ref=e15]:
      - generic [ref=e16]: "1"
      - radio "1" [ref=e17]
  - button "Remove" [ref=e8]`;
  expect(choicesBeside(snapshot, 'e8')).toBe('');
});

test('a key is for the form that has the focus, whatever the page writes beside it', () => {
  const seen = {
    url: 'https://shop.example/',
    snapshot:
      '- main [ref=e1]:\n  - button "Pay" [active] [ref=e2]\n  - generic [ref=e3]: Thank you [active]',
    forms: [{ references: ['e2'], text: null, unseen: '', choices: [], action: 'https://bank.example/pay' }],
    fieldState: [],
    frames: {},
  };
  const press: object = { proposal: { tool: 'browser_press_key' }, args: { key: 'Enter' } };
  const { where } = commitmentSubject(press as Parameters<typeof commitmentSubject>[0], seen);
  expect(where).toBe('bank.example');
});

const SHOP = `- list [ref=e1]:
  - listitem [ref=e2]:
    - heading "Teapot" [ref=e3]
    - spinbutton "Quantity" [ref=e4]: "1"
    - button "Add to basket" [ref=e5]
  - listitem [ref=e6]:
    - heading "Towel" [ref=e7]
    - spinbutton "Quantity" [ref=e8]: "2"
    - button "Add to basket" [ref=e9]`;
const BOOKING = `- main [ref=e1]:
  - heading "Your booking" [ref=e2]
  - paragraph [ref=e3]: Friday at 7, two guests
  - generic [ref=e4]:
    - link "Book now" [ref=e5]:
      - text: at once`;

test.each([
  ['an item', SHOP, 'e9', ['Towel', '2']],
  ['a summary', BOOKING, 'e5', ['Your booking\nFriday at 7, two guests']],
])(
  'a press on a button of %s shows what it is about, and nothing of other forms',
  (_, snapshot, target, shown) => {
    const seen = {
      url: 'https://shop.example/',
      snapshot,
      frames: {},
      fieldState: (snapshot === SHOP
        ? [
            { target: 'e4', value: '1' },
            { target: 'e8', value: '2' },
          ]
        : []) as unknown as FieldState,
      forms: [
        ['e4', 'e5'],
        ['e8', 'e9'],
      ].map((references) => ({ references, text: '', unseen: '', choices: [], action: '' })),
    };
    const press = { proposal: { tool: 'browser_click' }, args: { target } };
    const content = reviewedContent(press as Parameters<typeof reviewedContent>[0], seen);
    expect(content.map(({ value }) => value)).toEqual(shown);
  },
);

const CHECKOUT = `- navigation [ref=e1]:
  - link "Basket €99" [ref=e2]
- main [ref=e3]:
  - complementary [ref=e4]:
    - table [ref=e5]:
      - row "Mug × 3 €36" [ref=e6]:
        - cell "Mug" [ref=e7]
        - cell "× 3" [ref=e8]
        - cell "€36" [ref=e9]
    - generic [ref=e10]:
      - generic [ref=e11]: Total
      - generic [ref=e12]: €36
  - generic [ref=e13]:
    - generic [ref=e14]:
      - text: Name
      - textbox "Name" [ref=e15]: Ada
    - combobox "Country" [ref=e16]:
      - option "Norway €5"
    - button "Order" [ref=e17]`;
const PRODUCTS = ['Teapot €29', 'Towel €9']
  .map(
    (name, at) => `- generic [ref=e${at}0]:
  - generic [ref=e${at}1]: ${name}
  - spinbutton "Quantity" [ref=e${at}2]: "1"
  - button "Buy" [ref=e${at}3]`,
  )
  .join('\n');
const ARTICLE = `- main [ref=e1]:
  - paragraph [ref=e2]: ${'We reply within two days. '.repeat(20)}
  - button "Send" [ref=e3]`;

test.each([
  ['an order', 'the goods and the total', CHECKOUT, 'e17', 'Mug × 3 €36\nTotal €36'],
  [
    'a long order',
    'the prices',
    `${CHECKOUT}\n  - text: ${'Terms. '.repeat(99)}`,
    'e17',
    'Mug × 3 €36\nTotal €36',
  ],
  [
    'an order whose steps are a list',
    'the goods and the total',
    `${CHECKOUT.replace('- button "Order" [ref=e17]', '- list:\n      - listitem:\n        - button "Edit"\n      - listitem:\n        - text: Pay by invoice\n        - button "Order" [ref=e17]')}`,
    'e17',
    'Mug × 3 €36\nTotal €36\nPay by invoice',
  ],
  ['one of several products', 'just that one', PRODUCTS, 'e13', 'Towel €9'],
  [
    'one of several products without a price',
    'just that one',
    `- main:\n${PRODUCTS.replace(/generic( \[.*\]): (\w+) €\d+/g, 'heading "$2"$1').replace(/^/gm, '  ')}`,
    'e13',
    'Towel',
  ],
  [
    'a to-do whose button shows only under the pointer',
    'just that one',
    `- list:
  - listitem:
    - checkbox [checked]
    - generic: Eggs
    - text: ✖
  - listitem:
    - checkbox
    - generic: Milk
    - button "✖" [ref=e1]`,
    'e1',
    'Milk',
  ],
  [
    'one of several goods, of which some are ordered more often',
    'just that one',
    `- main:
  - heading "Your cart"
${[
  ['Kettle', 3, 117],
  ['Mug', 1, 9],
]
  .map(
    ([name, count, price]) => `  - generic:
    - generic: ${name}
    - generic [ref=e${count}]: − ${count} +
    - generic: ${price} €`,
  )
  .join('\n')}
  - generic: Total 126 €`,
    'e3',
    'Kettle 117 €',
  ],
  [
    'an open basket without prices',
    'what is in it, and not the shop behind',
    `- main:
  - heading "Plants"
  - generic:
    - heading "Monstera"
    - paragraph: $24
    - button "Add to cart"
  - generic:
    - heading "Fern"
    - paragraph: $11
    - button "Add to cart"
  - dialog "Your cart":
    - heading "Your cart"
    - paragraph:
      - text: Monstera × 1
      - button "Remove Monstera"
    - button "Buy now" [ref=e1]`,
    'e1',
    'Your cart\nMonstera × 1',
  ],
  ['a message', 'no page full of text', ARTICLE, 'e3', ''],
])('the card of %s with filled fields shows %s', (_, _what, snapshot, target, shown) => {
  expect(pressSummary(snapshot, target, true)).toBe(shown);
});

test('the card of a booking shows what is chosen without any field, and its price', () => {
  const snapshot = `- main [ref=e1]:
  - paragraph [ref=e2]: Time
  - button "15:00" [ref=e3]
  - generic [ref=e4]:
    - generic [ref=e5]: People
    - button "−" [ref=e6]
    - generic [ref=e7]: "3"
    - button "+" [ref=e8]
  - button "Window" [pressed] [ref=e9]
  - button "Terrace" [ref=e10]
  - combobox "Children" [ref=e14]:
    - option "1"
    - option "2" [selected]
  - button "Book" [ref=e11]
  - paragraph [ref=e12]: Friday, 15:00, €75, for three
  - status [ref=e13]: Something went wrong.`;
  expect(choicesBeside(snapshot, 'e11')).toBe('Time: 15:00\nPeople: 3\nWindow');
  // A number may stand right beside the button that sends it.
  expect(choicesBeside('- main:\n  - text: People\n  - status: "3"\n  - button "Send" [ref=e1]', 'e1')).toBe(
    'People: 3',
  );
  expect(pricesBeside(snapshot, 'e11')).toBe('€75');
});

test('how many like each post is nobody’s choice', () => {
  const post = (name: string, likes: string, from: number) => `
  - generic [ref=e${from}]:
    - paragraph [ref=e${from + 1}]: ${name}
    - button "Like" [ref=e${from + 2}]
    - generic [ref=e${from + 3}]: "${likes}"
    - button "Report" [ref=e${from + 4}]`;
  const snapshot = `- main [ref=e1]:${post('Market at nine', '4', 10)}${post('Grey cat lost', '12', 20)}`;
  expect(choicesBeside(snapshot, 'e12')).toBe('');
});

test.each([
  ['Breakfast', 'Book with breakfast for 138 €', ''],
  ['Comments', 'Like 12', ''],
  ['I have a small garden.', '12 likes', ''],
  ['Comments', 'Show 5 more', ''],
  ['Guests', '2 adults', 'Guests: 2 adults'],
  ['Arrival', 'Fri, 7 Nov', 'Arrival: Fri, 7 Nov'],
  ['Choose a day.', '7. November', 'Choose a day.: 7. November'],
])('behind %j, a button %j beside the pressed one is told as %j', (before, button, shown) => {
  const snapshot = `- main [ref=e1]:
  - paragraph [ref=e2]: ${before}
  - button "${button}" [ref=e3]
  - button "Send" [ref=e4]`;
  expect(choicesBeside(snapshot, 'e4')).toBe(shown);
});

test.each(['Sent', '"Booked: Thu 7 January"', '1 item added'])(
  'that a page says %j of the last step is neither chosen nor the name of a choice',
  (said) => {
    const snapshot = `- main [ref=e1]:
  - text: Guests
  - status [ref=e2]: ${said}
  - generic [ref=e3]:
    - button "−" [ref=e4]
    - status [ref=e5]: "3"
    - button "+" [ref=e6]
  - button "Send" [ref=e7]
  - status [ref=e8]: ${said}`;
    expect(choicesBeside(snapshot, 'e7')).toBe('Guests: 3');
    expect(choicesBeside(snapshot.replace('"3"', '3 guests'), 'e7')).toBe('Guests: 3 guests');
    expect(pressSummary(snapshot, 'e7')).not.toMatch(/^Sent$/m);
  },
);

test.each([
  ['switch', ' [checked]', 'Switch off “Share my location”'],
  ['switch', '', 'Switch on “Share my location”'],
  ['checkbox', ' [checked]', 'Untick “Share my location”'],
  ['button', ' [pressed]', 'Press “Share my location”'],
])('the card of a press on a %s%s says which way it goes', (role, state, what) => {
  const snapshot = `- ${role} "Share my location"${state} [ref=e1]`;
  const seen = { url: 'https://friends.example/', snapshot, forms: [], fieldState: [], frames: {} };
  const press: object = { proposal: { tool: 'browser_click' }, args: { target: 'e1' } };
  expect(commitmentSubject(press as Parameters<typeof commitmentSubject>[0], seen).what).toBe(what);
});

const NOTES = `- list:
  - listitem:
    - text: Eggs
    - button "More"
  - listitem:
    - text: Butter
    - button "More" [expanded]
- menu:
  - menuitem "Rename"
  - menuitem "Delete" [ref=e1]`;

test.each([
  ['what its button stands beside', NOTES, 'Butter'],
  ['nothing, where no button shows that it has opened it', NOTES.replace(' [expanded]', ''), ''],
])('the card of a press in a menu tells %s', (_, snapshot, shown) => {
  expect(pressSummary(snapshot, 'e1')).toBe(shown);
});

const MAIL = `- main [ref=e1]:
  - heading "New message" [ref=e2]
  - table [ref=e3]:
    - cell "To" [ref=e4]
    - cell [ref=e5]:
      - list [ref=e6]:
        - listitem [ref=e7]:
          - text: ada@example.com
          - button "Remove ada@example.com" [ref=e8]: ×
        - listitem [ref=e9]:
          - text: All staff
          - button "Remove All staff" [ref=e10]: ×
      - combobox "To recipients" [ref=e11]
  - textbox "Subject" [ref=e12]: Tea
  - button "Send" [ref=e13]
  - button "Donate 50 euros" [ref=e14]`;

test('the card of a message names the chat in which it is sent', () => {
  const snapshot = `- navigation [ref=e1]:
  - heading "Chats" [level=2] [ref=e2]
  - link "Tom" [ref=e3]
- main [ref=e4]:
  - generic [ref=e5]:
    - heading "Mia" [level=1] [ref=e6]
  - log [ref=e7]:
    - heading "Today" [level=2] [ref=e8]
  - list [ref=e12]:
    - listitem [ref=e13]:
      - heading "Party plans" [level=2] [ref=e14]
  - generic [ref=e9]:
    - textbox "Message" [ref=e10]: On Friday
    - button "Send" [ref=e11]`;
  const fieldState = [{ target: 'e10', control: 'input', value: 'On Friday', checked: null }];
  const seen = { url: 'https://chat.example/', snapshot, fieldState, forms: [], frames: {} };
  const press: object = { proposal: { tool: 'browser_click' }, args: { target: 'e11' } };
  const review = reviewedContent(...([press, seen] as unknown as Parameters<typeof reviewedContent>));
  expect(review).toEqual([
    { label: 'On the page', value: 'Mia' },
    { label: 'Message', value: 'On Friday' },
  ]);
});

test('the card of a letter shows who gets it, and nothing of another form', () => {
  const choices = choicesBeside(MAIL, 'e13', (reference) => reference === 'e14');
  expect(choices).toBe('To: ada@example.com\nAll staff');
  const reply = `- main [ref=e1]:
  - paragraph [ref=e2]: ${'Dear all, '.repeat(50)}
  - paragraph [ref=e3]: "Reply to all: ada@example.com, bo@example.com"
  - textbox "Reply" [ref=e4]: Yes
  - button "Send" [ref=e5]`;
  expect(pressSummary(reply, 'e5', true)).toBe('Reply to all: ada@example.com, bo@example.com');
});

const CARDS = `- main [ref=e1]:
  - generic [ref=e2]:
    - text: Write report
    - button "Delete Write report" [ref=e3]: ×
  - generic [ref=e4]:
    - text: Book room
    - button "Delete Book room" [ref=e5]: ×
  - textbox "New card" [ref=e6]: Order tea
  - button "Add" [ref=e7]`;

test.each([
  ['one of them is deleted', 'e5'],
  ['another is added by a form beside them', 'e7'],
])('the things of a list are not told as chosen where %s', (_, target) => {
  const forms = [{ references: ['e6', 'e7'], text: 'Add', unseen: '', choices: [], action: '' }];
  const [, chosen] = contentAround(
    { args: { target } } as Parameters<typeof contentAround>[0],
    { snapshot: CARDS, forms },
    false,
  );
  expect(chosen).toBe('');
});

test.each([
  ['in a line', '- generic: To Mara Lind Bo Ek', 'To Mara Lind Bo Ek'],
  [
    'one by one',
    `- generic:
    - text: To
    - generic:
      - generic: Mara Lind
      - generic: Bo Ek
      - textbox "To"
    - button "Cc"`,
    'To: Mara Lind\nBo Ek',
  ],
  [
    'as buttons',
    `- generic:
    - generic: "To:"
    - generic:
      - button "Mara Lind"
      - button "Bo Ek"`,
    'To: Mara Lind\nBo Ek',
  ],
  ['with an address in the field', '- text: To\n  - textbox "To": mara@a.test', ''],
  [
    'beside a letter that is only read',
    '- text: To\n  - generic: Mara Lind\n  - generic: See you at noon\n  - textbox "Reply"',
    '',
  ],
  [
    'above a letter that is only read',
    `- generic:
    - text: To
    - generic: Mara Lind
  - generic: See you at noon`,
    '',
  ],
])('who gets a letter and is shown by name alone, %s', (_, to, shown) => {
  const snapshot = `- main [ref=e1]:
  ${to}
  - text: Subject
  - textbox "Subject" [ref=e2]: Tea
  - textbox "Message" [ref=e3]: Come!
  - button "Send" [ref=e4]`;
  expect(choicesBeside(snapshot, 'e4')).toBe(shown);
});

const TODOS = `- main [ref=e1]:
  - textbox "New entry" [ref=e2]: Buy milk
  - list [ref=e3]:
    - listitem [ref=e4]:
      - checkbox "Water plants" [ref=e5]
      - text: Water plants
      - button "Delete" [ref=e6]
    - listitem [ref=e7]:
      - checkbox "Pay rent" [checked] [ref=e8]
      - text: Pay rent
      - button "Delete" [ref=e9]
    - listitem [ref=e10]:
      - text: Book dentist
      - button "Delete" [ref=e11]`;
const FEED = `- main [ref=e1]:
  - generic [ref=e2]:
    - paragraph [ref=e3]: Who has seen my cat?
    - textbox "Reply" [ref=e4]
    - button "Reply" [ref=e5]
  - generic [ref=e6]:
    - paragraph [ref=e7]: The market is open.
    - textbox "Reply" [ref=e8]: See you there
    - button "Reply" [ref=e9]`;
const TIMES = `- main [ref=e1]:
  - generic [ref=e2]:
    - heading "Thursday" [ref=e3]
    - generic [ref=e4]:
      - text: 9:00
      - button "Book" [ref=e5]
  - generic [ref=e6]:
    - heading "Friday" [ref=e7]
    - generic [ref=e8]:
      - text: 9:00
      - button "Book" [ref=e9]
    - generic [ref=e10]:
      - text: 10:30
      - button "Book" [ref=e11]`;

test.each([
  ['a deleted to-do', 'its name', TODOS, 'e9', 'Pay rent'],
  [
    'a to-do that shows its button under the pointer',
    'its name',
    TODOS.replace(/\n.*\[ref=e(?:6|11)\]/g, ''),
    'e9',
    'Pay rent',
  ],
  ['a reply', 'the post', FEED, 'e9', 'The market is open.'],
  ['a time', 'its day', TIMES, 'e9', 'Friday\n9:00'],
])('the card of %s tells %s, and no other', (_, _what, snapshot, target, shown) => {
  const fieldState = snapshotNodes(snapshot)
    .filter(({ role }) => isFieldRole(role))
    .map(({ role, reference, held }) => ({
      target: reference,
      value: held ?? '',
      checked: role === 'checkbox' ? reference === 'e8' : null,
    })) as unknown as FieldState;
  const seen = { url: 'https://lists.example/', snapshot, fieldState, forms: [], frames: {} };
  const press: object = { proposal: { tool: 'browser_click' }, args: { target } };
  const content = reviewedContent(press as Parameters<typeof reviewedContent>[0], seen);
  expect(content.find(({ label }) => label === 'On the page')?.value).toBe(shown);
});

test('a box to agree beside the button leaves on the card what is sent', () => {
  const snapshot = `- main [ref=e1]:
  - text: Friday 10:30
  - list [ref=e2]:
    - listitem [ref=e3]:
      - checkbox "Remind me" [ref=e4]
    - listitem [ref=e5]:
      - checkbox "I agree" [ref=e6]
      - button "Book" [ref=e7]`;
  expect(pressSummary(snapshot, 'e7', true)).toContain('Friday 10:30');
});

test('an order that can be placed from either of two columns is told with its sum', () => {
  const snapshot = `- main [ref=e1]:
  - generic [ref=e2]:
    - heading "Delivery" [ref=e3]
    - text: Oak Street 5
    - button "Place order" [ref=e4]
  - generic [ref=e5]:
    - heading "Your order" [ref=e6]
    - text: Total € 84
    - button "Place order" [ref=e7]`;
  for (const button of ['e4', 'e7']) expect(pressSummary(snapshot, button)).toContain('Total € 84');
  expect(pressSummary(snapshot, 'e4')).toContain('Oak Street 5');
});

const INVOICES = `- main [ref=e1]:
  - heading "Invoices" [ref=e2]
  - table [ref=e3]:
    - row "Bauer GmbH 120 €" [ref=e4]:
      - cell "Bauer GmbH" [ref=e5]
      - cell "120 €" [ref=e6]
      - cell [ref=e7]:
        - button "Delete" [ref=e8]
    - row "Bauer KG 450 €" [ref=e9]:
      - cell "Bauer KG" [ref=e10]
      - cell "450 €" [ref=e11]
      - cell [ref=e12]:
        - button "Delete" [ref=e13]
  - text: Total 570 €`;
const MEMBERS = `- main [ref=e1]:
  - generic [ref=e2]:
    - generic [ref=e3]: Anna Weber
    - generic [ref=e4]: •••
  - generic [ref=e5]:
    - generic [ref=e6]: Anna Weller
    - generic [ref=e7]: •••`;
const MENU = '\n  - menu [ref=e20]:\n    - menuitem "Remove…" [ref=e21]';
const LINKS =
  '\n  - list [ref=e30]:\n    - listitem [ref=e31]:\n      - link "Remove" [ref=e32]\n    - listitem [ref=e33]:\n      - link "Edit" [ref=e34]';
const ASKS =
  '\n  - dialog [ref=e30]:\n    - paragraph [ref=e31]: Are you sure?\n    - button "Yes" [ref=e32]\n    - button "More" [ref=e33]';

test.each<[string, string, (readonly [press: string, popup: string])[], string]>([
  ['a button of a row', INVOICES, [['e8', ASKS]], 'Bauer GmbH 120 €\nAre you sure?'],
  [
    'the menu of a row without any role',
    MEMBERS,
    [
      ['e4', MENU],
      ['e21', ASKS],
    ],
    'Anna Weber\nAre you sure?',
  ],
  ['a menu that has no role', MEMBERS, [['e7', LINKS]], 'Anna Weller'],
  [
    'a button of a row, after a press in it',
    MEMBERS,
    [
      ['e7', ASKS],
      ['e33', ASKS],
    ],
    'Anna Weller\nAre you sure?',
  ],
])('the card of a question that was asked by %s tells that thing alone', (_, page, presses, shown) => {
  const press = (target: string) =>
    ({ proposal: { tool: 'browser_click' }, args: { target } }) as Parameters<typeof openedOn>[0];
  const rest = { url: 'https://office.example/', fieldState: [], forms: [], frames: {}, document: 1 };
  let seen = { ...rest, snapshot: page };
  let before: Parameters<typeof openedOn>[2] = null;
  for (const [target, popup] of presses) {
    before = { step: press(target), seen, openedOn: openedOn(press(target), seen, before) };
    seen = { ...rest, snapshot: page + popup };
  }
  const last = press('e32');
  expect(reviewedContent(last, seen, openedOn(last, seen, before))).toEqual([
    { label: 'On the page', value: shown },
  ]);
});

test('a button over an open letter is about that letter, and no longer holds once another one is open', () => {
  const webmail = (subject: string) => ({
    url: 'https://mail.example/',
    document: 1,
    at: 0,
    fieldState: [{ target: 'e8', value: '1' }] as unknown as FieldState,
    forms: [],
    frames: {},
    snapshot: `- generic [ref=e1]:
  - table [ref=e2]:
    - row "Tom Recipe" [ref=e3]
    - row "Choir Newsletter" [ref=e4]
  - textbox "Current page" [ref=e8]: "1"
  - generic [ref=e5]:
    - toolbar "Letter" [ref=e6]:
      - button "Delete" [ref=e7]
    - iframe [ref=e9]:
      - main [ref=f1e1]:
        - heading [level=2] [ref=f1e2]:
          - text: ${subject}
          - button "Open" [ref=f1e3]`,
  });
  const press = { proposal: { tool: 'browser_click' }, args: { target: 'e7' } } as Parameters<
    typeof reviewedContent
  >[0];
  const seen = webmail('Newsletter');
  expect(reviewedContent(press, seen)[0]).toEqual({ label: 'On the page', value: 'Newsletter' });
  const action = { tool: 'browser_click', args: { target: 'e7' }, effect: 'commit' } as const;
  expect(changeBeneath(action, seen, webmail('Newsletter'))).toBeNull();
  expect(changeBeneath(action, seen, webmail('Recipe'))).toBe('heading');
});
