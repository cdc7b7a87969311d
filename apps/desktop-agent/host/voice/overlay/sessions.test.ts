import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ShortcutDictationMessage, VOICE_OVERLAY_EVENTS } from '#shared/voice/overlay.ts';
import { fakeScreens, fakeWindow } from '../../windows/testing/fake-window.ts';
import type { WakeWord } from '../native/wake-word.ts';
import type { VoiceDictationTarget } from '../target/dictation-target.ts';
import { createVoicePlacement } from './placement.ts';
import { createVoiceSessions, type VoiceSessions } from './sessions.ts';

const EDITOR = { pid: 7, name: 'Editor' };
const SMALL = { x: 0, y: 0, width: 64, height: 64 };

let told: ShortcutDictationMessage[];
let window: ReturnType<typeof overlayWindow>;
let frontmost: Promise<VoiceDictationTarget | undefined>;
let loading: Promise<unknown>;
let wakeWord: Record<
  'stopWakeWordMonitor' | 'publishWakeWordStatus' | 'reconcileWakeWordAvailability',
  ReturnType<typeof vi.fn>
>;
let sessions: VoiceSessions;

function overlayWindow() {
  const page = {
    send: (channel: string, message: ShortcutDictationMessage) =>
      void (channel === VOICE_OVERLAY_EVENTS.shortcut && told.push(message)),
  };
  const made = fakeWindow(SMALL);
  const shown: string[] = [];
  const show = async ({ focus }: { focus: boolean }) => void shown.push(focus ? 'focused' : 'quiet');
  return Object.assign(made, { page, show, hide: async () => void shown.push('hidden'), shown });
}

beforeEach(() => {
  vi.spyOn(console, 'debug').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  told = [];
  window = overlayWindow();
  frontmost = Promise.resolve(EDITOR);
  loading = Promise.resolve();
  wakeWord = {
    stopWakeWordMonitor: vi.fn(),
    publishWakeWordStatus: vi.fn(),
    reconcileWakeWordAvailability: vi.fn(),
  };
  const screens = Object.assign(fakeScreens({ x: 0, y: 0, width: 1440, height: 900 }), {
    pointer: async () => ({ x: 5, y: 5, exact: true }),
  });
  sessions = createVoiceSessions({
    overlay: () => ({ current: window, ready: true, ensure: () => loading.then(() => window) }),
    placement: createVoicePlacement(screens),
    origin: {
      rememberVoiceOriginWindow: () => {},
      voiceOriginClosed: false,
      tab: undefined,
      isPrivate: false,
    },
    wakeWord: () => ({ ...wakeWord, wakeWordSettings: () => ({}) }) as unknown as WakeWord,
    dictationAvailable: () => true,
    captureVoiceOverlayTarget: () => frontmost,
    refreshTray: () => {},
    quitting: () => false,
  });
});

afterEach(() => void vi.restoreAllMocks());

test('a question begins in the bar without the keyboard, and a second press cancels it', async () => {
  await sessions.triggerVoiceAskShortcut({ command: ` ${'a'.repeat(2500)} ` });
  expect(told).toEqual([{ action: 'start', mode: 'ask', targetName: 'Editor', command: 'a'.repeat(2000) }]);
  expect([window.shown, window.state.bounds]).toEqual([
    ['quiet'],
    { x: 490, y: 808, width: 460, height: 60 },
  ]);
  await sessions.triggerVoiceAskShortcut();
  await sessions.triggerVoiceShortcut('dictate');
  expect(told.slice(1)).toEqual([{ action: 'cancel' }, { action: 'cancel' }]);
  await sessions.finishVoiceDictationShortcut();
  expect([window.shown.at(-1), sessions.isActive]).toEqual(['hidden', false]);
  expect(wakeWord.reconcileWakeWordAvailability).toHaveBeenCalled();
});

test('a dictation is finished by its own key, and the other one makes it a question', async () => {
  const inputFrame = { x: 100, y: 500, width: 300, height: 40 };
  await sessions.triggerVoiceShortcut('dictate', { anchor: { inputFrame }, command: 'no' });
  expect(told).toMatchObject([{ action: 'start', mode: 'dictate', command: '' }]);
  expect(sessions.target?.refocusPoint).toEqual({ x: 250, y: 520 });
  await sessions.triggerVoiceShortcut('dictate');
  await sessions.triggerVoiceAskShortcut();
  await sessions.triggerVoiceAskShortcut();
  expect(told.slice(1)).toEqual([{ action: 'stop' }, { action: 'ask' }, { action: 'cancel' }]);
});

test('presses during a start are dropped, and a start that fails can be tried again', async () => {
  const slow = Promise.withResolvers<undefined>();
  frontmost = slow.promise;
  const first = sessions.triggerVoiceAskShortcut();
  await sessions.triggerVoiceAskShortcut();
  slow.resolve(undefined);
  await first;
  expect(told).toMatchObject([{ action: 'start', targetName: null }]);

  await sessions.finishVoiceDictationShortcut();
  loading = Promise.reject(new Error('no page'));
  await sessions.triggerVoiceAskShortcut();
  expect(wakeWord.publishWakeWordStatus).toHaveBeenCalledWith(
    'unavailable',
    'Voice Assistant could not open. Try the shortcut again.',
  );
  expect(await sessions.setVoiceOverlayExpanded(true)).toEqual({
    ok: false,
    error: 'Voice Assistant could not open. Try again.',
  });
  loading = Promise.resolve();
  await sessions.triggerVoiceAskShortcut();
  expect(told).toHaveLength(2);
});

test('the panel takes the place of the bar, and grows for an answer', async () => {
  await sessions.triggerVoiceAskShortcut();
  expect(await sessions.setVoiceOverlayExpanded(true)).toMatchObject({ ok: true, shortcutActive: false });
  expect(window.shown.at(-1)).toBe('focused');
  await sessions.setVoiceOverlayLayout('result');
  expect(window.state.bounds).toMatchObject({ width: 620, height: 220 });
  expect(await sessions.setVoiceOverlayExpanded(false)).toMatchObject({ expanded: false, layout: 'ready' });
  await sessions.setVoiceOverlayLayout('result');
  expect(window.state.bounds).toMatchObject({ width: 64 });
  await sessions.triggerVoiceAskShortcut();
  expect(told.at(-1)).toMatchObject({ action: 'start' });
});
