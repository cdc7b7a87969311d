// Casts a tab to a receiver of other people's making, and prints what came of it. It asks every network for receivers,
// so it runs in one of its own.
import { setTimeout as sleep } from 'node:timers/promises';

import { startTestShell } from '#shell/testing/test-shell.ts';
import { startCastReceiver } from '../../../../../tests/peers/cast-receiver.ts';
import { createAuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import { createBrowserCastService } from '../cast-service.ts';
import { createCastDiscovery } from '../receivers/cast-discovery.ts';
import { createCastRecorder } from '../recorder.ts';

const [folder = '', address = '', network = ''] = process.argv.slice(2);
const receiver = await startCastReceiver({
  name: 'Kitchen TV',
  address,
  network,
  folder,
  enoughBytes: 8_000,
});
const started = await startTestShell();
const { shell } = started;
const bounds = { x: 0, y: 0, width: 640, height: 360 };
const window = await started.openWindow();
const tab = await shell.views.create({ window, partition: 'web', bounds, visible: true });
await tab.load(
  'data:text/html,<title>News</title><body style="background: rgb(0 200 0)"><progress></progress>',
);
const states: object[] = [];
const service = createBrowserCastService({
  ...shell,
  platform: process.platform,
  discovery: createCastDiscovery(),
  openRecording: createCastRecorder({ ...shell, ipc: createAuthorizedIpcRegistrar(shell.messages) }),
  getWindow: () => window,
  resolveTab: () => ({ view: tab, title: tab.state.title }),
  publish: (state) => void states.push(state),
  restart: async () => {},
});

let { devices } = await service.getPanelData();
while (devices.length === 0) ({ devices } = await service.getPanelData());
const result = await service.startDeviceCast({ kind: 'tab', deviceId: devices[0]?.id ?? '' });
const recorded = result.ok ? await receiver.loaded : Buffer.alloc(0);
const picture = result.ok ? await tab.call(decode, [recorded.toString('base64')]) : undefined;
service.dispose();
while (result.ok && !receiver.heard.includes('STOP')) await sleep(20);
console.log(JSON.stringify({ devices, result, picture, states, heard: receiver.heard }));
await started[Symbol.asyncDispose]();
process.exit();

/** Runs in a page. */
async function decode(file: string) {
  const bytes = Uint8Array.from(atob(file), (letter) => letter.charCodeAt(0));
  const video = document.createElement('video');
  video.muted = true;
  video.src = URL.createObjectURL(new Blob([bytes], { type: 'video/webm' }));
  document.body.append(video);
  await video.play();
  const { videoWidth: width, videoHeight: height } = video;
  const context = new OffscreenCanvas(1, 1).getContext('2d');
  const isGreen = () => {
    context?.drawImage(video, width / 2, height / 2, 1, 1, 0, 0, 1, 1);
    const [red = 0, green = 0, blue = 0] = context?.getImageData(0, 0, 1, 1).data ?? [];
    return green > 150 && red < 60 && blue < 60;
  };
  // The first picture takes a moment to get from the decoder to the page.
  while (!isGreen() && !video.ended) await new Promise((resolve) => setTimeout(resolve, 20));
  return { width, height, isGreen: isGreen() };
}
