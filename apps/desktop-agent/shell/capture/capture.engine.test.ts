import { afterAll, beforeAll, expect, test } from 'vitest';
import { hasTestDesktop, startTestDesktop } from '../testing/test-desktop.ts';
import { startTestShell, type TestShell } from '../testing/test-shell.ts';
import { startTestSite, type TestSite } from '../testing/test-site.ts';
import { playTone } from '../testing/tone.in-page.ts';
import type { DisplayCaptureAnswer, DisplayCaptureRequest, PageView, ShellWindow } from '../types/index.ts';

let started: TestShell;
let site: TestSite;
let window: ShellWindow;
let answer: (request: DisplayCaptureRequest) => DisplayCaptureAnswer;

beforeAll(async () => {
  site = await startTestSite({
    '/red': '<title>Red</title><body style="background: rgb(255 0 0)">',
    '/blue': '<title>Blue</title><body style="background: rgb(0 0 255)">',
  });
  started = await startTestShell();
  started.shell.displayCapture.answerRequest('web', async (request) => answer(request));
  window = await started.openWindow();
});

afterAll(async () => {
  await started?.[Symbol.asyncDispose]();
  await site?.[Symbol.asyncDispose]();
});

test('a page gets the picture and the sound of the view that was granted, until it closes', async () => {
  const [page, source] = [await openView('/'), await openView('/red', 'other')];
  await source.call(playTone, [440], { world: 'page', userGesture: true });
  answer = () => ({ video: source, audio: source });
  expect(
    await page.call(capture, [{ video: true, audio: true }], { world: 'page', userGesture: true }),
  ).toEqual({
    label: 'Red',
    surface: 'browser',
    kinds: 'video,audio',
  });
  await page.call(showsColour, ['255,0,0'], { world: 'page' });
  await source.load(`${site.origin}/blue`);
  await page.call(showsColour, ['0,0,255'], { world: 'page' });
  await source.load(`${site.origin}/red`);
  await source.call(playTone, [440], { world: 'page', userGesture: true });
  await page.call(hearsSomething, [], { world: 'page' });

  await source.close();
  // Not by its event, which may have come before anybody listens.
  const state = () => page.evaluate('stream.getVideoTracks()[0].readyState', { world: 'page' });
  await expect.poll(state, { timeout: 30_000 }).toBe('ended');
  await page.close();
});

test('a page gets nothing without a click, and the reason when the person refuses', async () => {
  const page = await openView('/');
  answer = () => ({ refused: 'by-person' });
  const ask = (userGesture: boolean) =>
    page.call(capture, [{ video: true }], { world: 'page', userGesture }).catch(String);
  expect(await ask(false)).toContain('click or a key press');
  expect(await ask(true)).toContain('Permission denied by user');
  await page.close();
});

test.skipIf(!hasTestDesktop)('on a desktop it gets the very window or screen that was granted', async () => {
  await startTestDesktop();
  await using desktop = await startTestShell({ headless: false });
  const { windows, displayCapture, views } = desktop.shell;
  const open = async (title: string, colour: string, x: number) => {
    const bounds = { x, y: 40, width: 420, height: 320 };
    const opened = await windows.open({ title, bounds, show: 'focused', page: { partition: title } });
    await opened.page.load(`data:text/html,<title>${title}</title><body style="background:${colour}">`);
    return opened;
  };
  const asking = await open('Asking', 'white', 0);
  await open('Green', 'rgb(0 255 0)', 500);
  displayCapture.answerRequest('web', async (request) => answer(request));

  const sources = await displayCapture.sources({ previews: true });
  const green = sources.find(({ name }) => name.endsWith('Green'));
  const screen = sources.find(({ id }) => id.startsWith('screen:'));
  if (!green || !screen) throw new Error(`Only: ${sources.map(({ name }) => name)}`);
  expect(green.preview?.length).toBeGreaterThan(0);

  const bounds = { x: 0, y: 0, width: 300, height: 200 };
  const sharing = await views.create({ window: asking, partition: 'web', bounds, visible: true });
  await sharing.load(site.origin);
  for (const [video, surface] of [
    [green, 'window'],
    [screen, 'monitor'],
  ] as const) {
    answer = () => ({ video });
    const granted = await sharing.call(capture, [{ video: true }], { world: 'page', userGesture: true });
    expect(granted).toMatchObject({ surface, label: video.name });
    if (surface === 'window') await sharing.call(showsColour, ['0,255,0'], { world: 'page' });
    await sharing.evaluate('stream.getTracks().forEach((track) => track.stop())', { world: 'page' });
  }

  // Somebody stops watching while somebody else begins: the engine would give the second no picture.
  const first = await displayCapture.watch(green);
  const opening = displayCapture.watch(green);
  expect(await first.next()).toBeDefined();
  first.end();
  const second = await opening;
  expect(await second.next()).toBeDefined();
  second.end();

  answer = () => ({ video: { id: 'window:1', name: 'Closed meanwhile' } });
  const refused = sharing.call(capture, [{ video: true }], { world: 'page', userGesture: true });
  await expect(refused).rejects.toThrow('Could not start video source');
});

async function openView(path: string, partition = 'web'): Promise<PageView> {
  const bounds = { x: 0, y: 0, width: 400, height: 300 };
  const view = await started.shell.views.create({ window, partition, bounds, visible: true });
  await view.load(site.origin + path);
  return view;
}

/** These run in the page. */
async function capture(options: DisplayMediaStreamOptions) {
  const stream = await navigator.mediaDevices.getDisplayMedia(options);
  Object.assign(window, { stream });
  const [track] = stream.getVideoTracks();
  const kinds = stream.getTracks().map(({ kind }) => kind);
  return {
    label: track?.label,
    surface: track?.getSettings().displaySurface,
    kinds: kinds.sort().reverse().join(),
  };
}

async function showsColour(colour: string): Promise<void> {
  const video = document.createElement('video');
  video.muted = true;
  video.srcObject = Reflect.get(window, 'stream') as MediaStream;
  await video.play();
  const context = new OffscreenCanvas(1, 1).getContext('2d');
  const seen = () => {
    context?.drawImage(video, video.videoWidth / 2, video.videoHeight / 2, 1, 1, 0, 0, 1, 1);
    return [...(context?.getImageData(0, 0, 1, 1).data ?? [])].slice(0, 3);
  };
  const wanted = colour.split(',').map(Number);
  while (seen().some((value, index) => Math.abs(value - (wanted[index] ?? 0)) > 60))
    await new Promise((resolve) => setTimeout(resolve, 50));
  video.srcObject = null;
}

async function hearsSomething(): Promise<void> {
  const context = new AudioContext();
  const analyser = new AnalyserNode(context);
  context.createMediaStreamSource(Reflect.get(window, 'stream') as MediaStream).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  while (Math.max(...samples) < 0.05) {
    await new Promise((resolve) => setTimeout(resolve, 50));
    analyser.getFloatTimeDomainData(samples);
  }
  await context.close();
}
