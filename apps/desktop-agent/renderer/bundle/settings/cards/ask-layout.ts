import { createObservableStore } from '../../core/observable-store.ts';

/** Where Ask opens, under the names of its preferences. The host accepts only values that make sense. */
export type AskLayout = Record<'askPanelPosition' | 'askPanelLayout' | 'askPanelTransparency', string>;

const DEFAULTS: AskLayout = { askPanelPosition: 'left', askPanelLayout: 'docked', askPanelTransparency: '0' };

export const askLayout = createObservableStore(DEFAULTS);

/** Keeps the page's root in step with the stored layout, whichever window changes it. Gives what ends that. */
export function followAskLayout(): () => void {
  readAskLayout();
  const unsubscribe = window.orvanBrowser?.onUiPreferenceChanged?.(({ key }) => {
    if (!Object.hasOwn(DEFAULTS, key)) return;
    readAskLayout();
    // What is laid out around the panel measures again.
    requestAnimationFrame(() => window.dispatchEvent(new Event('resize')));
  });
  return () => unsubscribe?.();
}

/** Saves a choice about Ask's place. False when the host refuses; the page then shows what is stored. */
export function saveAskLayout(key: keyof AskLayout, value: string): boolean {
  const saved = window.orvanBrowser?.setUiPreference?.(key, value) === true;
  readAskLayout();
  return saved;
}

export function showAskLayout(fields: Partial<AskLayout>): void {
  const { askPanelPosition, askPanelLayout, askPanelTransparency } = askLayout.patch(fields);
  const root = document.documentElement;
  root.dataset.askPosition = askPanelPosition;
  root.dataset.askLayout = askPanelLayout;
  root.style.setProperty('--ask-floating-opacity', `${100 - Number(askPanelTransparency)}%`);
}

export function readAskLayout(): void {
  const read = (key: keyof AskLayout) => window.orvanBrowser?.getUiPreference?.(key) ?? DEFAULTS[key];
  showAskLayout({
    askPanelPosition: read('askPanelPosition'),
    askPanelLayout: read('askPanelLayout'),
    askPanelTransparency: read('askPanelTransparency'),
  });
}
