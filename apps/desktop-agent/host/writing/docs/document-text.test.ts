import { expect, test, vi } from 'vitest';
import type { ClipboardContent, PageView } from '#shell/types/index.ts';
import { createClipboardGuard } from './clipboard-guard.ts';
import { createDocumentReader, judgeInsertion, judgeReplacement, type Verdict } from './document-text.ts';
import { pageAround } from './editor-hands.ts';

test.each<[string, string, string, string, string, Verdict]>([
  ['in its second place', 'a b a', 'a b c', 'a', 'c', 'applied'],
  ['nothing but white space moved', 'a  b\r\n', '\ufeffa b', 'a', 'c', 'unchanged'],
  ['gone without a successor', 'a b c', 'a c', 'b', 'x', 'deleted'],
  ['worded otherwise in the export', '* one', '* two', '- one', 'two', 'applied'],
  ['it was there before', '* one two', '* one two.', '- one', 'two', 'different'],
  ['something else changed, too', 'a b c', 'x y c', 'b', 'y', 'different'],
])('a replacement: %s', (_, before, after, replaced, replacement, verdict) => {
  expect(judgeReplacement(replaced, replacement)(before, after)).toBe(verdict);
});

test.each<[string, string, string, Verdict]>([
  ['One.', 'One.\n\nTwo.', 'Two.', 'applied'],
  ['One. Two.', 'One. New.', 'New.', 'deleted'],
  ['One.', 'One. Tow.', 'Two.', 'different'],
])('an insertion makes of %j %j', (before, after, inserted, verdict) => {
  expect(judgeInsertion(inserted)(before, after)).toBe(verdict);
});

test('a deletion counts only when it is seen twice in a row, and a web page is no document', async () => {
  const answers = ['a c', '<!DOCTYPE html>', 'a c'];
  const fetchExport = vi.fn(async () => ({ status: 200, body: Buffer.from(answers.shift() ?? 'a c') }));
  const reader = createDocumentReader(fetchExport, async () => {});
  const verify = () => reader.verify({} as PageView, '', 'a b c', judgeReplacement('b', 'x'));
  expect(await verify()).toEqual({ verdict: 'different' });
  expect(await verify()).toEqual({ verdict: 'deleted' });
  answers.push(' <html>', 'a');
  expect(await reader.read({} as PageView, '')).toBe('a');
});

test('a page grows around the caret until its neighbours no longer fit', () => {
  const lines = [600, 3000, 600, 10].map((length) => 'x'.repeat(length));
  expect(pageAround(lines, 1, 4000)).toEqual([1, 3]);
  expect(pageAround(['a'], 0)).toEqual([0, 0]);
});

/** A clipboard with what some program has put there. */
function clipboardWith(formats: readonly string[], content: ClipboardContent) {
  let now = content;
  const write = async (next: ClipboardContent) => {
    now = next;
  };
  const clipboard = {
    formats: async () => formats,
    read: async () => now,
    write,
    clear: () => write({ text: '' }),
  };
  return { guard: createClipboardGuard(clipboard), content: () => now };
}

test('only a clipboard that can be given back is borrowed, and a newer copy stays', async () => {
  const refused = [['text/plain', 'text/uri-list'], ['x-special/copied-files'], ['text/rtf', 'app/private']];
  for (const formats of refused)
    expect(await clipboardWith(formats, { text: 'a' }).guard.snapshot()).toEqual({ ok: false });

  const { guard, content } = clipboardWith(['text/plain', 'app/private'], { text: 'a\r\nb' });
  const saved = await guard.snapshot();
  expect(saved).toEqual({ ok: true, lossy: true, saved: { text: 'a\r\nb' } });
  await guard.put('ours');
  expect(await guard.restore({ text: 'a\r\nb' }, 'ours')).toBe(true);
  expect(content()).toEqual({ text: 'a\r\nb' });
  await guard.put('newer');
  expect(await guard.restore({ text: 'a' }, 'ours')).toBe(true);
  expect(content()).toEqual({ text: 'newer' });
});
