import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

import { findBrowser } from '#shell/find-browser.mjs';
import { serveTestWeb } from '../../apps/desktop-agent/src/integrations/testing/open-test-pages.ts';
import { expect, test } from '../fixture/test.ts';

const MEETING = 'https://meet.google.com/abc-defg-hij';
const PATIENT = { timeout: 60_000 };

/** It shows a caption, plays a tone, and can be left. */
const PAGE = `<!doctype html><title>Launch</title><button aria-label="Leave call">x</button>
<button aria-label="Turn on captions" onclick="document.querySelector('div').hidden = false">c</button>
<div hidden><p data-caption-index="1"><b class="speaker">Ada</b> <i data-caption-text>We open in May.</i></p></div>
<script>const c = new AudioContext(); const o = c.createOscillator(); o.connect(c.destination); o.start()</script>`;

test('a meeting’s sound and captions become a note with a summary', { timeout: 240_000 }, async ({
  launch,
  service,
  userDataFolder,
}) => {
  const web = await serveTestWeb();
  onTestFinished(web.close);
  web.answer(MEETING, PAGE);
  const switches = Object.entries(web.switches).map(([name, value]) => `--${name}${value && `=${value}`}`);
  const engine = join(userDataFolder, 'engine.sh');
  await writeFile(engine, `#!/bin/sh\nexec "${findBrowser()}" ${switches.join(' ')} "$@"\n`, { mode: 0o755 });
  service.reply('voice.transcription', { result: 'And Ada tells the customers.' });
  service.reply('summarizeMeetingWithAI', {
    result: { ok: true, result: [{ title: 'Decisions', items: ['The launch is in May.'] }] },
  });

  const application = launch({ ORVAN_BROWSER: engine }, [MEETING]);
  const ui = await (await application.firstWindow()).page();
  // Whoever is in a call is asked by itself.
  await ui.getByRole('button', { name: 'Record meeting' }).click(PATIENT);
  await ui.click('#profile-menu-button');
  await ui.getByRole('button', { name: /^Meeting notes/ }).click();
  const panel = ui.getByRole('dialog', { name: 'Meeting notes' });
  await panel.getByText('We open in May.').waitFor(PATIENT);
  await panel.getByText('And Ada tells the customers.').waitFor(PATIENT);
  await panel.getByRole('button', { name: 'Finish & save' }).click();
  await panel.getByText('The launch is in May.').waitFor(PATIENT);
  expect(service.requestsTo('/ai/operations/summarizeMeetingWithAI')).toHaveLength(1);
  if (process.env.LOOK) await ui.screenshot({ path: '/tmp/meet.png' });
});
