import { expect, test } from 'vitest';
import { startTestShell } from '../testing/test-shell.ts';
import { playTone } from '../testing/tone.in-page.ts';
import type { Shell } from '../types/index.ts';

async function openPlayer({ windows, views }: Shell) {
  const window = await windows.open({ title: 'Sound', show: 'inactive', page: { partition: 'ui' } });
  const bounds = { x: 0, y: 0, width: 300, height: 200 };
  return views.create({ window, bounds, visible: true, partition: 'player' });
}

test('a hidden and muted page is recorded in slices that are whole files, without the sound of other pages', async () => {
  await using started = await startTestShell();
  const { windows, views } = started.shell;
  const window = await windows.open({ title: 'Sound', show: 'inactive', page: { partition: 'ui' } });
  const place = { window, bounds: { x: 0, y: 0, width: 300, height: 200 }, visible: true };
  const player = await views.create({ ...place, partition: 'player' });
  const other = await views.create({ ...place, partition: 'other' });
  await player.call(playTone, [440], { world: 'page', userGesture: true });
  await other.call(playTone, [3_000], { world: 'page', userGesture: true });

  // Not before: a page that nobody has ever seen loads no media.
  await Promise.all([player.setVisible(false), player.setMuted(true)]);

  const slices: Uint8Array[] = [];
  const heardTwice = Promise.withResolvers<void>();
  let heard = 0;
  const recording = player.recordSound({
    sliceMs: 300,
    slice({ bytes }) {
      slices.push(bytes);
      other
        .call(loudness, [Buffer.from(bytes).toString('base64'), [440, 3_000]])
        .then(([own = 0, foreign]) => {
          expect(foreign).toBeLessThan(0.02);
          if (own > 0.1) heard++;
          if (heard === 2) heardTwice.resolve();
        }, heardTwice.reject);
    },
  });
  await heardTwice.promise;

  await recording.stop();
  const delivered = slices.length;
  await player.evaluate('new Promise((resolve) => setTimeout(resolve, 600))');
  expect(slices).toHaveLength(delivered);
});

test('what a script plays by Web Audio is recorded, whether it began before or after that, until it ends', async () => {
  await using started = await startTestShell();
  const player = await openPlayer(started.shell);
  const play = (frequency: number) =>
    player.evaluate(
      `{ const context = new AudioContext(); const tone = context.createOscillator();
         tone.frequency.value = ${frequency}; tone.connect(context.destination); tone.start(); }`,
      { world: 'page', userGesture: true },
    );
  await play(440);
  const heard = new Set<number>();
  const recording = player.recordSound({
    sliceMs: 300,
    async slice({ bytes }) {
      const tones = [440, 1_000];
      // One that ends before the page has made any sound has none to read.
      const found = await player
        .call(loudness, [Buffer.from(bytes).toString('base64'), tones])
        .catch((): number[] => []);
      for (const [index, tone] of tones.entries()) if ((found[index] ?? 0) > 0.1) heard.add(tone);
    },
  });
  await expect.poll(() => [...heard]).toEqual([440]);
  await play(1_000);
  await expect.poll(() => [...heard]).toEqual([440, 1_000]);
  await recording.stop();
  const left = 'document.querySelectorAll("audio").length + String(AudioNode.prototype.connect)';
  expect(await player.evaluate(left, { world: 'page' })).toBe('0function connect() { [native code] }');
});

test('what a page has played when it closes or goes on to another address is not lost', async () => {
  await using started = await startTestShell();
  const player = await openPlayer(started.shell);
  const slices: number[] = [];
  const recording = player.recordSound({
    sliceMs: 600_000,
    slice: ({ bytes }) => slices.push(bytes.length),
  });
  const play = () => player.call(playTone, [440], { world: 'page', userGesture: true });
  // The tone begins anew. A busy machine hears little of it at first.
  const hasPlayed = `new Promise((resolve) => {
    let times = 0;
    document.querySelector('audio').onseeked = () => ++times === 3 && resolve();
  })`;

  await play();
  await player.evaluate(hasPlayed);
  await player.load('data:text/html,next');
  await expect.poll(() => slices.length).toBe(1);
  await play();
  await player.evaluate(hasPlayed);
  await player.close();
  await recording.stop();
  expect(slices).toHaveLength(2);
  expect(Math.min(...slices)).toBeGreaterThan(1_000);
});

/** How strong each of the frequencies is in a sound file, from 0 to 1. Runs in the page. */
async function loudness(file: string, frequencies: readonly number[]): Promise<number[]> {
  const bytes = Uint8Array.from(atob(file), (letter) => letter.charCodeAt(0));
  const sound = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(bytes.buffer);
  const samples = sound.getChannelData(0);
  return frequencies.map((frequency) => {
    const step = (2 * Math.PI * frequency) / sound.sampleRate;
    // In short stretches: the engine may have left out a moment, and the tone goes on at another point of its wave.
    const stretch = 2_400;
    let sum = 0;
    for (let start = 0; start < samples.length; start += stretch) {
      let [real, imaginary] = [0, 0];
      for (let at = start; at < Math.min(start + stretch, samples.length); at++) {
        real += (samples[at] ?? 0) * Math.cos(step * at);
        imaginary += (samples[at] ?? 0) * Math.sin(step * at);
      }
      sum += Math.hypot(real, imaginary);
    }
    return (2 * sum) / samples.length;
  });
}
