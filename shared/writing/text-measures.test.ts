/*
 * Checks how two versions of a text are compared: the old one, and the same text corrected,
 * rewritten or translated. `differences` pairs stretches of the old text with stretches of the new
 * one, and together they must turn one into the other. `differencesAround` also takes phrases
 * marked in the old text, and finds each one's place in the new text or counts it as missing.
 * `movedCaret` carries a caret across the same change. Positions are string offsets with the end
 * left out, as `slice` takes them.
 */
import { expect, test } from 'vitest';

import { createTextMeasures, type Stretch } from './text-measures.in-page.ts';

const { differences, differencesAround } = createTextMeasures();

// The last column lists what is cut from the old text. An empty string there is a pure insertion,
// where `start` equals `end`: 'One.\nThree.' loses nothing when 'Two.' comes between.
test.each([
  [
    'a word in each of two lines',
    'Me goes.\nSame.\nTeh end.',
    'I go.\nSame.\nThe end.',
    ['Me', 'goes', 'Teh'],
  ],
  ['a word that is too many', 'very very good', 'very good', ['very ']],
  ['a line between', 'One.\nThree.', 'One.\nTwo.\nThree.', ['']],
  ['a line less', 'One.\nTwo.\nThree.', 'One.\nThree.', ['\nTwo.']],
  ['a new first line', 'One.', 'Dear Ada,\n\nOne.', ['']],
  ['two lines made one', 'See it.\nThen goes home.', 'See it and then go home.', ['.\nThen', 'goes']],
  ['a line made two', 'See it. Go home.', 'See it.\n\nGo home.', [' ']],
  [
    'a line more above a list and its end',
    'Hello, it are good.\nfrist point\nsecond point\nSee you on monday.',
    'Hi!\nIt is good.\nfirst point\nsecond point, too\nWe meet on Monday.',
    ['Hello, it', 'are', 'frist', '', 'See', 'you', 'monday'],
  ],
  [
    'a line less, and one more further down',
    'Look at the plan.\nfirst point\nsecond point\nBest Bo',
    'first point\nsecond point\nBest\nBo',
    ['Look at the plan.\n', ' '],
  ],
  ['lines in another order', 'two\none', 'one\ntwo', ['two', 'one']],
  ['nothing', 'One.\nTwo.', 'One.\nTwo.', []],
])('what differs is found and leads from one text to the other: %s', (_, before, after, stretches) => {
  const found = differences(before, after);
  expect(found.map(({ start, end }) => before.slice(start, end))).toEqual(stretches);
  // Goes from the last difference to the first, because each replacement shifts all that follows
  // it. The offsets of the earlier ones still fit the old text only in this order, and only if the
  // list ascends without overlaps.
  const rebuilt = found.reduceRight(
    (text, { start, end, newStart, newEnd }) =>
      text.slice(0, start) + after.slice(newStart, newEnd) + text.slice(end),
    before,
  );
  expect(rebuilt).toBe(after);
});

test.each([
  ['Please send the project plan before then.', 'Wir müssen vorher den Projektplan schicken.', 'Projektplan'],
  [
    'Please send the project plan before then.',
    'Hay que enviar el plan del proyecto antes.',
    'plan del proyecto',
  ],
  ['Please send the project plan before then.', 'Das geht nicht.', undefined],
])('a phrase is found again in a translation: %s', (before, after, expected) => {
  const start = before.indexOf('project');
  const end = start + 'project plan'.length;
  const { found, missing } = differencesAround(before, after, [{ start, end }]);
  // The marked phrase must come back as a stretch with exactly its own bounds, here 16 to 28. A
  // wider stretch that merely contains it would not count.
  const place = found.find((each) => each.start === start && each.end === end);
  expect(place && after.slice(place.newStart, place.newEnd)).toBe(expected);
  expect(missing).toBe(expected ? 0 : 1);
});

test.each([
  ['in a text with as many lines', 'Plan for the week\nTell Ann about the report.', undefined],
  ['in a text with more lines', 'Plan for the week\nTell Ann about the report.\nThank you.', undefined],
  ['in a translation', 'Plan für die Woche\nBitte den Plan lesen.', 'Plan'],
])('a phrase does not get onto words of another line: %s', (_, after, expected) => {
  // The first line has a doubled "the" and a "Plan" of its own, so it offers words much like the
  // phrase, which stands in the second line at 26.
  const before = 'Plan for the the week\nSee the plan and tell Ann.';
  const start = before.indexOf('the plan');
  const end = start + 'the plan'.length;
  const { found } = differencesAround(before, after, [{ start, end }]);
  const place = found.find((each) => each.start === start && each.end === end);
  expect(place && after.slice(place.newStart, place.newEnd)).toBe(expected);
});

test.each([
  ['teh', 'I like teh aple, then the tea.', 'I like the apple, then the tea.', 'the'],
  ['Wep', 'Our Wep sitte is up. We know.', 'Our Web site is up. We know.', 'Web'],
  ['teh plan', 'See teh plan tomorow, or the plane.', 'See the plan tomorrow, or the plane.', 'the plan'],
])(
  'a corrected phrase stays where it was, whatever else is like it: %s',
  (phrase, before, after, expected) => {
    const start = before.indexOf(phrase);
    const { found, missing } = differencesAround(before, after, [{ start, end: start + phrase.length }]);
    // Only the start is compared, so the expected words alone tell how far the place reaches:
    // "Web" for "Wep", without the corrected "site" after it.
    const place = found.find((each) => each.start === start);
    expect(place && after.slice(place.newStart, place.newEnd)).toBe(expected);
    expect(missing).toBe(0);
  },
);

test('a phrase that went does not get onto words beyond one that stays', () => {
  const before = 'As agreed, here is the project plan; their are three things.';
  const [phrase, kept] = ['agreed', 'project plan'].map((words) => {
    const start = before.indexOf(words);
    return { start, end: start + words.length };
  }) as [Stretch, Stretch];
  const after = 'Here is the project plan. We need three things.';
  const { found, missing } = differencesAround(before, after, [phrase], [kept]);
  expect(missing).toBe(1);
  // Two stretches overlap when each starts before the other ends. "project plan" lies at 23 to 35,
  // so a difference that ends at 23 merely touches it and is allowed.
  expect(found.some(({ start, end }) => start < kept.end && end > kept.start)).toBe(false);
});

test('a phrase that is a part of a word does not get onto a word that is like it', () => {
  const [before, after] = ['The websitte is up. We know.', 'The page is up. We know.'];
  // Offsets 4 to 7 mark just "web" inside "websitte". The whole word is then the difference, and
  // the marked part counts as missing instead of landing on "page".
  const { found, missing } = differencesAround(before, after, [{ start: 4, end: 7 }]);
  expect(found.map(({ start, end }) => before.slice(start, end))).toEqual(['websitte']);
  expect(missing).toBe(1);
});

test('a caret stays in its paragraph, however much of the text is written anew', () => {
  const before = 'Hi.\nIt were nise, I has read it.\nPrise\nWieght\nPlease tell if teh plan are good.\nBo';
  const after =
    'Hi.\nI enjoyed your letter, and have read it.\nDetails:\nPrice\nWeight\nPlease say whether the plan suits you.\nBest, Bo';
  // Counts lines from 1: the line breaks before the caret, plus one.
  const line = (text: string, caret: number) => text.slice(0, caret).split('\n').length;
  const { movedCaret } = createTextMeasures();
  const moved = (word: string) => line(after, movedCaret(before.indexOf(word), before, after));
  expect([moved('nise'), moved('Wieght'), moved('plan')]).toEqual([2, 5, 6]);
});
