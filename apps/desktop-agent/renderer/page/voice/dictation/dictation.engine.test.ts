import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';

import { startPagesInBrowser } from '../../../testing/pages-in-browser.ts';

const pages = await startPagesInBrowser();
afterAll(() => pages.close());

/** Two composers and a microphone that hums. The test answers each recording itself. */
async function openComposers() {
  const page = await pages.open({ path: '/fonts/none' });
  let asked = Promise.withResolvers<(reply: object) => void>();
  await page.exposeFunction('answerRecording', () => new Promise(asked.resolve));
  await pages.run(
    page,
    `
    import { createVoiceInputFeedback } from './bundle/voice/feedback/voice-feedback.tsx';
    import { createVoiceInputController } from './page/voice/dictation/voice-input.ts';
    import * as recording from './page/voice/recording.ts';
    import * as transcription from './page/voice/transcription.ts';
    import { createTurnRecorder } from './page/voice/turn-recorder.ts';
    import { startSilenceDetector } from './page/voice/silence-detector.ts';

    document.body.innerHTML = ['first', 'second'].map((name) => \`
      <form><textarea aria-label="\${name}"></textarea>
      <button type="button" id="\${name}" aria-label="Speak into \${name}"></button>
      <button type="submit">Send</button></form>\`).join('');
    navigator.mediaDevices ??= {};
    navigator.mediaDevices.getUserMedia = async () => {
      const context = new AudioContext();
      const microphone = context.createMediaStreamDestination();
      const tone = new OscillatorNode(context);
      tone.connect(microphone);
      tone.start();
      window.track = microphone.stream.getTracks()[0];
      return microphone.stream;
    };
    const feedback = createVoiceInputFeedback();
    window.OrvanRenderer = { getFeature: () => feedback };
    window.OrvanVoiceCapture = { ...recording, ...transcription, createTurnRecorder, startSilenceDetector };
    const drafts = (window.drafts = {});
    const input = createVoiceInputController({
      getComposerOwner: () => document.title,
      getComposerPlace: () => document.title,
      draftOf: (field) => (change) => { drafts[field.ariaLabel] = change('Buy'); },
      apiRequest: async () => {
        const reply = await window.answerRecording();
        return { ok: reply.ok, status: 200, text: async () => JSON.stringify(reply) };
      },
    });
    for (const button of document.querySelectorAll('[type=button]'))
      button.onclick = () => input.toggle(button, button.form.querySelector('textarea'));
    `,
  );
  return {
    page,
    field: (name: string) => page.getByRole('textbox', { name }),
    press: (name: string) => page.locator(`#${name}`).click(),
    listening: (name: string) => page.locator(`#${name}.is-listening`).waitFor(),
    /** The next recording, or the one that waits. */
    async answer(reply: object) {
      const answer = await asked.promise;
      asked = Promise.withResolvers();
      answer(reply);
    },
  };
}

const isMicrophoneOpen = (page: Page) =>
  page.evaluate(() => (Reflect.get(window, 'track') as MediaStreamTrack).readyState === 'live');

test('the words come behind what stands in the field, which cannot be sent meanwhile', async () => {
  const { page, field, press, listening, answer } = await openComposers();
  await field('first').fill('Buy');
  await press('first');
  await listening('first');
  const send = page.getByRole('button', { name: 'Send' }).first();
  expect(await send.isDisabled()).toBe(true);
  await press('first');
  await answer({ ok: true, text: ' milk ' });
  await expect.poll(() => field('first').inputValue()).toBe('Buy milk');
  expect([await send.isDisabled(), await isMicrophoneOpen(page)]).toEqual([false, false]);
});

test('whoever types meanwhile keeps what they typed, and what they said', async () => {
  const { page, field, press, listening, answer } = await openComposers();
  await press('first');
  await listening('first');
  await field('first').pressSequentially('Ty');
  await press('first');
  await page.getByText('Adding your words…').waitFor();
  await page.keyboard.type('ped');
  await answer({ ok: true, text: 'spoken' });
  await expect.poll(() => field('first').inputValue()).toBe('Typed spoken');
});

test('whoever turns to another tab is no longer heard, and what they said comes into the draft they left', async () => {
  const { page, field, press, listening, answer } = await openComposers();
  await press('first');
  await listening('first');
  await page.evaluate(() => {
    document.title = 'Another tab';
  });
  await page.locator('#first:not(.is-listening)').waitFor();
  await field('first').fill('For another task');
  await answer({ ok: true, text: 'milk' });
  await expect.poll(() => page.evaluate(() => Reflect.get(window, 'drafts'))).toEqual({ first: 'Buy milk' });
  expect(await field('first').inputValue()).toBe('For another task');
  expect(await isMicrophoneOpen(page)).toBe(false);
});

test('a recording that could not be written down is kept, and tried again as often as wanted', async () => {
  const { page, field, press, listening, answer } = await openComposers();
  await press('second');
  await listening('second');
  await press('second');
  await answer({ ok: false, error: 'Connect a model first.' });
  await page.getByText('Connect a model first.').waitFor();
  await field('second').pressSequentially('Buy');
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.keyboard.type(' some');
  await answer({ ok: false, error: 'Still busy.' });
  await page.getByText('Still busy.').waitFor();
  await page.getByRole('button', { name: 'Try again' }).click();
  await answer({ ok: true, text: 'milk' });
  await expect.poll(() => field('second').inputValue()).toBe('Buy some milk');
  expect(await page.getByRole('button', { name: 'Try again' }).count()).toBe(0);
});

test('another microphone ends the first one, and a failure says why', async () => {
  const { page, field, press, listening, answer } = await openComposers();
  await press('first');
  await listening('first');
  await press('second');
  await page.locator('#first:not(.is-listening)').waitFor();
  await expect.poll(() => isMicrophoneOpen(page)).toBe(false);
  await answer({ ok: true, text: 'milk' });
  await press('second');
  await listening('second');
  await press('second');
  await answer({ ok: false, error: 'Connect a model first.' });
  await page.getByText('Connect a model first.').waitFor();
  expect(await field('second').inputValue()).toBe('');
  // Another task has the same composer.
  const turnTo = (task: string) =>
    page.evaluate((title) => {
      document.title = title;
    }, task);
  await turnTo('Another task');
  await page.getByText('Connect a model first.').waitFor({ state: 'detached' });
  await turnTo('');
  await page.getByText('Connect a model first.').waitFor();
  await press('second');
  await listening('second');
  expect(await page.getByText('Connect a model first.').count()).toBe(0);
});
