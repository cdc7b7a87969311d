// Keeps the panel beside its editor while tabs and windows change under it.
import type { PageView } from '#shell/types/index.ts';
import type { Tabs } from '../../tabs/contract.ts';
import type { AppWindows } from '../../windows/contract.ts';
import type { ObservingInputGate } from '../policy/input-gate.ts';
import type { WritingRewrite } from '../policy/rewrite-service.ts';
import type { ActiveWriting } from './messages.ts';

interface Followers {
  readonly active: () => (ActiveWriting & { readonly rewrite: WritingRewrite }) | undefined;
  readonly inputGate: ObservingInputGate;
}

export function followTabs(
  tabs: Pick<Tabs, 'listen'>,
  windows: Pick<AppWindows, 'addShortcut' | 'refreshKeys'>,
  { active, inputGate }: Followers,
): void {
  const syncLauncher = () => active()?.panel.syncLauncher();

  tabs.listen({
    created({ view }) {
      inputGate.observe(view);
      view.on('navigation-started', ({ mainFrame, inPage }) => {
        if (!mainFrame || inPage) return;
        active()?.rewrite.dropOwner(view.id);
        active()?.panel.dropPage(view.id);
      });
    },
    visited({ view }) {
      windows.refreshKeys([view]);
      syncLauncher();
    },
    showing: ({ view }) => active()?.panel.tabShown(view.window, view),
    shown: syncLauncher,
    resized: () => active()?.panel.relayout(),
    hidden(window) {
      active()?.panel.tabShown(window);
      syncLauncher();
    },
    removed({ view }) {
      active()?.policy.revokeGrantsFor(view.id);
      active()?.panel.dropPage(view.id);
      active()?.rewrite.forget(view.id);
      syncLauncher();
    },
  });

  // Where the page has a script of ours, that one takes the keys.
  windows.addShortcut({
    chords: [{ code: 'KeyA', alt: true, shift: true, control: false, meta: false }],
    take: ({ place, view }) =>
      place === 'tab' && active()?.panel.handlesDocument(view) ? 'before-page' : undefined,
    run({ view }) {
      inputGate.mark(view.id);
      return active()?.panel.openDocument(view);
    },
  });
}

/** The UI's own composers live in the windows' pages. */
export function followWindows(windows: Pick<AppWindows, 'listen'>, { active, inputGate }: Followers): void {
  const drop = (page: PageView) => active()?.panel.dropPage(page.id);
  windows.listen({
    opened({ page }) {
      inputGate.observe(page);
      page.on('navigation-started', ({ mainFrame, inPage }) => void (mainFrame && !inPage && drop(page)));
    },
    focused: () => active()?.panel.relayout(),
    closed: ({ page }) => drop(page),
  });
}
