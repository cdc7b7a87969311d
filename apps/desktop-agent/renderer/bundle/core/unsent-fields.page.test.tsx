import { render } from 'preact';
import { useRef } from 'preact/hooks';
import { afterEach, expect, test, vi } from 'vitest';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import { useUnsentFields } from './unsent-fields.ts';

afterEach(() => vi.unstubAllGlobals());

function Form() {
  const form = useRef<HTMLFormElement>(null);
  useUnsentFields(form, 'jira');
  return (
    <details>
      <form ref={form}>
        <input name="siteUrl" />
        <input name="email" type="email" />
        <input name="apiToken" type="password" />
      </form>
    </details>
  );
}

test('a form that is drawn again has what was typed beside what is typed by now, and its secret is kept apart', async () => {
  let kept: readonly UnsentFieldTexts[] = [];
  vi.stubGlobal('orvanBrowser', {
    keepUnsentFields(_: string, ...fields: UnsentFieldTexts[]) {
      kept = fields;
    },
    readUnsentFields: async () => ({ ok: true, fields: { ...kept[0], ...kept[1] } }),
  });
  const values = () => [...document.querySelectorAll('input')].map(({ value }) => value);
  const type = (name: string, text: string) => {
    const field = document.querySelector<HTMLInputElement>(`[name=${name}]`)!;
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
  };
  render(<Form />, document.body);
  await Promise.resolve();
  type('apiToken', 'secret');
  type('siteUrl', 'https://acme.example');
  type('email', 'ada@acme.example');
  render(null, document.body);

  render(<Form />, document.body);
  type('email', 'new');
  await vi.waitFor(() => expect(values()).toEqual(['https://acme.example', 'new', 'secret']));
  expect(document.querySelector('details')?.open).toBe(true);
  expect(kept).toEqual([{ siteUrl: 'https://acme.example', email: 'new' }, { apiToken: 'secret' }]);
});
