import { expect, test, vi } from 'vitest';
import type { Outcome, ShellWindow, TakenPicture } from '#shell/types/index.ts';
import type { Tab } from '../../tabs/contract.ts';
import { fakeScreens, fakeWindow } from '../../windows/testing/fake-window.ts';
import type { VoiceOrigin } from '../overlay/origin.ts';
import { createScreenCapture, type ScreenCaptureParts } from './screen-capture.ts';

const JPEG = new Uint8Array([1]);
const taken: Outcome<TakenPicture> = {
  ok: true,
  value: { toJpeg: async ({ size }) => ({ ...size, bytes: JPEG }) },
};

function open(origin: Partial<VoiceOrigin>, more: Partial<ScreenCaptureParts> = {}, picture = taken) {
  const seen: string[] = [];
  const overlay = Object.assign(fakeWindow({ x: 100, y: 100, width: 460, height: 60 }), {
    hide: async () => void seen.push('hidden'),
    show: async () => void seen.push('shown'),
  }) as ShellWindow;
  const capture = async () => {
    seen.push('taken');
    return picture;
  };
  const take = createScreenCapture({
    overlayWindow: () => overlay,
    overlayIsInUse: () => true,
    origin: {
      rememberVoiceOriginWindow: vi.fn(),
      voiceOriginClosed: false,
      tab: undefined,
      isPrivate: false,
      ...origin,
    },
    screens: Object.assign(fakeScreens({ x: 0, y: 0, width: 3200, height: 1800 }), {
      displayAt: () => ({ bounds: { x: 0, y: 0, width: 3200, height: 1800 } }),
      capture,
    }) as unknown as ScreenCaptureParts['screens'],
    targetName: () => undefined,
    platform: 'linux',
    macAccess: { screenStatus: async () => 'denied' },
    screenName: 'Orvanta',
    pause: async () => {},
    ...more,
  });
  return { take, seen };
}

function tab(url: string): Tab {
  const view = { state: { url, title: '' }, capture: async () => ({ bytes: JPEG, width: 800, height: 600 }) };
  return { userVisible: true, view } as unknown as Tab;
}

test('a question about a web page comes with its picture, and tells whether it is private', async () => {
  const desk = open({ tab: tab('https://www.example.com/'), isPrivate: true });
  expect(await desk.take()).toMatchObject({
    ok: true,
    source: 'active_browser_page',
    targetName: 'example.com',
    width: 800,
    privateSession: true,
  });
  expect(desk.seen).toEqual([]);
});

test('elsewhere the display is seen without the overlay, which comes back only while it is needed', async () => {
  const desk = open({ tab: tab('orvanta://home') });
  expect(await desk.take()).toMatchObject({
    ok: true,
    targetName: 'current display',
    width: 1600,
    height: 900,
  });
  expect(desk.seen).toEqual(['hidden', 'taken', 'shown']);
  const cancelled = open({}, { overlayIsInUse: () => false });
  await cancelled.take();
  expect(cancelled.seen).toEqual(['hidden', 'taken']);
});

test('of the Password Manager no picture is taken, neither of its page nor of the display', async () => {
  const manager = {
    ...tab('http://127.0.0.1:1/password-manager.html'),
    internalDocument: { kind: 'passwords' },
  };
  const desk = open({ tab: manager as Tab });
  expect(await desk.take()).toMatchObject({ ok: false, error: expect.stringContaining('Password Manager') });
  expect(desk.seen).toEqual([]);
});

test('no other window is seen in place of one that has closed, and a refusal says what to do', async () => {
  const closed = open({ voiceOriginClosed: true });
  expect(await closed.take()).toMatchObject({ ok: false, error: expect.stringContaining('was closed') });
  const refusal = { ok: false, code: 'unsupported', message: '' } as const;
  expect(await open({}, {}, refusal).take()).toMatchObject({
    reason: 'screen_permission_required',
    permissionStatus: 'unknown',
    canOpenSettings: false,
  });
  const mac = open({}, { platform: 'darwin' });
  expect(await mac.take()).toMatchObject({ permissionStatus: 'denied', canOpenSettings: true });
  expect([closed.seen, mac.seen]).toEqual([[], []]);
});
