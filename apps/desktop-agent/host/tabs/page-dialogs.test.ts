import { expect, onTestFinished, test, vi } from 'vitest';
import { createEmitter } from '#shell/engine/emitter.ts';
import type {
  Dialogs,
  MessageBoxOptions,
  PageDialog,
  PageDialogAnswer,
  PageView,
} from '#shell/types/index.ts';
import { createPageDialogs } from './page-dialogs.ts';
import type { Tab } from './tab.ts';

const { signal: closed } = new AbortController();
const noAgent = () => false;

test('what a page has said behind another tab is shown once, with its own tab, unless the page has gone', async () => {
  const said: string[] = [];
  const { created, shown } = createPageDialogs(
    {
      async message({ detail = '' }: MessageBoxOptions) {
        said.push(detail);
        return { button: 0, checked: false };
      },
    },
    noAgent,
  );
  let ask: ((dialog: PageDialog) => PageDialogAnswer | Promise<PageDialogAnswer>) | undefined;
  const events = createEmitter<{ committed: { mainFrame: boolean } }>();
  const view = { ...events, state: { visible: false }, answerDialog: (answer: typeof ask) => (ask = answer) };
  const tab = { view, userVisible: true, currentUrl: 'https://a.example/' } as unknown as Tab;
  const url = tab.currentUrl;
  created?.(tab);

  expect(await ask?.({ kind: 'confirm', message: 'Delete it?', defaultText: '', url, closed })).toEqual({
    accept: false,
  });
  await ask?.({ kind: 'alert', message: 'Your time is up', defaultText: '', url, closed });
  expect(said).toEqual([]);
  shown?.(tab, { focus: true });
  shown?.(tab, { focus: true });
  await ask?.({ kind: 'alert', message: 'Left behind', defaultText: '', url, closed });
  events.emit('committed', { mainFrame: true });
  shown?.(tab, { focus: true });
  expect(said).toEqual(['Your time is up']);
});

test('what was typed into a question that was put off stands there when the page asks it again', async () => {
  const shown: unknown[] = [];
  const answers = [
    { button: 1, isPutOff: true, texts: ['Ann of Green'] },
    { button: 0, texts: ['Ann of Green Gables'] },
    { button: 1, texts: ['Bob'] },
  ];
  const { created } = createPageDialogs(
    {
      async message({ fields }: MessageBoxOptions) {
        shown.push(fields?.[0]?.value);
        return { checked: false, button: 1, ...answers[shown.length - 1] };
      },
    },
    noAgent,
  );
  let ask: ((dialog: PageDialog) => PageDialogAnswer | Promise<PageDialogAnswer>) | undefined;
  const view = {
    on: () => () => {},
    state: { visible: true },
    answerDialog: (answer: typeof ask) => (ask = answer),
  };
  created?.({ view, userVisible: true, currentUrl: 'https://a.example/' } as unknown as Tab);
  const question = {
    kind: 'prompt',
    message: 'Who?',
    defaultText: 'Bob',
    url: 'https://a.example/',
    closed,
  } as const;

  expect(await ask?.(question)).toMatchObject({ accept: false });
  expect(await ask?.(question)).toEqual({ accept: true, text: 'Ann of Green Gables' });
  await ask?.(question);
  expect(shown).toEqual(['Bob', 'Ann of Green', 'Bob']);
});

test('what a page asks behind another tab while an agent works in it waits for the agent, or for its tab', async () => {
  const message = vi.fn(async () => ({ button: 0, checked: false }));
  const { created, shown } = createPageDialogs({ message }, () => true);
  const answerDialog = vi.fn<PageView['answerDialog']>();
  const view = { on: () => () => {}, state: { visible: false }, answerDialog };
  const tab = { view, userVisible: true, currentUrl: 'https://a.example/' } as unknown as Tab;
  created?.(tab);
  const asked = answerDialog.mock.lastCall?.[0]({
    kind: 'confirm',
    message: 'Place the order?',
    defaultText: '',
    url: tab.currentUrl,
    closed,
  });
  expect(message).not.toHaveBeenCalled();
  shown?.(tab, { focus: true });
  expect(await asked).toEqual({ accept: true });
});

test('a question that is put off while an agent works in the page waits for the person to come back, if they left the tab', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  for (const [leaves, accept] of [
    [true, true],
    [false, false],
  ] as const) {
    const message = vi
      .fn<Dialogs['message']>()
      .mockResolvedValueOnce({ button: 1, checked: false, isPutOff: true })
      .mockResolvedValueOnce({ button: 0, checked: false });
    const { created, shown } = createPageDialogs({ message }, () => true);
    const answerDialog = vi.fn<PageView['answerDialog']>();
    const state = { visible: true };
    const view = { on: () => () => {}, state, answerDialog };
    const tab = { view, userVisible: true, currentUrl: 'https://a.example/' } as unknown as Tab;
    created?.(tab);
    const asked = answerDialog.mock.lastCall?.[0]({
      kind: 'confirm',
      message: 'Place the order?',
      defaultText: '',
      url: tab.currentUrl,
      closed,
    });
    await vi.advanceTimersByTimeAsync(100);
    state.visible = !leaves;
    await vi.advanceTimersByTimeAsync(60_000);
    state.visible = true;
    shown?.(tab, { focus: true });
    expect(await asked).toEqual({ accept });
    expect(message).toBeCalledTimes(leaves ? 2 : 1);
  }
});
