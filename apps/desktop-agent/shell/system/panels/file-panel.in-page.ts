import type { PanelKit } from './panel-kit.in-page.ts';

export interface FilePanelView {
  readonly id: string;
  readonly title: string;
  readonly message: string;
  readonly purpose: 'files' | 'folder' | 'save';
  readonly multiple: boolean;
  readonly buttonLabel: string;
  readonly folder: string;
  readonly places: readonly { readonly name: string; readonly path: string }[];
  readonly entries: readonly { readonly name: string; readonly isFolder: boolean }[];
  readonly filters: readonly { readonly name: string; readonly extensions: readonly string[] }[];
  readonly filter: number;
  /** In the field for the name. */
  readonly name: string;
  readonly problem: string;
}

/** What the person did; the next view of the panel answers it. */
export interface FilePanelAct {
  readonly act: 'open' | 'choose';
  /** Names in the folder, or whole paths. */
  readonly paths: readonly string[];
  readonly filter: number;
}

export function showFilePanel(view: FilePanelView): Promise<FilePanelAct | undefined> {
  const { open, element } = (globalThis as unknown as { shellPanels: PanelKit }).shellPanels;
  const { purpose, entries, filters } = view;

  return open<FilePanelAct>(view.id, 'file-panel', ({ dialog, answer }) => {
    const chosen = new Set<string>();
    const go = (path: string) => answer({ act: 'open', paths: [path], filter: kind.selectedIndex });
    const choose = (paths: readonly string[]) =>
      answer({ act: 'choose', paths, filter: Math.max(kind.selectedIndex, 0) });

    const name = element('input', { value: view.name, autofocus: purpose === 'save', spellcheck: false });
    name.addEventListener('focus', () => name.select());
    name.setAttribute('aria-label', purpose === 'save' ? 'Name' : 'Path');
    const kind = element(
      'select',
      { hidden: filters.length === 0, onchange: showEntries },
      ...filters.map((filter) => element('option', { textContent: filter.name })),
    );
    kind.setAttribute('aria-label', 'Kind of files');
    if (filters.length > 0) kind.selectedIndex = view.filter;
    const list = element('div', { className: 'entries', tabIndex: -1 });
    list.setAttribute('role', 'listbox');

    function showEntries(): void {
      const extensions = filters[kind.selectedIndex]?.extensions ?? ['*'];
      const fits = (file: string) =>
        extensions.includes('*') ||
        extensions.some((extension) => file.toLowerCase().endsWith(`.${extension.toLowerCase()}`));
      const shown = entries.filter((entry) => entry.isFolder || (purpose !== 'folder' && fits(entry.name)));
      list.replaceChildren(...shown.map(createEntry));
      if (purpose !== 'save') list.querySelector('button')?.setAttribute('autofocus', '');
    }

    function createEntry({ name: label, isFolder }: FilePanelView['entries'][number]): HTMLElement {
      const button = element('button', { type: 'button', textContent: label });
      button.className = isFolder ? 'folder' : 'file';
      button.setAttribute('role', 'option');
      button.addEventListener('dblclick', () => (isFolder ? go(label) : choose([label])));
      button.addEventListener('keydown', (event) => {
        if (event.key !== 'Enter') return;
        event.preventDefault();
        if (isFolder) go(label);
        else choose(chosen.size > 0 ? [...chosen] : [label]);
      });
      button.addEventListener('click', (event) => select(label, event.ctrlKey || event.metaKey));
      return button;
    }

    function select(label: string, add: boolean): void {
      const was = chosen.has(label);
      if (!view.multiple || !add) chosen.clear();
      if (!was || !add) chosen.add(label);
      for (const button of list.children)
        button.setAttribute('aria-selected', String(chosen.has(button.textContent ?? '')));
      const isFile = entries.some((entry) => entry.name === label && !entry.isFolder);
      if (purpose !== 'save' || isFile) name.value = [...chosen].join(', ');
    }

    function finish(): void {
      const typed = name.value.trim();
      if (chosen.size > 0 && typed === [...chosen].join(', ')) choose([...chosen]);
      else if (typed !== '') choose([typed]);
      else if (purpose === 'folder') choose(['.']);
    }

    dialog.addEventListener('keydown', (event) => {
      const buttons = [...list.querySelectorAll('button')];
      const index = buttons.findIndex((button) => button.matches(':focus'));
      if (event.key === 'ArrowDown' && event.target !== kind) buttons[index + 1]?.focus();
      if (event.key === 'ArrowUp' && event.target !== kind) buttons[Math.max(index - 1, 0)]?.focus();
      if (event.key === 'Backspace' && index >= 0) go('..');
    });
    showEntries();
    dialog.setAttribute('aria-label', view.title);
    dialog.append(
      element(
        'form',
        {
          onsubmit: (event) => {
            event.preventDefault();
            finish();
          },
        },
        element('h1', { textContent: view.title }),
        element('p', { textContent: view.message, hidden: view.message === '' }),
        element(
          'nav',
          {},
          ...view.places.map((place) =>
            element('button', { type: 'button', textContent: place.name, onclick: () => go(place.path) }),
          ),
        ),
        element(
          'header',
          {},
          element('button', { type: 'button', textContent: '↑', title: 'Up', onclick: () => go('..') }),
          element('span', { className: 'path' }, element('bdi', { textContent: view.folder })),
        ),
        list,
        element('p', { className: 'problem', textContent: view.problem, hidden: view.problem === '' }),
        element('div', { className: 'name' }, name, kind),
        element(
          'footer',
          {},
          element('button', { type: 'button', textContent: 'Cancel', onclick: () => dialog.close() }),
          element('button', { className: 'default', textContent: view.buttonLabel }),
        ),
      ),
    );
  });
}
