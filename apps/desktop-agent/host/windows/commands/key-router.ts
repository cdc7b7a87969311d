import type { KeyPress, KeyRule, PageView, ShellWindow } from '#shell/types/index.ts';
import type { Tab } from '../../tabs/contract.ts';
import type { WorkspaceWindows } from '../workspace-windows.ts';
import { runCommand } from './commands.ts';
import { leaveFullscreen } from './leave-fullscreen.in-page.ts';

/** How long Alt may be pressed to count as tapped. Held longer it was meant for a click or a drag. */
const TAP_LIMIT_MS = 400;

/** A key with its modifiers. One that is left out may be held or not. */
export type Chord = Omit<KeyRule, 'take'>;

/** Where a key is pressed. */
export interface KeyOrigin {
  /** `shell`: the own page of a window with tabs. `other`: an overlay, or the page of a window without tabs. */
  readonly place: 'shell' | 'tab' | 'other';
  readonly view: PageView;
  readonly window: ShellWindow;
  /** The tab that it is pressed in, else the window's selected one. */
  readonly tab: Tab | undefined;
}

/** Who gets a key. `after-page`: the host, unless the page uses it. `with-page`: both. */
export type Take = KeyRule['take'] | 'with-page';

export interface Shortcut {
  readonly chords: readonly Chord[];
  /**
   * Undefined where the key isn't this shortcut's. Pages are told beforehand which keys to keep from their scripts:
   * call `refreshKeys` when the answer changes. Left out: before the page, in tabs and shell pages.
   */
  readonly take?: (origin: KeyOrigin) => Take | undefined;
  /** What is typed next is meant for the view that `run` brings to `receiveTyping`. */
  readonly leadsAway?: boolean;
  /** Pressed again, it is heard at once, and doesn't wait until that view is there. */
  readonly repeats?: boolean;
  /** It concerns the card that it is pressed in, also when the host hears of it only after the keyboard has left that. */
  readonly isForCard?: boolean;
  run(origin: KeyOrigin, press: KeyPress): unknown;
}

export interface KeyRouter {
  /** Adds a shortcut before the browser's own. Do that in `connect`. */
  addShortcut(shortcut: Shortcut): void;
  /** Lets the shortcuts work in a view. Tabs and the pages of workspace windows are watched already. */
  watchKeys(view: PageView): void;
  /** Asks the shortcuts again which keys they take in these views, or in all. */
  refreshKeys(views?: Iterable<PageView>): void;
  /** The view that has the window's keyboard, or had it last. */
  typedIn(window: ShellWindow): PageView;
}

export function createKeyRouter(parts: {
  readonly workspace: Pick<WorkspaceWindows, 'registry' | 'activateWorkspaceWindow'>;
  readonly tabOf: (view: PageView) => Tab | undefined;
  readonly selectedIn: (window: ShellWindow) => Tab | undefined;
  /** The first that fits a key gets it. */
  readonly browserShortcuts: () => readonly Shortcut[];
  /** Alt was pressed and released by itself. */
  readonly altTapped: (window: ShellWindow) => unknown;
}): KeyRouter {
  const { workspace } = parts;
  const added: Shortcut[] = [];
  /** The rules that each watched view was last given, as text. */
  const watched = new Map<PageView, string>();
  const lastFocused = new WeakMap<ShellWindow, PageView>();
  let altDownAt: number | undefined;

  function watchKeys(view: PageView): void {
    if (watched.has(view)) return;
    watched.set(view, '');
    view.on('key', (press) => route(view, press));
    view.on('focus', () => lastFocused.set(view.window, view));
    view.on('blur', () => (altDownAt = undefined));
    // Between two documents no page tells of the key that was pressed with Alt.
    view.on('committed', () => (altDownAt = undefined));
    view.on('closed', () => watched.delete(view));
    refreshKeys([view]);
  }

  function refreshKeys(views: Iterable<PageView> = watched.keys()): void {
    for (const view of views) {
      if (!watched.has(view)) continue;
      const rules = shortcutsAt(originOf(view)).flatMap(({ chords, take, leadsAway, repeats }) =>
        take === 'with-page' ? [] : chords.map((chord) => ({ ...chord, take, leadsAway, repeats })),
      );
      const text = JSON.stringify(rules);
      if (text === watched.get(view)) continue;
      watched.set(view, text);
      view.setKeyRules(rules).catch(() => {});
    }
  }

  function originOf(view: PageView): KeyOrigin {
    const { window } = view;
    const tab = parts.tabOf(view);
    const place = tab ? 'tab' : workspace.registry.windowForSender(view) ? 'shell' : 'other';
    return { place, view, window, tab: tab ?? parts.selectedIn(window) };
  }

  function shortcutsAt(origin: KeyOrigin) {
    return [...added, ...parts.browserShortcuts()].flatMap((shortcut) => {
      const take = (shortcut.take ?? inTabsAndShell)(origin);
      return take ? [{ ...shortcut, take }] : [];
    });
  }

  function route(view: PageView, press: KeyPress): void {
    const origin = originOf(view);
    // Only an agent types in a page that no strip lists.
    if (origin.place === 'tab' && !origin.tab?.userVisible) return;
    if (isAltTap(press)) void runCommand(() => parts.altTapped(origin.window));
    if (press.type !== 'keyDown') return;

    const shortcut = shortcutsAt(origin).find(({ chords }) => chords.some((one) => matchesChord(one, press)));
    if (!shortcut || !(press.taken || shortcut.take === 'with-page')) return;
    workspace.activateWorkspaceWindow(origin.window);
    // Nobody who has gone on to another tab meanwhile wants that one closed.
    const isOver = press.isOutdated && !shortcut.isForCard;
    const run = () => (isOver ? undefined : shortcut.run(origin, press));
    const covering = shortcut.leadsAway && origin.tab?.htmlFullscreenWindow ? origin.tab.view : undefined;
    const done = runCommand(covering ? () => uncover(covering).then(run) : run);
    if (shortcut.leadsAway && press.taken) void done.then(() => runCommand(() => view.returnTyping()));
  }

  function isAltTap({ type, key, control, shift, meta, isAutoRepeat }: KeyPress): boolean {
    const isAlt = key === 'Alt' && !control && !shift && !meta && !isAutoRepeat;
    const heldSince = altDownAt;
    altDownAt = isAlt && type === 'keyDown' ? performance.now() : undefined;
    return (
      isAlt && type === 'keyUp' && heldSince !== undefined && performance.now() - heldSince < TAP_LIMIT_MS
    );
  }

  function typedIn(window: ShellWindow): PageView {
    const view = lastFocused.get(window);
    return view?.window === window && view.state.visible ? view : window.page;
  }

  return Object.freeze({
    addShortcut: (shortcut: Shortcut) => void added.push(shortcut),
    watchKeys,
    refreshKeys,
    typedIn,
  });
}

/** Ends the full screen of a page. Nobody would see what they type elsewhere while that has the whole screen. */
const uncover = (page: PageView) => page.call(leaveFullscreen, []).catch(() => {});

function inTabsAndShell({ place }: KeyOrigin): Take | undefined {
  return place === 'other' ? undefined : 'before-page';
}

export function matchesChord(
  chord: Chord,
  press: Omit<KeyPress, 'type' | 'isAutoRepeat' | 'taken'>,
): boolean {
  return (
    (chord.key === undefined || chord.key.toLowerCase() === press.key.toLowerCase()) &&
    (['code', 'control', 'alt', 'shift', 'meta'] as const).every(
      (part) => chord[part] === undefined || chord[part] === press[part],
    )
  );
}

/** A key with Command or Control, on any system, and without Alt. */
export function primary(key: string, modifiers: Pick<Chord, 'shift'> = {}): Chord[] {
  return [
    { key, alt: false, control: true, ...modifiers },
    { key, alt: false, meta: true, ...modifiers },
  ];
}

/** Exactly the system's own modifier: Command on macOS, Control elsewhere. */
export function platformModifier(platform: NodeJS.Platform): Chord {
  return { alt: false, meta: platform === 'darwin', control: platform !== 'darwin' };
}
