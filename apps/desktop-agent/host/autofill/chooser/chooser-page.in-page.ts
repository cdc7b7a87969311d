import type { PageConnection } from '#shell/types/index.ts';
import type { ChooserModel } from './chooser.ts';

/** What the page and the host tell each other. */
export type ChooserChannel = 'orvan-autofill-prompt:choose' | 'orvan-autofill-prompt:highlight';

/** The list's page. Runs there as source text. */
export function runChooser(host: PageConnection<ChooserChannel>, { rows, site }: ChooserModel): void {
  const list = document.getElementById('rows') as HTMLElement;
  const choose = (key: string | null) =>
    // After the choice this page is gone.
    void host.request('orvan-autofill-prompt:choose', key).catch(() => {});

  const buttons = rows.map(({ key, label, preview }) => {
    const button = document.createElement('button');
    const [value, name] = [document.createElement('strong'), document.createElement('small')];
    button.type = 'button';
    button.className = 'ui-menu-item';
    button.role = 'option';
    value.textContent = preview;
    name.textContent = label;
    button.append(value, name);
    button.onclick = () => choose(key);
    return button;
  });
  list.append(...buttons);
  (document.getElementById('site') as HTMLElement).textContent = site;
  (document.getElementById('manage') as HTMLElement).onclick = () => choose('manage');

  host.on('orvan-autofill-prompt:highlight', (selected) => {
    for (const [index, button] of buttons.entries()) {
      button.ariaSelected = String(index === selected);
      if (index === selected) button.scrollIntoView({ block: 'nearest' });
    }
  });
  // A click that chooses nothing, beside the rows or before they take any, was meant for what lies below. It has taken the
  // keyboard from the field, where the person writes on.
  addEventListener(
    'click',
    ({ target, detail }) => {
      const isBeside = !(target as Element).closest('button');
      // One that a key or a screen reader makes always chooses.
      if (detail > 0 && (isBeside || document.querySelector('main[aria-disabled]'))) choose(null);
    },
    true,
  );
  addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && !event.isComposing) return choose(null);
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const at = buttons.indexOf(document.activeElement as HTMLButtonElement);
    buttons.at(at < 0 ? Math.min(0, step) : (at + step) % buttons.length)?.focus();
  });
}
