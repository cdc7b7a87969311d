import { render } from 'preact';
import { act } from 'preact/test-utils';
import { expect, test, vi } from 'vitest';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import { WordpressBlogChoice } from './blog-choice.tsx';
import { WordpressConnectionForm } from './blog-form.tsx';

/** A task in which nothing else is under way. */
const work = {
  isBusy: false,
  isCurrent: () => true,
  perform: () => {},
  resume: () => {},
  renderAction: () => null,
};

test('the password, which WordPress shows once, outlives a look at another tab until the blog is connected', async () => {
  let kept: UnsentFieldTexts = {};
  vi.stubGlobal('orvanBrowser', {
    keepUnsentFields: (_: string, fields: UnsentFieldTexts, secret: UnsentFieldTexts) =>
      (kept = { ...fields, ...secret }),
    readUnsentFields: async () => ({ ok: true, fields: kept }),
  });
  vi.stubGlobal('OrvanApi', { json: async () => ({ connection: { id: 'blog' } }) });
  const open = () => act(() => render(<WordpressConnectionForm onConnected={() => {}} />, document.body));
  const password = () => document.querySelector<HTMLInputElement>('[name=applicationPassword]')!;
  await open();
  await act(() => {
    password().value = 'abcd efgh';
    password().dispatchEvent(new Event('input', { bubbles: true }));
  });
  await act(() => render(null, document.body));
  await open();
  await vi.waitFor(() => expect(password().value).toBe('abcd efgh'));

  await act(() => void password().form!.dispatchEvent(new Event('submit', { cancelable: true })));
  await vi.waitFor(() => expect(password().value).toBe(''));
  await act(() => render(null, document.body));
  await open();
  expect(password().value).toBe('');
});

test('the Connections page, open in another tab, hears of a blog that is connected in a task', async () => {
  const notifyConnectionsChanged = vi.fn(async () => {});
  vi.stubGlobal('orvanBrowser', { notifyConnectionsChanged, readUnsentFields: async () => ({ fields: {} }) });
  const reply = { connection: { id: 'blog' }, connections: [] };
  vi.stubGlobal('OrvanApi', { json: async () => reply });
  const owner = { taskId: 'task', turnId: 'turn' };
  await act(() =>
    render(<WordpressBlogChoice {...work} owner={owner} requestedStatus="draft" />, document.body),
  );
  const own = [...document.querySelectorAll('button')].find((button) => /own/.test(button.textContent));
  await act(() => own?.click());
  await act(
    () => void document.querySelector('form')?.dispatchEvent(new Event('submit', { cancelable: true })),
  );
  await vi.waitFor(() => expect(notifyConnectionsChanged).toHaveBeenCalledOnce());
});

test('a blog that has turned its password down asks for a new one, with its name and address filled in', async () => {
  const old = { id: 'old', label: 'Bakery', hosting: 'self_hosted', siteUrl: 'https://bakery.test' };
  const other = { id: 'other', label: 'Notes', hosting: 'self_hosted', siteUrl: 'https://notes.test' };
  vi.stubGlobal('orvanBrowser', { readUnsentFields: async () => ({ fields: {} }) });
  vi.stubGlobal('OrvanApi', { json: async () => ({ connections: [old, other] }) });
  const typed = () => [...document.querySelectorAll('input')].map(({ value }) => value);
  for (const [refused, fields] of [
    [undefined, []],
    ['old', ['Bakery', 'https://bakery.test', '', '']],
  ] as const) {
    const owner = { taskId: 'task', turnId: `refused by ${refused}` };
    const choice = <WordpressBlogChoice {...work} owner={owner} requestedStatus="draft" refused={refused} />;
    await act(() => render(null, document.body));
    await act(() => render(choice, document.body));
    await vi.waitFor(() => expect(document.body.textContent).toContain('Notes'));
    expect(typed()).toEqual(fields);
  }
  // Its owner may have let the person in again meanwhile.
  await act(() => document.querySelector('button')?.click());
  expect(typed()).toEqual([]);
  expect(document.body.textContent).toContain('Continue to review');
});
