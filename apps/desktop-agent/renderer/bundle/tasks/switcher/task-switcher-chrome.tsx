import { History, PanelLeftClose, Search, SquarePen } from 'lucide-preact';
import { createPortal, render } from 'preact';
import type { WorkspaceState } from '../../../contracts/globals/workspace-state.ts';
import type {
  TaskSwitcherChromeFeature,
  TaskSwitcherChromeHandlers,
} from '../../../contracts/tasks/composer/task-switcher.ts';
import { classNames } from '../../core/controls/class-names.ts';
import { flushSync } from '../../core/flush-sync.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { surfaceState } from '../../core/surface-state.ts';

export interface TaskSwitcherChromeSources {
  readonly root: Element | null;
  readonly app: Element | null;
  /** Where Home has its button for the recent tasks. */
  readonly homeSlot: Element | null;
}

/**
 * The controls that get the keyboard when the one that had it is gone: the first of these that can be seen.
 */
const NEXT_CONTROLS = ['#task-switcher-search', '#task-switcher-open', '#task-switcher-history'];

interface ChromeView {
  readonly isCollapsed: boolean;
  readonly isSearching: boolean;
  readonly query: string;
  readonly homeSlot: Element | null;
}

export function createTaskSwitcherChrome(sources: TaskSwitcherChromeSources): TaskSwitcherChromeFeature {
  const { root, app, homeSlot } = sources;
  const own = createObservableStore({ isCollapsed: true, query: '' });
  const panel = surfaceState('taskSwitcher');
  let workspace: WorkspaceState | null = null;
  let unsubscribe: (() => void) | undefined;
  let handlers: TaskSwitcherChromeHandlers = {};

  function isHomeShown(): boolean {
    const kind = workspace?.snapshot().selectedTabDocumentKind;
    return app?.classList.contains('is-internal-home') === true && (!workspace || kind === 'home');
  }

  function view(): ChromeView {
    const shell = workspace?.snapshot();
    const { isCollapsed, query } = own.snapshot();
    return {
      isCollapsed: shell?.taskSwitcherCollapsed ?? isCollapsed,
      isSearching: shell?.taskHistoryOpen ?? false,
      query,
      homeSlot: isHomeShown() ? homeSlot : null,
    };
  }

  function draw(): void {
    if (!root) return;
    homeSlot?.toggleAttribute('hidden', panel.get('task-switcher').hidden !== false);
    const chrome = <Chrome view={view()} handlers={() => handlers} onQuery={search} />;
    const hadKeyboard = focusedControl() !== null;
    flushSync(() => render(chrome, root));
    if (hadKeyboard && !focusedControl()?.checkVisibility()) {
      const controls = NEXT_CONTROLS.map((id) => root.ownerDocument.querySelector<HTMLElement>(id));
      controls.find((control) => control?.checkVisibility())?.focus();
    }
  }

  function focusedControl(): Element | null {
    const focused = root?.ownerDocument.activeElement ?? null;
    const places = [root?.closest('.task-switcher'), homeSlot];
    return places.some((place) => place?.contains(focused)) ? focused : null;
  }

  function search(query: string): void {
    own.patch({ query });
    handlers.onSearch?.(query);
  }

  own.subscribe(draw);
  panel.subscribe('task-switcher', draw);
  if (app) new MutationObserver(draw).observe(app, { attributeFilter: ['class'] });
  draw();

  return {
    configureState(given) {
      unsubscribe?.();
      workspace = given;
      unsubscribe = given?.subscribe(draw);
      draw();
    },
    configure(given) {
      handlers = { ...handlers, ...given };
    },
    setCollapsed(isCollapsed) {
      if (workspace) workspace.setTaskSwitcherCollapsed(isCollapsed);
      else own.patch({ isCollapsed });
    },
    resetSearch: () => {
      own.patch({ query: '' });
    },
    getQuery: () => own.snapshot().query,
  };
}

interface ChromeProps {
  readonly view: ChromeView;
  readonly handlers: () => TaskSwitcherChromeHandlers;
  readonly onQuery: (query: string) => void;
}

function Chrome({ view, handlers, onQuery }: ChromeProps) {
  const { isCollapsed, isSearching, query, homeSlot } = view;
  const opener = <OpenButton isCollapsed={isCollapsed} onOpen={() => handlers().onExpand?.()} />;
  const searchLabel = isSearching ? 'Close recent task search' : 'Search recent tasks';
  return (
    <>
      {homeSlot ? createPortal(opener, homeSlot) : opener}
      <header className={classNames('task-switcher-header', isCollapsed && 'is-collapsed')}>
        <h2 id="task-switcher-title">Recent tasks</h2>
        <button
          type="button"
          id="task-switcher-history"
          className="ui-icon-button"
          aria-label={searchLabel}
          title={searchLabel}
          aria-pressed={isSearching}
          onClick={() => handlers().onToggleSearch?.()}
        >
          <Search size={16} aria-hidden="true" />
        </button>
        <button
          type="button"
          id="task-switcher-new"
          className="ui-icon-button"
          aria-label="Start a new task"
          title="New task"
          onClick={() => handlers().onNewTask?.()}
        >
          <SquarePen size={16} aria-hidden="true" />
        </button>
        <button
          type="button"
          id="task-switcher-collapse"
          className="ui-icon-button task-switcher-collapse"
          aria-label="Close recent tasks"
          title="Close recent tasks"
          aria-controls="task-switcher-list"
          aria-expanded={!isCollapsed}
          hidden={isCollapsed}
          onClick={() => handlers().onCollapse?.()}
        >
          <PanelLeftClose size={16} aria-hidden="true" />
        </button>
      </header>
      <div id="task-switcher-tools" hidden={!isSearching || isCollapsed}>
        <label className="visually-hidden" htmlFor="task-switcher-search">
          Search recent tasks
        </label>
        <input
          id="task-switcher-search"
          className="ui-field"
          type="search"
          autocomplete="off"
          placeholder="Search tasks"
          value={query}
          onInput={(event) => onQuery(event.currentTarget.value)}
        />
      </div>
    </>
  );
}

function OpenButton({ isCollapsed, onOpen }: { readonly isCollapsed: boolean; readonly onOpen: () => void }) {
  return (
    <button
      type="button"
      id="task-switcher-open"
      className="ui-button ui-button--quiet ui-button--compact task-switcher-open"
      aria-label="Show recent tasks"
      title="Show recent tasks"
      aria-controls="task-switcher-list"
      aria-expanded={!isCollapsed}
      hidden={!isCollapsed}
      onClick={onOpen}
    >
      <History size={16} aria-hidden="true" />
      <span id="task-switcher-open-label">Recent tasks</span>
    </button>
  );
}
