/*
 * Times two things in a shell without the product: opening a page view, and a message from a page
 * to the shell and back. `pageViews` opens one window, creates and closes ten views in it in turn,
 * then has the window's page run `TIME_MESSAGES` and takes the medians.
 */
import { hostInPage, startTestShell } from '../../apps/desktop-agent/shell/testing/test-shell.ts';
import { type Measurement, median } from '../measurement.ts';

export const measurements: readonly Measurement[] = [
  { name: 'Page view opened, message there and back', measure: pageViews },
];

/** The shell by itself, without the product on top of it. */
async function pageViews(): Promise<string> {
  await using started = await startTestShell();
  const { messages, views, windows } = started.shell;
  const window = await windows.open({
    title: 'Bench',
    page: { partition: 'bench', scripts: [hostInPage('echo')] },
  });

  const openings: number[] = [];
  for (let round = 0; round < 10; round++) {
    const start = performance.now();
    const view = await views.create({ window, partition: 'bench', visible: true });
    openings.push(performance.now() - start);
    // Outside the timed span, and before the next round, so that views do not pile up.
    await view.close();
  }
  // Has to be in place before the script sends its first request.
  messages.handle('echo', (_, value) => value);
  await window.page.load('data:text/html,<title>Bench</title>');
  const trips = (await window.page.evaluate(TIME_MESSAGES, { world: 'page' })) as number[];
  return `${median(openings).toFixed(0)} ms, message ${median(trips).toFixed(2)} ms`;
}

const TIME_MESSAGES = `(async () => {
  const times = [];
  for (let message = 0; message < 300; message++) {
    const start = performance.now();
    await host.request('echo', message);
    times.push(performance.now() - start);
  }
  return times;
})()`;
