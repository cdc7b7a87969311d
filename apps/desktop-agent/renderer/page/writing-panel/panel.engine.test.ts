import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import type {
  PanelRecordingMessage,
  WritingPanelNotices,
  WritingRunResult,
  WritingScopeSummary,
} from '#shared/writing/panel.ts';
import { type PagesInBrowser, startPagesInBrowser } from '../../testing/pages-in-browser.ts';

/** The host's end of the panel's page, in the page itself. */
interface TestHost {
  summary: WritingScopeSummary;
  runs: object[];
  answer: (result: WritingRunResult) => void;
  closes: number;
  returns: number;
  launches: number;
  givenBack: string[];
  recordings: PanelRecordingMessage[];
  tell<Name extends keyof WritingPanelNotices>(name: Name, notice?: WritingPanelNotices[Name]): void;
}
declare global {
  interface Window {
    testHost: TestHost;
  }
}

const pages: PagesInBrowser = await startPagesInBrowser();
afterAll(() => pages.close());

async function openPanel(summary: Partial<WritingScopeSummary> = {}): Promise<Page> {
  const page = await pages.open({
    path: '/writing-panel.html',
    viewport: { width: 464, height: 520 },
    before: () => {
      const listeners: Record<string, (notice: unknown) => void> = {};
      const listen = (name: string) => (listener: (notice: unknown) => void) => {
        listeners[name] = listener;
        return () => {};
      };
      const host = {
        summary: {
          mode: 'draft',
          words: 1234,
          chars: 9,
          preview: '',
          hasSelection: false,
          hasDraft: true,
          canUndo: false,
        },
        runs: [],
        answer: () => {},
        closes: 0,
        returns: 0,
        launches: 0,
        givenBack: [],
        recordings: [],
        tell: (name, notice) => listeners[name]?.(notice ?? {}),
      } as TestHost;
      window.testHost = host;
      const done = async () => ({ ok: true });
      Object.assign(window, {
        orvanWritingPanel: {
          ready: async () => ({ ok: true, open: false, launcher: false }),
          summary: async () => ({ ok: true, summary: { ...host.summary } }),
          run(spec: object) {
            host.runs.push(spec);
            return new Promise((resolve) => {
              host.answer = resolve;
            });
          },
          undo: async () => ({ ok: false, reason: 'changed' }),
          resize: done,
          async returnKeyboard() {
            host.returns += 1;
          },
          async close() {
            host.closes += 1;
          },
          async launch() {
            host.launches += 1;
            return { ok: false };
          },
          dictateStart: async () => ({ ok: true, id: 'recording' }),
          async dictateFinish(recording: PanelRecordingMessage) {
            host.recordings.push(recording);
            return { ok: true, text: 'more kindly' };
          },
          async dictateCancel({ id }: { id: string }) {
            host.givenBack.push(id);
          },
          onOpened: listen('opened'),
          onChanged: listen('changed'),
          onClosed: listen('closed'),
          onLauncher: listen('launcher'),
        },
      });
      navigator.mediaDevices.getUserMedia = async () =>
        new AudioContext().createMediaStreamDestination().stream;
      class TestRecorder extends EventTarget {
        state = 'inactive';
        mimeType = 'audio/webm;codecs=opus';
        start() {
          this.state = 'recording';
        }
        stop() {
          this.state = 'inactive';
          this.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob(['sound']) }));
          this.dispatchEvent(new Event('stop'));
        }
      }
      // In place of the real one, which would end a recording by the clock. Its script cannot take this away.
      Object.defineProperty(window, 'OrvanVoiceCapture', {
        value: {
          createRecorder: () => new TestRecorder(),
          recordingClock: () => ({ seconds: () => 3 }),
          startSilenceDetector: () => ({ stop() {} }),
        },
      });
    },
  });
  await page.evaluate((change) => {
    Object.assign(window.testHost.summary, change);
    window.testHost.tell('opened', { editorId: 'first' });
  }, summary);
  await page.getByRole('heading', { name: 'AI Write' }).waitFor();
  return page;
}

/** All that is seen, without what only a screen reader is told. */
const card = (page: Page) => page.getByRole('main');
const runs = (page: Page) => page.evaluate(() => window.testHost.runs);
const answer = (page: Page, result: WritingRunResult) =>
  page.evaluate((given) => {
    const { testHost } = window;
    testHost.summary = { ...testHost.summary, canUndo: given.status === 'done' };
    testHost.answer(given);
  }, result);
const done = { status: 'done', mode: 'draft', insert: false, words: 1 } as const;

test('rewrites as told, keeps what was typed meanwhile, and forgets the rest with the next opening', async () => {
  const page = await openPanel();
  const [instruction, action] = [page.getByRole('textbox'), page.getByRole('button', { name: 'Rewrite' })];
  await page.getByText('1,234 words').waitFor();
  // What is typed at once says what to do, and presses nothing.
  await page.keyboard.type('say it');
  expect([await instruction.inputValue(), await runs(page)]).toEqual(['say it', []]);

  await page.getByRole('button', { name: 'Options' }).click();
  const tone = page.getByRole('button', { name: /^Tone/ });
  await tone.click();
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Long' }).click();
  await instruction.fill('Make it rhyme');
  await instruction.press('Control+Enter');
  expect(await action.isDisabled()).toBe(true);
  await instruction.fill('And shorter');
  await answer(page, done);
  await page.getByText('1 word changed in your draft.').waitFor();
  expect(await runs(page)).toEqual([
    { action: 'custom', instruction: 'Make it rhyme', choice: 'auto', tone: 'natural', length: 'long' },
  ]);
  expect(await instruction.inputValue()).toBe('And shorter');
  // Whoever types an instruction keeps the keyboard. Elsewhere in the panel it undoes the change.
  const returns = () => page.evaluate(() => window.testHost.returns);
  expect(await returns()).toBe(0);
  await page.getByRole('button', { name: /^Options/ }).press('Control+z');
  await card(page).getByText('Your text changed since.').waitFor();
  expect(await returns()).toBe(1);
  await page.getByRole('button', { name: 'Fix mistakes' }).click();
  await page.keyboard.type(' now');
  expect(await instruction.inputValue()).toBe('And shorter now');
  // What was deleted by mistake is back.
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Control+z');
  expect(await instruction.inputValue()).toBe('And shorter now');
  await answer(page, done);

  await action.click();
  await page.evaluate(() => window.testHost.tell('opened', { editorId: 'second' }));
  await answer(page, { status: 'refused', reason: 'gone' });
  await page.getByRole('button', { name: 'Options · Natural · Long' }).waitFor();
  expect(await page.getByText("Couldn't finish").count()).toBe(0);
  expect(await instruction.inputValue()).toBe('');
});

test('a wish that was not carried out is back when the same editor is opened again', async () => {
  const page = await openPanel();
  const instruction = page.getByRole('textbox');
  const reopen = (editorId: string) =>
    page.evaluate((id) => {
      window.testHost.tell('closed');
      window.testHost.tell('opened', { editorId: id });
    }, editorId);
  await instruction.fill('Invite Anna');
  await reopen('first');
  await expect.poll(() => instruction.inputValue()).toBe('Invite Anna');
  await instruction.press('Control+Enter');
  await answer(page, done);
  await expect.poll(() => instruction.inputValue()).toBe('');
  // The next wish is typed where the last one was.
  await page.getByText('1 word changed').waitFor();
  await page.keyboard.type('Now');
  expect(await instruction.inputValue()).toBe('Now');
  expect(await page.evaluate(() => window.testHost.returns)).toBe(0);
  await instruction.fill('');
  await reopen('first');
  await instruction.fill('Be brief');
  await reopen('second');
  await expect.poll(() => instruction.inputValue()).toBe('');
  await reopen('first');
  await expect.poll(() => instruction.inputValue()).toBe('Be brief');

  // One that is too long is kept whole, and said to be.
  const long = 'Be kind. '.repeat(30);
  await instruction.fill('');
  await page.keyboard.insertText(long);
  expect(await instruction.inputValue()).toBe(long);
  await page.getByText('Shorten it to 200 characters').waitFor();
  expect(await page.getByRole('button', { name: 'Rewrite' }).isDisabled()).toBe(true);
});

test('an empty editor is written in, after the person has said what', async () => {
  const page = await openPanel({ hasDraft: false, words: 0 });
  const action = page.getByRole('button', { name: 'Write', exact: true });
  await action.click();
  await card(page).getByText('Describe what to write in the box below.').waitFor();
  expect(await page.getByRole('status').textContent()).toContain('Describe what to write');
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Instruction');

  await page.getByRole('button', { name: 'Format: Text' }).click();
  await page.getByRole('option', { name: 'Email' }).click();
  await page.getByRole('textbox').fill('Ask for Friday off');
  await page.getByRole('button', { name: 'Write email' }).click();
  expect(await runs(page)).toEqual([{ action: 'format_email', brief: 'Ask for Friday off', choice: 'auto' }]);
  await answer(page, { ...done, insert: true, words: 40 });
  await page.getByText('40 words added to your draft.').waitFor();
});

test('the card says when text below a quotation is left out', async () => {
  const page = await openPanel({ endsAtQuote: true });
  await page.getByText('Text below the quotation is left out.').waitFor();
});

test('who empties the text after a rewrite is offered to have one written, but not in the middle of a press', async () => {
  const page = await openPanel();
  await page.getByRole('button', { name: 'Rewrite' }).click();
  await answer(page, done);
  await page.getByText('1 word changed in your draft.').waitFor();
  await page.getByRole('button', { name: 'Fix mistakes' }).hover();
  await page.mouse.down();
  await page.evaluate(() => {
    const { summary, tell } = window.testHost;
    Object.assign(summary, { hasDraft: false, words: 0, canUndo: false });
    tell('changed');
    // Asked for after a moment, and then drawn.
    return new Promise((resolve) => setTimeout(resolve, 200));
  });
  await page.mouse.up();
  await expect.poll(() => runs(page)).toMatchObject([{ action: 'improve' }, { action: 'fix_grammar' }]);
  await answer(page, { status: 'refused', reason: 'empty' });
  await page.getByRole('button', { name: 'Write', exact: true }).waitFor();
});

test('a change is no longer said to be undone once the editor has brought it back', async () => {
  const page = await openPanel({ canUndo: true });
  await page.evaluate(() => {
    const { testHost } = window;
    const undo = async () => {
      testHost.summary = { ...testHost.summary, canUndo: false };
      return { ok: true };
    };
    Object.assign(Reflect.get(window, 'orvanWritingPanel'), { undo });
  });
  const undo = page.getByRole('button', { name: 'Undo' });
  await undo.click();
  await undo.waitFor({ state: 'hidden' });
  const undone = card(page).getByText('Your original text is back.');
  await undone.waitFor();
  await page.evaluate(() => {
    Object.assign(window.testHost.summary, { canUndo: true });
    window.testHost.tell('changed');
  });
  await undo.waitFor();
  expect(await undone.count()).toBe(0);
});

test.each<[WritingRunResult, string]>([
  [{ status: 'quota', scope: 'burst', retryAfterSeconds: 5000 }, 'Try again in 3600 seconds.'],
  [{ status: 'quota', scope: 'service' }, 'Try again in a moment.'],
  [{ status: 'refused', reason: 'empty' }, 'Write or select some text first.'],
  [{ status: 'denied', reason: 'secret_material' }, 'This text holds what looks like a card number'],
  [{ ...done, formatsLost: true }, 'Some links or formatting there were lost or moved.'],
  [
    { status: 'error', reason: 'constructor', clipboard: 'not_restored' },
    "unavailable right now. Your clipboard couldn't",
  ],
])('tells %j as "%s"', async (result, words) => {
  const page = await openPanel();
  await page.getByRole('button', { name: 'Fix mistakes' }).click();
  await answer(page, result);
  await card(page).getByText(words).waitFor();
});

test('Escape closes a list before the panel, and the launcher asks once', async () => {
  const page = await openPanel({ limits: 'composer', paragraph: false });
  await page.evaluate(() =>
    addEventListener('keydown', ({ defaultPrevented }) =>
      Object.assign(window, { isForHost: !defaultPrevented }),
    ),
  );
  const isForHost = () => page.evaluate(() => Reflect.get(window, 'isForHost'));
  await page.getByRole('button', { name: 'Options' }).click();
  await page.getByRole('button', { name: 'Scope: Whole prompt' }).click();
  expect(await page.getByRole('option', { name: 'Current paragraph' }).isDisabled()).toBe(true);
  await page.keyboard.press('Escape');
  expect([await page.getByRole('listbox').count(), await isForHost()]).toEqual([0, false]);
  await page.keyboard.press('Escape');
  expect(await isForHost()).toBe(true);

  await page.evaluate(() => {
    window.testHost.tell('closed');
    window.testHost.tell('launcher', { show: true });
  });
  await page.getByRole('button', { name: 'AI Write' }).dblclick();
  await expect.poll(() => page.evaluate(() => window.testHost.launches)).toBe(1);
});

test('words can be spoken, and a recording that is not wanted is given back', async () => {
  const page = await openPanel();
  const instruction = page.getByRole('textbox');
  const stop = page.getByRole('button', { name: 'Stop and use what you said' });
  await instruction.fill('Say it');
  await page.getByRole('button', { name: 'Speak your instruction' }).click();
  await stop.click();
  await expect.poll(() => instruction.inputValue()).toBe('Say it more kindly');
  expect(await page.evaluate(() => window.testHost.recordings)).toEqual([
    { id: 'recording', audio: btoa('sound'), mimeType: 'audio/webm;codecs=opus', seconds: 3 },
  ]);

  await page.getByRole('button', { name: 'Speak your instruction' }).click();
  await stop.waitFor();
  await page.getByRole('button', { name: 'Rewrite' }).click();
  await expect.poll(() => page.evaluate(() => window.testHost.givenBack)).toEqual(['recording']);
  expect(await runs(page)).toMatchObject([{ instruction: 'Say it more kindly' }]);
});
