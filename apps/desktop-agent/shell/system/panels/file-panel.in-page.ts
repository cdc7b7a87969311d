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
  /** What the field for the name said when another folder was opened. */
  readonly name?: string;
}

export function showFilePanel(view: FilePanelView): Promise<FilePanelAct | undefined> {
  const { open, element } = (globalThis as unknown as { shellPanels: PanelKit }).shellPanels;
  const { purpose, entries, filters } = view;

  return open<FilePanelAct>(view.id, 'file-panel', ({ dialog, answer }) => {
    const chosen = new Set<string>();
    const go = (path: string) =>
      answer({ act: 'open', paths: [path], filter: kind.selectedIndex, name: name.value });
    const choose = (paths: readonly string[]) =>
      answer({ act: 'choose', paths, filter: Math.max(kind.selectedIndex, 0) });

    const name = element('input', { value: view.name, autofocus: true, spellcheck: false });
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
      list.replaceChildren(...shownEntries().map(createEntry));
    }

    function shownEntries(): FilePanelView['entries'] {
      const extensions = filters[kind.selectedIndex]?.extensions ?? ['*'];
      const fits = (file: string) =>
        extensions.includes('*') ||
        extensions.some((extension) => file.toLowerCase().endsWith(`.${extension.toLowerCase()}`));
      return entries.filter((entry) => entry.isFolder || (purpose !== 'folder' && fits(entry.name)));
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
        else finish();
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

    /** Takes what the field says, whatever has the focus. */
    function finish(): void {
      const typed = name.value.trim();
      if (chosen.size > 0 && name.value === [...chosen].join(', ')) choose([...chosen]);
      else if (typed !== '') choose([purpose === 'save' ? typed : completed(typed)]);
      else if (purpose === 'folder') choose(['.']);
    }

    /** The beginning of a name stands for the only entry that has it. */
    function completed(typed: string): string {
      if (typed === '~' || entries.some((entry) => entry.name === typed)) return typed;
      const begins = (entry: { name: string }) => entry.name.toLowerCase().startsWith(typed.toLowerCase());
      const [only, ...others] = shownEntries().filter(begins);
      return only && others.length === 0 ? only.name : typed;
    }

    /**
     * Goes to an entry and selects it. With Control the selection stays, so that the space bar can add to it.
     */
    function moveTo(entry: HTMLButtonElement | undefined, keepSelection: boolean): void {
      entry?.focus();
      if (entry && !keepSelection) select(entry.textContent ?? '', false);
    }

    dialog.addEventListener('keydown', (event) => {
      const buttons = [...list.querySelectorAll('button')];
      const index = buttons.findIndex((button) => button.matches(':focus'));
      const isCommand = event.ctrlKey || event.metaKey;
      // Neither an empty field nor a key still held from before hands over the folder shown; its button does.
      const saysNothing = event.target === name && name.value.trim() === '';
      if (event.key === 'Enter' && (event.repeat || saysNothing)) event.preventDefault();
      if (event.key === 'Backspace' && index >= 0) go('..');
      if (event.target === kind) return;
      if (event.key === 'ArrowDown') moveTo(buttons[index + 1], isCommand);
      if (event.key === 'ArrowUp') moveTo(buttons[Math.max(index - 1, 0)], isCommand);
      // What is typed or pasted goes into the field, from wherever the focus is; the space bar presses buttons.
      const isText = event.key.length === 1 && event.key !== ' ' && !event.altKey;
      if (event.target !== name && isText && (!isCommand || event.keyCode === 86)) name.focus();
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
