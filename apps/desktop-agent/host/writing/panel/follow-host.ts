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

interface KeyPlaces {
  readonly isPanel: (view: PageView) => boolean;
  /** In pages, where a script of ours opens the panel. */
  readonly takesKeys: () => boolean;
  readonly untilPageIsReady: (view: PageView) => Promise<void>;
}

export function followTabs(
  tabs: Pick<Tabs, 'listen'>,
  windows: Pick<AppWindows, 'addShortcut' | 'refreshKeys'>,
  { active, inputGate, isPanel, takesKeys, untilPageIsReady }: Followers & KeyPlaces,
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
    shown: () => active()?.panel.relayout(),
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

  // Where the page has a script of ours, that one opens the panel. It only has to leave the keys to us, so that what is
  // typed before the panel is there goes into it, and neither into the text nor off with it.
  windows.addShortcut({
    chords: [{ code: 'KeyA', alt: true, shift: true, control: false, meta: false }],
    leadsAway: true,
    take({ place, view }) {
      if (place === 'shell') return 'after-page';
      if (place !== 'tab') return undefined;
      if (active()?.panel.handlesDocument(view)) return 'before-page';
      return takesKeys() ? 'after-page' : undefined;
    },
    async run({ view }) {
      if (active()?.panel.handlesDocument(view)) {
        inputGate.mark(view.id);
        await active()?.panel.openDocument(view);
      } else {
        await untilPageIsReady(view);
        // Once the page answers, its own request to open the panel has been heard.
        await view.evaluate('0');
      }
      await active()?.panel.giveKeyboard(view);
    },
  });
  // What is typed next is meant for the text again. After a press in the panel the keyboard is on its way there already.
  windows.addShortcut({
    chords: [{ key: 'Escape' }],
    leadsAway: true,
    isForCard: true,
    take: ({ view }) => (isPanel(view) ? 'after-page' : undefined),
    run: () => active()?.panel.close(),
  });
}

/** Keeps the panel beside the UI's own composers, which live in the windows' pages. */
export function followWindows(windows: Pick<AppWindows, 'listen'>, { active, inputGate }: Followers): void {
  const drop = (page: PageView) => active()?.panel.dropPage(page.id);
  windows.listen({
    opened({ page }) {
      inputGate.observe(page);
      page.on('pressed', () => active()?.panel.prepareForComposers(page));
      page.on('navigation-started', ({ mainFrame, inPage }) => void (mainFrame && !inPage && drop(page)));
    },
    focused: () => active()?.panel.relayout(),
    closed: ({ page }) => drop(page),
  });
}
