import { expect, test, vi } from 'vitest';
import type { SettingsAskPage } from '../../../contracts/skills/settings-ask.ts';
import { createSettingsAsk } from './settings-ask.ts';

function openAsk() {
  const input = { value: '', focus: vi.fn() };
  const told = new Set<() => void>();
  const state = { taskId: 'task', isWorking: false, hasAttachments: false };
  const subscribe = (listener: () => void) => {
    told.add(listener);
    return () => void told.delete(listener);
  };
  const page = {
    app: null,
    input,
    getTaskId: () => state.taskId,
    isWorking: () => state.isWorking,
    stop: vi.fn(),
    runTurn: vi.fn(async () => null),
    subscribeTask: subscribe,
    subscribeMessages: subscribe,
    draw: vi.fn((draft: string) => {
      input.value = draft;
    }),
    restore: vi.fn(),
    attachments: { hasAttachments: () => state.hasAttachments, setError: vi.fn() },
    voiceInput: { isBusyFor: () => false, stop() {} },
  };
  const ask = createSettingsAsk();
  ask.init(page as unknown as SettingsAskPage);
  const type = (text: string) => {
    input.value = text;
    ask.updateDraft();
  };
  return { ask, page, state, type, tell: () => [...told].forEach((listener) => void listener()) };
}

test('what was typed about the settings is there again, and a later opening ends the earlier', () => {
  const { ask, page, type } = openAsk();
  const [first, second] = [vi.fn(), vi.fn()];
  const end = ask.open(first);
  type('Reject');
  ask.open(second);
  expect(first).toHaveBeenCalledOnce();
  end();
  expect(ask.isActive()).toBe(true);
  ask.refresh();
  expect(page.draw).toHaveBeenLastCalledWith('Reject');
  expect(ask.close()).toBe(true);
  expect(second).toHaveBeenCalledOnce();
  expect(ask.close()).toBe(false);
});

test('what was typed before the application ended is there again', async () => {
  const message = 'Reject everything';
  vi.stubGlobal('orvanBrowser', { readUnsentFields: async () => ({ ok: true, fields: { message } }) });
  const { ask, page } = openAsk();
  ask.open(() => {});
  await vi.waitFor(() => expect(page.draw).toHaveBeenLastCalledWith(message));
  vi.unstubAllGlobals();
});

test('it takes the keyboard, but not from a field of the settings', async () => {
  const { ask, page } = openAsk();
  ask.open(() => {});
  await Promise.resolve();
  expect(page.input.focus).toHaveBeenCalledOnce();
  document.body.innerHTML = '<aside id="agent-preferences"><textarea></textarea></aside>';
  document.querySelector('textarea')!.focus();
  ask.open(() => {});
  await Promise.resolve();
  expect(page.input.focus).toHaveBeenCalledOnce();
});

test('Enter, also with another wish, doesn’t stop the change under way; the button does', async () => {
  const { ask, page, state } = openAsk();
  ask.open(() => {});
  state.isWorking = true;
  await ask.submit();
  page.input.value = 'But accept on one';
  await ask.submit();
  expect(page.stop).not.toHaveBeenCalled();
  await ask.submit({ isPressed: true });
  expect(page.stop).toHaveBeenCalledOnce();
});

test('another task on screen ends it', () => {
  const { ask, state, tell } = openAsk();
  const closed = vi.fn();
  ask.open(closed);
  state.taskId = 'other';
  expect(ask.isActive()).toBe(false);
  tell();
  expect(closed).toHaveBeenCalledOnce();
});

test.each([
  [{ isWorking: true }, 0],
  [{ hasAttachments: true }, 0],
  [{}, 1],
])('sending with %j begins %i turns', async (change, turns) => {
  const { ask, page, state, type } = openAsk();
  ask.open(() => {});
  type(' Reject all ');
  Object.assign(state, change);
  expect(await ask.submit()).toBe(true);
  expect(page.runTurn).toHaveBeenCalledTimes(turns);
  expect(page.stop).not.toHaveBeenCalled();
  expect(page.attachments.setError).toHaveBeenCalledTimes(state.hasAttachments ? 1 : 0);
  expect(page.input.value).toBe(turns ? '' : ' Reject all ');
});
