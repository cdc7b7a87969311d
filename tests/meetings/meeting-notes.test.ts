import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

import { findBrowser } from '#shell/find-browser.mjs';
import { soundFile } from '#shell/testing/sound-file.ts';
import { serveTestWeb } from '../../apps/desktop-agent/src/integrations/testing/open-test-pages.ts';
import { expect, test } from '../fixture/test.ts';

const MEETING = 'https://meet.google.com/abc-defg-hij';
const PATIENT = { timeout: 60_000 };

/** A second of sound. */
function tone(): string {
  const samples = Buffer.from(Array.from({ length: 8000 }, (_, at) => 128 + 60 * Math.sin(at / 3)));
  return soundFile(samples).toString('base64');
}

/** It shows a caption and plays a tone once it is told to, and can be left. */
const PAGE = `<!doctype html><title>Launch</title><button aria-label="Leave call">x</button>
<button aria-label="Turn on captions" onclick="document.querySelector('div').hidden = false; document.querySelector('audio').play()">c</button>
<div hidden><p data-caption-index="1"><b class="speaker">Ada</b> <i data-caption-text>We open in May.</i></p></div>
<audio loop src="data:audio/wav;base64,${tone()}"></audio>`;

/** Gives the setting with which the application finds the meeting's page. */
async function serveMeeting(userDataFolder: string, page = PAGE) {
  const web = await serveTestWeb();
  onTestFinished(web.close);
  web.answer(MEETING, page);
  const switches = Object.entries(web.switches).map(([name, value]) => `--${name}${value && `=${value}`}`);
  const engine = join(userDataFolder, 'engine.sh');
  await writeFile(engine, `#!/bin/sh\nexec "${findBrowser()}" ${switches.join(' ')} "$@"\n`, { mode: 0o755 });
  return { ORVAN_BROWSER: engine };
}

test('a meeting’s sound and captions become a note with a summary, which can be deleted', {
  timeout: 240_000,
}, async ({ launch, service, userDataFolder }) => {
  const settings = await serveMeeting(userDataFolder);
  service.reply(
    'voice.transcription',
    { status: 503, error: { message: 'Busy', code: 'AI_UNAVAILABLE' } },
    { result: 'And Ada tells the customers.' },
  );
  service.reply('summarizeMeetingWithAI', {
    result: [{ title: 'Decisions', items: ['The launch is in May.'] }],
  });

  const application = launch(settings, [MEETING]);
  const ui = await (await application.firstWindow()).page();
  // Whoever is in a call is asked by itself.
  await ui.getByRole('button', { name: 'Record meeting' }).click(PATIENT);
  await ui.getByRole('button', { name: 'Taking notes' }).click(PATIENT);
  const panel = ui.getByRole('dialog', { name: 'Meeting notes' });
  await panel.getByRole('button', { name: 'Close meeting notes' }).click();
  await ui.getByRole('button', { name: 'Notes need attention' }).waitFor(PATIENT);
  await ui.getByText('Recording continues;').waitFor(PATIENT);
  await ui.click('#profile-menu-button');
  await ui.getByRole('menuitem', { name: /^Meeting notes/ }).click();
  await panel.getByText('We open in May.').waitFor(PATIENT);
  await panel.getByText('And Ada tells the customers.').waitFor(PATIENT);
  await panel.getByRole('button', { name: 'Finish & save' }).click();
  await panel.getByText('The launch is in May.').waitFor(PATIENT);
  expect(service.requestsTo('/ai/operations/summarizeMeetingWithAI')).toHaveLength(1);

  await panel.getByRole('button', { name: 'Delete meeting notes' }).click();
  await ui.getByRole('button', { name: 'Delete', exact: true }).click();
  await panel.getByText('No meeting notes yet').waitFor(PATIENT);
});

test('what was heard just before the application quits is in the note', { timeout: 240_000 }, async ({
  launch,
  service,
  userDataFolder,
}) => {
  const settings = await serveMeeting(userDataFolder);
  service.reply('voice.transcription', { result: 'And that was all.' });
  const application = launch(settings, [MEETING]);
  const ui = await (await application.firstWindow()).page();
  await ui.getByRole('button', { name: 'Record meeting' }).click(PATIENT);
  await ui.getByRole('button', { name: 'Taking notes' }).waitFor(PATIENT);
  const pages = (await application.browser()).contexts().flatMap((context) => context.pages());
  const meeting = pages.find((page) => page.url() === MEETING);
  // It has gone round at least once, and is looked at each second.
  await meeting?.evaluate(`new Promise((resolve) => {
    let rounds = 0;
    document.querySelector('audio').addEventListener('seeked', () => ++rounds === 3 && resolve());
  })`);
  await application.quit();

  const next = await (await launch(settings).firstWindow()).page();
  await next.click('#profile-menu-button');
  await next.getByRole('menuitem', { name: /^Meeting notes/ }).click();
  await next.getByText('And that was all.').first().waitFor(PATIENT);
});

test('sound that could not be written down is asked about beside whatever the person writes', {
  timeout: 240_000,
}, async ({ launch, service, userDataFolder }) => {
  const settings = await serveMeeting(userDataFolder, PAGE.replace(/<p data-caption.*?<\/p>/, ''));
  const busy = { status: 503, error: { message: 'Busy', code: 'AI_UNAVAILABLE' } };
  service.reply('voice.transcription', ...Array.from({ length: 50 }, () => busy));
  const ui = await (await launch(settings, [MEETING]).firstWindow()).page();
  await ui.getByRole('button', { name: 'Record meeting' }).click(PATIENT);
  await ui.getByRole('button', { name: 'Notes need attention' }).click(PATIENT);
  await ui.getByRole('button', { name: 'Finish & save' }).click();
  await ui.getByRole('button', { name: 'Close meeting notes' }).click();
  const address = ui.locator('#browser-address');
  await address.fill('my n');
  const again = ui.getByRole('button', { name: 'Try again' });
  await again.waitFor(PATIENT);
  await ui.keyboard.type('otes');
  expect(await address.inputValue()).toBe('my notes');

  await ui.getByRole('button', { name: 'Finish without it' }).click();
  await ui.getByText('Meeting ended without a transcript.').waitFor(PATIENT);
});
