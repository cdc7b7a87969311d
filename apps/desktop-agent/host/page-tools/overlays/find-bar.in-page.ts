import type { FindResult, PageConnection } from '#shell/types/index.ts';

/** What the page and the host tell each other. */
export type FindBarChannel =
  'orvan-browser-find:search' | 'orvan-browser-find:close' | 'orvan-browser-find:state';

export interface FindRequest {
  readonly query: string;
  readonly forward: boolean;
  readonly findNext: boolean;
}

/** The find bar's page. Runs there as source text. */
export function runFindBar(host: PageConnection<FindBarChannel>): void {
  const field = document.querySelector('input') as HTMLInputElement;
  const count = document.querySelector('output') as HTMLOutputElement;
  let latest = 0;

  async function search(forward = true, findNext = false): Promise<void> {
    const mine = ++latest;
    const query = field.value;
    field.ariaInvalid = 'false';
    const result = (await host.request('orvan-browser-find:search', {
      query,
      forward,
      findNext,
    } satisfies FindRequest)) as FindResult | null;
    if (!result || mine !== latest) return;
    const isUnread = result.hasPdf && result.matches === 0;
    count.value = isUnread ? "PDFs can't be searched" : `${result.activeMatch}/${result.matches}`;
    field.ariaInvalid = String(query !== '' && result.matches === 0 && !isUnread);
  }

  const close = () => host.send('orvan-browser-find:close');

  field.addEventListener('input', (event) => {
    const { inputType, data } = event as InputEvent;
    // A word from the page takes the place of the last search, as in the address box.
    if (inputType === 'insertFromDrop' && data && !document.hasFocus()) field.value = data.trim();
    void search();
  });
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return;
    event.preventDefault();
    void search(!event.shiftKey, true);
  });
  document.getElementById('previous')?.addEventListener('click', () => search(false, true));
  document.getElementById('next')?.addEventListener('click', () => search(true, true));
  document.getElementById('close')?.addEventListener('click', close);

  host.on('orvan-browser-find:state', (query) => {
    field.value = String(query);
    field.focus();
    field.select();
    void search();
  });
}
