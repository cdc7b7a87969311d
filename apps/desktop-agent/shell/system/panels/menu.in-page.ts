import type { PanelKit } from './panel-kit.in-page.ts';

export type ShownItem =
  | { readonly kind: 'separator' }
  | {
      readonly kind: 'command';
      readonly label: string;
      readonly keys: string;
      readonly enabled: boolean;
      readonly checked: boolean;
    }
  | { readonly kind: 'submenu'; readonly label: string; readonly items: readonly (ShownItem | null)[] };

/** Settles with the place of the chosen item: its index, after those of the submenus that lead to it. */
export function showMenu(
  id: string,
  items: readonly (ShownItem | null)[],
  at: { readonly x: number; readonly y: number },
  byKey: boolean,
): Promise<readonly number[] | undefined> {
  const HEARD_MS = 250;
  const { open, element } = (globalThis as unknown as { shellPanels: PanelKit }).shellPanels;

  return open<readonly number[]>(id, 'menu', ({ dialog, answer }) => {
    const list = createList(items, []);
    // The keys work at once, and nothing is chosen yet.
    list.tabIndex = -1;
    list.ariaLabel = 'Menu';
    list.autofocus = true;
    // A screen reader says the first item only when the keyboard is in this document already.
    if (byKey)
      setTimeout(
        () => list.matches(':focus') && list.querySelector<HTMLElement>('button:enabled')?.focus(),
        HEARD_MS,
      );
    dialog.append(list);
    dialog.addEventListener('pointerdown', ({ target }) => target === dialog && dialog.close());
    dialog.addEventListener('keydown', moveWithKeys);
    requestAnimationFrame(() => {
      const { width, height } = list.getBoundingClientRect();
      const content = document.querySelector('main')?.getBoundingClientRect();
      const x = at.x + (content?.x ?? 0);
      const y = at.y + (content?.y ?? 0);
      list.style.left = `${Math.max(0, Math.min(x, innerWidth - width))}px`;
      list.style.top = `${Math.max(0, y + height > innerHeight ? y - height : y)}px`;
    });

    function createList(entries: readonly (ShownItem | null)[], place: readonly number[]): HTMLElement {
      const lines = entries.map((item, index) => (item ? [createLine(item, [...place, index])] : []));
      const made = element('ul', {}, ...lines.flat());
      made.setAttribute('role', 'menu');
      return made;
    }

    function createLine(item: ShownItem, place: readonly number[]): HTMLElement {
      if (item.kind === 'separator') return element('li', {}, element('hr', {}));
      const button = element('button', {}, element('span', { textContent: item.label }));
      button.setAttribute('role', 'menuitem');
      button.addEventListener('pointermove', () => button.focus());
      const line = element('li', {}, button);
      if (item.kind === 'submenu') {
        const below = createList(item.items, place);
        button.setAttribute('aria-haspopup', 'menu');
        button.addEventListener('focus', () => {
          below.classList.toggle(
            'to-left',
            line.getBoundingClientRect().right + below.offsetWidth > innerWidth,
          );
        });
        line.append(below);
        return line;
      }
      button.disabled = !item.enabled;
      button.append(element('kbd', { textContent: item.keys }));
      if (item.checked) button.setAttribute('aria-checked', 'true');
      button.addEventListener('click', () => answer(place));
      return line;
    }

    function moveWithKeys(event: KeyboardEvent): void {
      const root = dialog.getRootNode() as ShadowRoot;
      const current = root.activeElement?.closest('li');
      const inside = (menu: Element | null | undefined) => [
        ...(menu?.querySelectorAll<HTMLElement>(':scope > li > button:enabled') ?? []),
      ];
      const siblings = inside(current?.parentElement ?? list);
      const index = siblings.findIndex((button) => button.parentElement === current);
      const starting = siblings.filter((button) =>
        button.textContent?.toLowerCase().startsWith(event.key.toLowerCase()),
      );
      const targets: Record<string, HTMLElement | null | undefined> = {
        ArrowDown: siblings[(index + 1) % siblings.length],
        ArrowUp: siblings.at(index <= 0 ? -1 : index - 1),
        Home: siblings[0],
        End: siblings.at(-1),
        ArrowRight: inside(current?.querySelector('ul'))[0],
        ArrowLeft: current?.parentElement?.closest('li')?.querySelector('button'),
      };
      const next =
        event.key in targets
          ? targets[event.key]
          : (starting.find((button) => siblings.indexOf(button) > index) ?? starting[0]);
      if (event.key in targets || next) event.preventDefault();
      next?.focus();
    }
  });
}
