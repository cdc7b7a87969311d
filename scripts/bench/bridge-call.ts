import { median, type Subject } from './measurement.ts';

export async function bridgeCall({ window }: Subject): Promise<string> {
  const times = await window.evaluate(timeCalls, 500);
  return `${median(times).toFixed(2)} ms`;
}

/** Runs in the page. A refused call takes the same road there and back. */
async function timeCalls(count: number): Promise<readonly number[]> {
  const host = (globalThis as { orvanBrowser?: { getWindowState(): Promise<unknown> } }).orvanBrowser;
  const times: number[] = [];
  for (let call = 0; call < count; call++) {
    const start = performance.now();
    await host?.getWindowState().catch(() => {});
    times.push(performance.now() - start);
  }
  return times;
}
