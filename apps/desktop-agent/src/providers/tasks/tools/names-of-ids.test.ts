/*
 * Checks how the ids in a call's arguments are told by what earlier calls have read. A transcript
 * of results goes in; out come names or telling members for the ids, the records as they stood
 * before the change, and whether a summary speaks of another record. The later tests turn to
 * `withLeftOut`, which adds to the arguments what an update would drop or replace. Each test makes
 * its own transcript, and none depends on another.
 */
import { expect, test } from 'vitest';

import { withLeftOut } from './left-out.ts';
import { namesAnother, namesOfIds, withNamesOfIds } from './names-of-ids.ts';
import { recordsBefore } from './records-before.ts';

test('an id with more digits than a number holds is named, and its record is known once it is gone', () => {
  // The id is written into the JSON text as bare digits. A plain `JSON.parse` would make
  // 9007199254740999 into 9007199254741000, and the id in the call would match nothing.
  const event = (id: string, more = '') => `{"id":${id},"title":"Lunch ${id.at(-1)}"${more}}`;
  const read = (result: string) => ({ tool: 'read', arguments: {}, result });
  const transcript = [
    read(`[${event('9007199254740997')},${event('9007199254740999')}]`),
    read(event('9007199254740999', ',"start":"12:30","guests":["Jo"]')),
    read(event('9007199254740999', ',"start":"13:30","guests":["Jo"]')),
    read(`[${event('9007199254740999')}]`),
  ];
  const body = { id: '9007199254740999' };
  expect(namesOfIds(body, transcript)).toEqual([{ of: body.id, name: 'Lunch 9' }]);
  // The last read is a list that gives no more than id and title, yet start and guests are still
  // known from the reads before it. Of the two starts the later one counts, 13:30.
  expect(recordsBefore(body, transcript).map((record) => JSON.parse(record))).toEqual([
    { id: body.id, title: 'Lunch 9', start: '13:30', guests: ['Jo'] },
  ]);
});

test('of a long record all but its longest members is known once it was changed', () => {
  const record = { id: 7, name: 'Ola', notes: 'Paid. '.repeat(900), phone: '555 0101' };
  const transcript = [{ tool: 'read', arguments: {}, result: JSON.stringify(record) }];
  // The notes are 5,400 characters long. They are dropped whole and named after the JSON, so this
  // string, unlike that of a short record, can't be parsed as it stands.
  expect(recordsBefore({ id: 7 }, transcript)).toEqual([
    '{"id":7,"name":"Ola","phone":"555 0101"} without its notes',
  ]);
});

test('a call that changes several records names each, and all are known once they were changed', () => {
  const tasks = ['Rent', 'Ferry', 'Oven', 'Plants', 'Bath'].map((title, at) => ({
    id: `c_${at}`,
    title,
    owner_id: 'u1',
  }));
  // Four tasks stand in a list and the first one by itself after it. The records are still
  // expected in the order in which the call names them, c_0 first.
  const transcript = [{ tool: 'read', arguments: {}, result: { tasks: tasks.slice(1), more: tasks[0] } }];
  const body = { tasks: tasks.map(({ id }) => ({ id, owner_id: 'u2' })) };
  expect(withNamesOfIds(body, namesOfIds(body, transcript))).toEqual({
    tasks: tasks.map(({ id, title }) => ({ id: `${id} (“${title}”)`, owner_id: 'u2' })),
  });
  // The records hold the owner from before the change, u1. The new owner u2 has no record here, so
  // above it stays a bare id.
  expect(recordsBefore(body, transcript).map((record) => JSON.parse(record))).toEqual(tasks);
});

test('a record has the name of another of its ids only where the call does not name it by its own', () => {
  const mail = { id: 'm1', threadId: 't1', subject: 'Lunch' };
  const transcript = [{ tool: 'read', arguments: {}, result: mail }];
  expect(namesOfIds({ threadId: 't1' }, transcript)).toEqual([{ of: 't1', name: 'Lunch' }]);
  const trip = { tool: 'read', arguments: {}, result: { ref: 'T-4', title: 'Hotel' } };
  expect(namesOfIds({ ref: 'T-4' }, [trip])).toEqual([{ of: 'T-4', name: 'Hotel' }]);
  // Both ids lead to the same mail, but it is told once, under its own id m1. Otherwise the thread
  // would seem to be called "Lunch" as well.
  expect(namesOfIds({ mailId: 'm1', threadId: 't1' }, transcript)).toEqual([{ of: 'm1', name: 'Lunch' }]);
});

test('a short number is named when the argument calls it one', () => {
  const members = [
    { member_no: 12, name: 'Tom Berg' },
    { member_no: 13, name: 'Tom Bergmann' },
  ];
  const transcript = [{ tool: 'list_members', arguments: {}, result: { members } }];
  // 13 is too short to pass for an id by its digits, so the argument's name has to say it, in the
  // singular, the plural or another spelling. As a count of guests the same 13 stays unnamed.
  for (const body of [{ member_no: 13 }, { member_nos: [13] }, { memberNr: 13 }])
    expect(namesOfIds(body, transcript)).toEqual([{ of: '13', name: 'Tom Bergmann' }]);
  expect(namesOfIds({ guests: 13 }, transcript)).toEqual([]);
});

test('what has no name is told by what it says, and an id is known in any argument', () => {
  const trip = (id: number, who: string, from: string) => ({ id, status: 'booked', who, car: 'k1', from });
  // The trips share their status and car, so these would tell none from another. What is shown is
  // who and from, which differ.
  const trips = [
    trip(501, 'Mara', '2027-01-15'),
    trip(502, 'Ada', '2027-01-09'),
    trip(503, 'Ada', '2027-02-08'),
  ];
  const cars = [
    { of: 'k1', name: 'Kombi' },
    { of: 'k2', name: 'Kombi XL' },
    { of: '2', name: 'Bus' },
  ];
  // The page number equals the id of the last trip, 503, and must not be taken for a record of its
  // own.
  const transcript = [
    { tool: 'read', arguments: {}, result: { page: { number: 503, size: 20 }, trips, cars } },
  ];
  const shown = (body: object) => withNamesOfIds(body, namesOfIds(body, transcript));
  expect(shown({ ids: [501, 503] })).toEqual({
    ids: ['501 (Who: Mara; From: 2027-01-15)', '503 (Who: Ada; From: 2027-02-08)'],
  });
  // `car` doesn't sound like an id, but k2 looks like one with its letter and digit. The 2 in
  // `seats` does not, even though a car with that id was read.
  expect(shown({ car: 'k2', seats: '2', title: 'Kombi' })).toEqual({
    car: 'k2 (“Kombi XL”)',
    seats: '2',
    title: 'Kombi',
  });
});

test.each([
  [{ uid: 'u8', role: 'owner' }, '', 'Full name: Ruth Adams; Role: viewer'],
  [{ changes: [{ sku: 'BLB-10', price: 590 }] }, 'Tulips, 50 pieces', undefined],
  [{ order: 9010, cents: 4250 }, '', 'Placed: 2026-12-30'],
  [{ order_id: 9010 }, '', 'Placed: 2026-12-30'],
  [{ task_gid: '120' }, 'Pay rent', undefined],
  [{ parcel: 7702, text: 'It is late' }, '', 'Customer: Ana'],
  [{ invoice: '2026-119' }, '', 'Customer: Ana'],
  [{ invoice: '2026-12' }, '', 'Customer: Kim'],
])('%j is told by its record, whatever that calls its id', (body, name, apart) => {
  // The records call their ids `uid`, `sku`, `order`, `gid` and `no`, and have neighbours that
  // differ in little. The two orders share customer and cents, so the day they were placed is all
  // that tells 9010 from 9001.
  const result = {
    staff: [
      { uid: 'u7', full_name: 'Ruth Adler', role: 'editor', manager: 'u9' },
      { uid: 'u8', full_name: 'Ruth Adams', role: 'viewer', manager: 'u9' },
    ],
    products: [
      { title: 'Tulips', sku: 'BLB-01' },
      { title: 'Tulips, 50 pieces', sku: 'BLB-10' },
    ],
    orders: [
      { order: 9001, customer: 'Kim', cents: 4250, placed: '2026-12-28' },
      { order: 9010, customer: 'Kim', cents: 4250, placed: '2026-12-30' },
    ],
    tasks: [{ gid: '120', name: 'Pay rent' }],
    parcels: [
      { no: 7701, customer: 'Kim' },
      { no: 7702, customer: 'Ana' },
    ],
    invoices: [
      { no: '2026-12', customer: 'Kim' },
      { no: '2026-119', customer: 'Ana' },
    ],
    days: [
      { day: '2027-01-04', who: 'Kim' },
      { day: '2027-01-05', who: 'Ana' },
    ],
    sums: [{ cents: 4250, currency: 'EUR' }],
    start: { time: '2027-01-05T10:00', zone: 'Europe/Oslo' },
    page: ['p', 'p', 'h2'].map((type, at) => ({ type, text: `Line ${at}` })),
  };
  const transcript = [{ tool: 'read', arguments: {}, result }];
  const told = namesOfIds(body, transcript);
  // `of` is text even where the call gives a number. The list must have exactly one entry, so the
  // 4250 cents and the text beside an id may not be told as records.
  expect(told).toEqual([{ of: expect.any(String), name, ...(apart && { apart }) }]);
  expect(recordsBefore(body, transcript)).toHaveLength(1);
  // Who is only mentioned in a record isn't it, and what several may have in common is no id.
  const others = { uid: 'u9', id: 9010, line_id: 4250, cents: 4250, type: 'h2', time: '2027-01-05T10:00' };
  // A full date has digits enough for a long number but is ruled out as one. "2026-12" in the
  // table above has no day and still counts as an invoice's number.
  expect(namesOfIds({ day: '2027-01-05' }, transcript)).toEqual([]);
  expect(namesOfIds(others, transcript)).toEqual([]);
});

test.each([
  [
    '| Id | What | Who | Paid |\n|---|---|---|---|\n| 14 | Bread | Lea | 3 |\n| 3 | Milk | Tom | 14 |',
    'Bread; Lea; 3',
  ],
  ['Bread for Lea (id: 14)\nMilk, 14 bottles (id: 3)', 'Bread for Lea (id: 14)'],
  ['14  Bread  Lea\n3  Milk  Tom', 'Bread; Lea'],
  // Nobody knows which is meant, or the line says nothing more.
  ['#14 Bread\n#14 Milk', ''],
  ['Id: 14\nId: 15\nWhat: Bread', ''],
  ['14.50 for bread\n14 May: milk\n114 | Tea', ''],
])('in %j, 14 is %j', (result, apart) => {
  // The 3 is the id of another line in the first three results. Under `amount` it is a sum, so
  // Milk must not be told.
  const body = { id: 14, amount: 3 };
  // The same text is tried bare, within `result`, and beside an empty `structuredContent`, which
  // must not hide it.
  for (const said of [result, { result }, { text: result, structuredContent: {} }]) {
    const transcript = [{ tool: 'list', arguments: {}, result: said }];
    expect(namesOfIds(body, transcript)).toEqual(apart ? [{ of: '14', name: '', apart }] : []);
    // Finds the line that has both 14 as a word of its own and Bread. It is expected back
    // unchanged, with the bars of a table row, while `apart` has its cells without the id.
    const line = result.split('\n').find((one) => /\b14\b.*Bread|Bread.*\b14\b/.test(one));
    expect(recordsBefore(body, transcript)).toEqual(apart ? [line] : []);
  }
});

test('a record that an app tells in lines of their own is named and kept whole', () => {
  const result = '# Work permits\nid: 904\ntags: work\n\n# Wi-Fi\nid: 905\ntags: home';
  const transcript = [{ tool: 'search', arguments: {}, result }];
  expect(namesOfIds({ ids: [904] }, transcript)).toEqual([
    { of: '904', name: '', apart: '# Work permits; tags: work' },
  ]);
  // A blank line ends the record, so nothing of Wi-Fi gets in. Here its lines are joined with bars
  // and keep the id; in `apart` the id is left out, as it is told already.
  expect(recordsBefore({ ids: [904] }, transcript)).toEqual(['# Work permits | id: 904 | tags: work']);
});

test('a line that was read again counts as it stands now', () => {
  const read = (result: string) => ({ tool: 'list', arguments: {}, result });
  const transcript = [read('exp_14 Bread 3.00'), read('| Tell me: exp_14 Bread 4.00')];
  const body = { expense_id: 'exp_14', user_id: 'me', parent_id: '' };
  // Both reads have a line for exp_14, and the later one replaces the earlier: 4.00, not 3.00. The
  // line is kept with the words before the id.
  expect(recordsBefore(body, transcript)).toEqual(['| Tell me: exp_14 Bread 4.00']);
  // Neither "me" nor the empty parent has a record, though both arguments are named like ids, so
  // one entry is left.
  expect(namesOfIds(body, transcript)).toHaveLength(1);
});

test('an id is known by the line that it begins, also in an argument that is called like its thing', () => {
  const result =
    'r10 — Tue 12 Jan 10am — Parish hall\nr11 — Tue 19 Jan 7pm — Room b2\n4471 — Paul\n2026/7 — Ana';
  const transcript = [{ tool: 'list', arguments: {}, result }];
  // "10am" and "b2" have the looks of an id too, and both occur in these lines. They begin none,
  // so the line of r11 is not taken for a record of this call.
  expect(recordsBefore({ rehearsal: 'r10', start: '10am', place: 'b2' }, transcript)).toEqual([
    'r10 — Tue 12 Jan 10am — Parish hall',
  ]);
  expect(recordsBefore({ order: 4471 }, transcript)).toEqual(['4471 — Paul']);
  expect(recordsBefore({ invoice: '2026/7' }, transcript)).toEqual(['2026/7 — Ana']);
});

test.each<[string, object, boolean]>([
  ['Delete the task Buy cables', { id: 42 }, true],
  ['Delete the task Buy cables', { id: 46 }, false],
  ['Delete the rent', { id: 42 }, false],
  ['Delete the old task', { id: 42 }, false],
  ['The task “Buy cables”', { list_id: 3, title: 'Buy cables' }, false],
])('"%s" names another record than %j: %s', (summary, body, isOther) => {
  // A summary counts as wrong when it has the name of a record other than the one the call names.
  // "The rent" is part of the right name and "the old task" names nobody, so neither is held
  // against the call. In the last case the call itself gives the title "Buy cables".
  const tasks = [
    { id: 42, title: 'Pay the rent' },
    { id: 46, title: 'Buy cables' },
  ];
  const transcript = [{ tool: 'read', arguments: {}, result: { tasks, lists: [{ id: 3, name: 'Home' }] } }];
  expect(namesAnother(summary, body, namesOfIds(body, transcript), transcript)).toBe(isOther);
});

test.each([
  ['The note about the dentist', true],
  ['The note about milk', false],
  ['The old note', false],
])('"%s" names another record than the note that says "Buy milk": %s', (summary, isOther) => {
  // These notes have no title, so the words of their text have to do: "dentist" is in the second
  // alone, while the call names the first.
  const notes = ['Buy milk', 'Call the dentist'].map((text, at) => ({ number: at + 1, text }));
  const transcript = [{ tool: 'read', arguments: {}, result: { notes } }];
  const body = { number: 1 };
  expect(namesAnother(summary, body, namesOfIds(body, transcript), transcript)).toBe(isOther);
});

test.each<[string, object, object]>([
  [
    'orders.update',
    { order_no: 4471, lines: [{ sku: 'TLS-SPD', qty: 1 }] },
    { 'Lines left out': ['Sunflower seeds', { sku: 'POT-3', qty: 2 }] },
  ],
  ['orders.update', { order_no: 4471, lines: [{ sku: 'SED-SUN', qty: 6 }, { sku: 'POT-3' }] }, {}],
  ['updateEvent', { id: 'e1', guests: ['Lou@example.com'] }, { 'Guests left out': ['Kim'] }],
  ['termin_aendern', { id: 'e1', guests: ['Lou@example.com'] }, { 'Guests left out': ['Kim'] }],
  ['gast_hinzufuegen', { id: 'e1', guests: ['ana@example.com'] }, {}],
  ['guests', { id: 'e1', mode: 'append', guests: ['ana@example.com'] }, {}],
  // Only the new guests, and the list of another event.
  ['add_guests', { id: 'e1', guests: ['ana@example.com'] }, {}],
  ['updateEvent', { id: 'e2', guests: ['ana@example.com'] }, {}],
  ['updateEvent', { id: 'e1', club_id: 'c1', guests: [] }, { 'Guests left out': ['Kim', 'Lou'] }],
  ['updateEvent', { event_id: 'e1', club_id: 'c1', guests: [] }, {}],
])('%s with %j tells what it leaves out of a list', (tool, body, leftOut) => {
  const seeds = { name: 'Sunflower seeds', sku: 'SED-SUN', qty: 5 };
  const guests = [
    { email: 'kim@example.com', name: 'Kim' },
    { email: 'lou@example.com', name: 'Lou' },
  ];
  // Lines are compared by their sku, so 6 bags of seeds for 5 is the same line. The pots have no
  // name and are shown as the whole record. With `event_id` and `club_id` alike, Lunch and Chess
  // both have guests, and as it isn't clear whose are meant, nothing is told.
  const result = {
    orders: [{ order_no: 4471, customer: 'Paul', lines: [seeds, { sku: 'POT-3', qty: 2 }] }],
    events: [{ id: 'e1', title: 'Lunch', guests }, { id: 'e2' }],
    clubs: [{ id: 'c1', name: 'Chess', guests: ['Jo'] }],
  };
  const transcript = [{ tool: 'read', arguments: {}, result }];
  const called = { name: tool, inputSchema: {} };
  expect(withLeftOut(called, body, transcript)).toEqual({ ...body, ...leftOut });
  // Within `patch` the addition must stand beside the list it belongs to, not at the top of the
  // arguments.
  expect(withLeftOut(called, { patch: body }, transcript)).toEqual({ patch: { ...body, ...leftOut } });
});

test.each<[string, string, object, object]>([
  ['the earlier note', 'update_contact', { notes: 'Late' }, { 'Notes replaced': 'Back door.\nRing twice.' }],
  ['a line of it', 'update_contact', { notes: 'Ring twice. Late' }, { 'Notes replaced': 'Back door.' }],
  ['nothing beside what is added', 'update_contact', { notes: 'Back door. Ring twice. Late' }, {}],
  [
    'a name with a dot whole',
    'update_contact',
    { site: 'At b.example' },
    { 'Site replaced': 'At a.example' },
  ],
  ['no mere word, and no name', 'update_contact', { status: 'gone', name: 'Kim' }, {}],
  ['nothing that is put beside it', 'add_comment', { notes: 'Late' }, {}],
  ['nothing that it answers', 'answer_contact', { notes: 'We will ring.' }, {}],
])('of a text the card tells what a new one lacks: %s', (_, name, changes, replaced) => {
  // The old notes are split into sentences, and those that the new text lacks are told: "Ring
  // twice. Late" loses "Back door." A dot splits only before a space, so "a.example" stays in one
  // piece. The status is a single word and is passed over.
  const kim = {
    id: 7,
    name: 'Kim Roth',
    status: 'new',
    notes: 'Back door. Ring twice.',
    site: 'At a.example',
  };
  const transcript = [{ tool: 'get_contact', arguments: { id: 7 }, result: kim }];
  const body = { id: 7, ...changes };
  expect(withLeftOut({ name, inputSchema: {} }, body, transcript)).toEqual({ ...body, ...replaced });
});

test.each<[string, string, readonly string[], object, object]>([
  [
    'takes the whole record',
    'update_task',
    ['id', 'title'],
    { tags: ['home'], notes: 'Ask Kim.', done: true, place: '' },
    { 'Tags left out': ['home'], 'Notes left out': 'Ask Kim.', 'Done left out': true },
  ],
  [
    'takes one that nobody has read',
    'update_task',
    ['id', 'title'],
    {},
    { 'May be emptied': ['Tags', 'Notes', 'Place'] },
  ],
  ['takes a part of it', 'update_task', ['id'], { notes: 'Ask Kim.' }, {}],
  ['has an empty comment beside a status', 'update_task', ['id', 'status'], { notes: 'Ask Kim.' }, {}],
  ['makes a new one', 'create_task', ['title'], { notes: 'Ask Kim.' }, {}],
])('the card tells what may be lost by being left out when a tool %s', (_, name, required, has, told) => {
  // A default shows what the app may put in place of a member that the call leaves out. For a
  // record with known tags, notes and a done task these are losses, while its empty place loses
  // nothing. If the record was read without them, the card can only warn; `done` is not in that
  // warning, as false is no empty value.
  const properties = {
    tags: { type: 'array', default: [] },
    notes: { type: 'string', default: '' },
    place: { type: 'string', default: '' },
    done: { type: 'boolean', default: false },
    due: { default: null },
  };
  const transcript = [{ tool: 'get_task', arguments: { id: 7 }, result: { id: 7, title: 'Call', ...has } }];
  const body = { id: 7, title: 'Call Ana' };
  // The same defaults tell nothing once `required` asks for the id alone, since such a tool takes
  // a part of the record.
  const tool = { name, inputSchema: { properties, required } };
  expect(withLeftOut(tool, body, transcript)).toEqual({ ...body, ...told });
});
