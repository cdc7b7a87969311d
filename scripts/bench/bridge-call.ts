import { type Measurement, median, type Subject } from '../measurement.ts';

export const measurements: readonly Measurement[] = [
  { name: 'Bridge call there and back', goal: 'median under 2 ms', measure: bridgeCall },
];

async function bridgeCall({ window }: Subject): Promise<string> {
  const times = await window.evaluate(timeCalls, 500);
  return `${median(times).toFixed(2)} ms`;
}

/** Runs in the page. An empty text takes the road there and back, and leaves the clipboard alone. */
async function timeCalls(count: number): Promise<readonly number[]> {
  const host = (globalThis as { orvanBrowser?: { writeClipboardText(text: string): Promise<unknown> } })
    .orvanBrowser;
  const times: number[] = [];
  for (let call = 0; call < count; call++) {
    const start = performance.now();
    await host?.writeClipboardText('');
    times.push(performance.now() - start);
  }
  return times;
}
