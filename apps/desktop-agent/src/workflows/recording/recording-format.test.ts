/*
 * Tests how recordings are cleaned, refused, cut before approval and put into words. The samples
 * are bare steps, mostly without a start address, so that no opening goto is added and the counts
 * are those of the given steps.
 */
import { expect, test } from 'vitest';

import { validateRecordedWorkflowFacts } from '#shared/skills/browser-skill-facts.ts';
import type { RecordedStep } from '#shared/workflows/recording.ts';
import {
  assertRecordingCanBeSaved,
  deedName,
  recordedWorkflowFacts,
  recordingBeforeApproval,
  sanitizeRecording,
} from './recording-format.ts';

const post = { submit: true, formMethod: 'post' } as const;
const type = (value: string): RecordedStep => ({ action: 'fill', selector: '#text', value });
/**
 * The textarea matters: Enter in an input is not judged by the text around it.
 */
const enter: RecordedStep = {
  action: 'press',
  selector: '#text',
  key: 'Enter',
  control: { tag: 'textarea' },
};

// The number is how many steps come before the one that sends. For the line between two, "Tea"
// stands above the break and "Milk" still ends the text, so Enter only began a line and all three
// steps remain. In the last row Enter is third, but the typing before it would save itself, so the
// cut moves back to after the click.
test.each<[string, number, RecordedStep[]]>([
  ['a form is sent', 1, [type('Hi'), { action: 'click', selector: '#go', control: post }]],
  ['a chat message is sent', 1, [type('Hi'), enter]],
  ['a second one is sent', 1, [type('Hi'), enter, type('You there?\nHello'), enter]],
  ['lines are written', 3, [type('Dear all,'), enter, type('Dear all,\nplease read')]],
  ['a line is put between two', 3, [type('Tea\nMilk'), enter, type('Tea\nEggs\nMilk')]],
  ['paragraphs are written', 3, [type('Dear all,'), { ...enter, nextLine: true }, type('please read')]],
  [
    'a field is left by Enter, and saves itself in any case',
    1,
    [{ action: 'click', selector: '#name' }, type('New name'), { ...enter, leaves: true, control: post }],
  ],
])('where %s, %i steps may run at most, whatever the AI says', (_what, most, steps) => {
  // 99 is more than any row has, so the limit comes from the recording alone.
  expect(recordingBeforeApproval({ steps }, 99, 'form_fill').steps).toHaveLength(most);
});

test('Enter in a field that is filled in is told as what is missing', () => {
  const names = [enter, { ...enter, control: { tag: 'button' } }].map((step) =>
    deedName({ ...step, label: 'Add' }),
  );
  expect(names).toEqual(['pressing Enter in “Add”', '“Add”']);
});

test('a long text is kept whole, or the recording is refused', () => {
  // 10 characters times 5000 make 50,000, the longest text that is kept; one more is refused. The
  // blank at the end must survive too, as typed text is not trimmed.
  const letter = 'Dear all. '.repeat(5000);
  expect(assertRecordingCanBeSaved({ steps: [type(letter)] }).steps).toMatchObject([{ value: letter }]);
  expect(() => assertRecordingCanBeSaved({ steps: [type(`${letter}!`)] })).toThrow('it was too long');
});

// In the rows that are saved the step itself is dropped without counting as a loss.
test.each<[string, RecordedStep[], boolean]>([
  ['a click on what nothing tells apart', [{ action: 'click', selector: '' }], false],
  ['more clicks than are kept', Array(201).fill({ action: 'click', selector: '#more' }), false],
  ['a drag whose end nothing tells apart', [{ action: 'drag', selector: '#a', destination: {} }], false],
  [
    'a key within a time, which its value tells',
    [{ action: 'press', selector: '#at', key: 'Tab', control: { tag: 'input', inputType: 'time' } }],
    true,
  ],
  ['a password, which is never kept', [{ action: 'fill', selector: '', sensitive: true }], true],
])('a recording that would lose a step is refused: %s', (_what, steps, isSaved) => {
  const save = () => assertRecordingCanBeSaved({ startUrl: 'https://a.test/', steps });
  // The one step left is the goto made from the start address.
  if (isSaved) expect(save().steps).toHaveLength(1);
  else expect(save).toThrow('could not be kept');
});

// The first and last rows hold the same digits: plain under “Order number” they are kept, grouped
// under “Number” they are dropped.
test.each([
  ['Order number', '4021778812034455', true],
  ['Sendungsnummer', '00340434161094042', true],
  ['Order number', '4111 1111 1111 1111', false],
  ['Number', '4021-7788 1203-4455', false],
])('of long numbers only those of cards are left out: %s %s', (label, value, isKept) => {
  const { steps } = sanitizeRecording({ steps: [{ action: 'fill', selector: '#a', label, value }] });
  expect(steps.map((step) => step.value)).toEqual(isKept ? [value] : []);
});

test('the service understands the facts of a nameless control beside a whole calendar', () => {
  // 460 characters, well over the 240 that the words beside a control and a whole phrase may each
  // have.
  const words = 'January February March '.repeat(20);
  // It has no label, role or control, so its phrase calls it just “control” and relies on the
  // words beside it.
  const arrow = { action: 'click', selector: '.next', beside: { look: 'span', words, place: 0, among: 1 } };
  const facts = recordedWorkflowFacts({ name: 'Pick a day' }, { steps: [arrow] });
  expect(facts.steps).toEqual([expect.stringMatching(/^click .* January February/)]);
  expect(validateRecordedWorkflowFacts(facts)).toBe(true);
});
