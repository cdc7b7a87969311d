import { expect, test, vi } from 'vitest';
import type { PageView } from '#shell/types/index.ts';
import { resolveDictationTarget, type VoiceDictationTarget } from './dictation-target.ts';
import { createTextInsertion } from './insert-text.ts';

const EDITOR = { pid: 7, name: 'Editor' };

function open(target: VoiceDictationTarget | undefined, { available = true, selected = true } = {}) {
  const runAppleScript = vi.fn(async (_script: string, _args?: readonly string[]) => 'ok');
  const stepAside = vi.fn(async () => {});
  const insertion = createTextInsertion({
    sessions: { target, stepAside },
    runAppleScript,
    dictationAvailable: () => available,
    isSelected: () => selected,
    appName: 'Orvanta',
  });
  return { ...insertion, runAppleScript, stepAside };
}

test('text is pasted where the person was typing, and sent by a key', async () => {
  const desk = open({ ...EDITOR, refocusPoint: { x: 3, y: 4 } });
  const dictated = '" & (do shell script "x") & "';
  expect(await desk.insertVoiceText(` ${dictated} `)).toEqual({ ok: true, targetName: 'Editor' });
  const [script = '', args] = desk.runAppleScript.mock.calls[0] ?? [];
  expect(args).toEqual([dictated, '7', '3', '4', 'true']);
  expect(script).not.toContain('shell');
  await open(EDITOR).submitVoiceText();
  await desk.submitVoiceText();
  expect(desk.runAppleScript.mock.calls[1]?.[1]).toEqual(['7', '3', '4', 'true']);
  expect(desk.stepAside).toHaveBeenCalledTimes(2);
});

test.each([
  ['System Events got an error: not allowed assistive access. (-1719)', /^Allow Orvanta in System Settings/],
  ['Can’t get process', /^Editor is no longer available\. Select its text field/],
])('a failure is explained: %s', async (failure, error) => {
  const desk = open(EDITOR);
  desk.runAppleScript.mockRejectedValue(new Error(failure));
  expect(await desk.insertVoiceText('Hello')).toEqual({ ok: false, error: expect.stringMatching(error) });
});

test('a field of a page gets its text from the page, while it is the one on screen', async () => {
  const insert = vi.fn(async () => ({ ok: true }));
  const field = { ...EDITOR, fieldTarget: { page: {} as PageView, insert } };
  const desk = open(field);
  expect(await desk.insertVoiceText('Hello')).toMatchObject({ ok: true });
  expect(insert).toHaveBeenCalledWith('Hello');
  expect(await desk.submitVoiceText()).toMatchObject({ ok: false });
  insert.mockResolvedValue({ ok: false });
  expect(await desk.insertVoiceText('Hello')).toMatchObject({ error: expect.stringContaining('transcript') });
  const away = open(field, { selected: false });
  expect(await away.insertVoiceText('Hello')).toMatchObject({ error: expect.stringContaining('selected') });
  expect([desk.runAppleScript.mock.calls, away.stepAside.mock.calls]).toEqual([[], []]);
});

test('without text, a target or dictation nothing is pressed', async () => {
  const desks = [open(EDITOR), open(undefined), open(EDITOR, { available: false })];
  const texts = [' ', 'Hello', 'Hello'];
  for (const [index, desk] of desks.entries()) {
    expect(await desk.insertVoiceText(texts[index] ?? '')).toMatchObject({ ok: false });
    expect([desk.stepAside.mock.calls, desk.runAppleScript.mock.calls]).toEqual([[], []]);
  }
});

test('our own window is only dictated into when the person was typing in it', () => {
  const own = { pid: 5, name: '', currentPid: 5 };
  expect(resolveDictationTarget(own)).toBeUndefined();
  expect(resolveDictationTarget({ ...own, allowCurrentApp: true })).toEqual({
    pid: 5,
    name: 'the previous app',
  });
  expect(resolveDictationTarget({ ...own, pid: Number.NaN })).toBeUndefined();
});
