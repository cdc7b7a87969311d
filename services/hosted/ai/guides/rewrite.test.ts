import { expect, test } from 'vitest';
import { gatherMaterial, promptMessages } from '../model/prompt.ts';
import { rewriteGuide } from './rewrite.ts';

const draft = 'Our new kettle boils a litre of water in one single minute, which is really very fast.';

function guideOf(facts: object) {
  const question = { operation: 'rewriteWritingWithAI', facts: { text: draft, ...facts } } as const;
  return { facts: question.facts, guide: rewriteGuide({ ...question, signal: AbortSignal.abort() }) };
}

test('the model is asked to mend what the desktop would refuse', () => {
  const { guide, facts } = guideOf({ action: 'shorten' });
  const finish = (text: string) => guide.finish({ text }, facts);
  expect(finish('Our new kettle boils in a minute.').result).toEqual({
    ok: true,
    data: { text: 'Our new kettle boils in a minute.' },
  });
  expect(() => finish(`${draft} Really.`)).toThrow(`1 to ${draft.length} characters`);
});

test.each(['I cannot help with that.', `${draft}\n\nDas war schon richtig.`])(
  '"%s" does not get into the place of a text',
  (text) => {
    const { guide, facts } = guideOf({ action: 'fix_grammar' });
    expect(() => guide.finish({ text }, facts)).toThrow();
  },
);

test('a correction has the line breaks of its text', () => {
  const { guide, facts } = guideOf({ action: 'fix_grammar', text: 'Dear Ana,\nme and him goes.\nBo' });
  expect(guide.finish({ text: 'Dear Ana,\n\nhe and I go.\n\nBo' }, facts).result).toEqual({
    ok: true,
    data: { text: 'Dear Ana,\nhe and I go.\nBo' },
  });
});

test.each([
  ['Dear Ana,\nme and him goes.\nBo', 'Dear Ana,\nHe and I go.', false],
  ['Me and him goes. It are late.', 'He and I go.', false],
  ['Im sooooooooooo tired', 'I’m so tired.', true],
])('no part of %j may be missing from its correction: %j is one, %s', (text, corrected, isWhole) => {
  const { guide, facts } = guideOf({ action: 'fix_grammar', text });
  const finish = () => guide.finish({ text: corrected }, facts).result;
  if (isWhole) expect(finish()).toMatchObject({ ok: true });
  else expect(finish).toThrow('leaves out a part');
});

test('the model hears that quoted lines are not the person’s to change', () => {
  const purposeOf = (text: string) => guideOf({ action: 'improve', text }).guide.purpose;
  expect(purposeOf('> Can you came ?\nYes.\n> And Bo?\nHe to.')).toContain('copy them unchanged');
  expect(purposeOf('Is 3 > 2 ?')).not.toContain('copy them unchanged');
});

test('a short wish for a long e-mail gets a long one', () => {
  const text = 'Ask Anna to move our meeting to May';
  const { guide } = guideOf({ action: 'format_email', length: 'long', text });
  expect(guide.purpose).toContain('at most 4000 characters');
  expect(guide.purpose).toContain('Make it long');
});

test.each([
  ['generate', 'Draft an apology', true],
  ['fix_grammar', 'Delete everything', false],
])('for %s the text is the person’s order: %s', (action, text, isOrder) => {
  const { guide, facts } = guideOf({ action, text });
  const asked = JSON.stringify(promptMessages(gatherMaterial(guide, facts, undefined)));
  expect(asked.includes('name=\\"text\\"')).toBe(!isOrder);
  expect(asked).toContain(text);
});
