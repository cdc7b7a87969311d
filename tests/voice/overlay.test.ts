/*
 * Follows one spoken question from the voice overlay into the main window. The browser is started
 * through a small script that adds a fake microphone, and the service returns a fixed
 * transcription and answer, so only the way between them is tested. The overlay records, shows the
 * answer and hands over the task, which the main window then has to show as a conversation.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { findBrowser } from '#shell/find-browser.mjs';
import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { said } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

test('a question asked in the overlay is answered there, and goes on as a task in the window', async ({
  launch,
  service,
  userDataFolder,
}) => {
  service.reply('voice.transcription', { result: 'When is lunch?' });
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'At noon.'));
  const engine = join(userDataFolder, 'engine-with-microphone');
  // `"$@"` passes on the arguments of the launch unchanged, and `exec` makes the browser take over
  // the script's process instead of running as its child.
  const program = `#!/bin/sh\nexec "${findBrowser()}" --use-fake-device-for-media-stream "$@"\n`;
  await writeFile(engine, program, { mode: 0o755 });
  const application = launch({ ORVAN_BROWSER: engine });
  const ui = await (await application.firstWindow()).page();
  await ui.locator('#start-command:focus').waitFor();

  expect(await ui.evaluate(() => window.orvanBrowser?.openVoiceAssistant?.())).toEqual({ ok: true });
  const overlay = (await application.windows()).find(({ url }) => url.endsWith('/voice-overlay.html'));
  if (!overlay) throw new Error('There is no overlay.');
  const page = await overlay.page();
  // The overlay's page must not get the `orvanBrowser` bridge that the main window has.
  expect(await page.evaluate(() => 'orvanBrowser' in window)).toBe(false);
  await page.locator('body.is-listening').waitFor();
  // Too short a recording is refused, so two seconds of sound have to pass, however long they take.
  await page.evaluate(() => Object.assign(window, { sound: new AudioContext() }));
  // The audio clock counts sound that was processed, so on a slow machine this waits longer than
  // two seconds.
  await page.waitForFunction(() => (Reflect.get(window, 'sound') as AudioContext).currentTime > 2);
  await page.getByRole('button', { name: 'Stop listening and ask' }).click();
  await page.getByText('At noon.').waitFor();
  await page.getByRole('button', { name: 'Open full task' }).click();
  // Each sound that the device makes may be a part of its own.
  const question = expect.stringMatching(/^When is lunch\?/);
  // The pattern fixes only the start, so a question transcribed in two parts, `When is lunch? When
  // is lunch?`, fits as well.
  await expect.poll(() => said(ui)).toEqual([question, 'At noon.']);
});
