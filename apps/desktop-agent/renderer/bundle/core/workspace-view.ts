import type {
  WorkspaceView,
  WorkspaceViewFeature,
  WorkspaceViewSource,
} from '../../contracts/core/workspace-view.ts';
import { flushSync } from './flush-sync.ts';
import { useSubscription } from './use-subscription.ts';

const DEFAULT_VIEW: WorkspaceView = Object.freeze({ primaryNavigation: 'home', todoQueueCollapsed: true });

const listeners = new Set<() => void>();
let source: WorkspaceViewSource | null = null;
let unsubscribe: (() => void) | undefined;

export const workspaceView: WorkspaceViewFeature = {
  configureState(store) {
    bind(store ?? null);
    notify();
  },
};

/** Draws the island anew whenever the page's workspace changes. */
export function useWorkspaceView(): WorkspaceView {
  return useSubscription(subscribe, currentView, []);
}

export function releaseWorkspaceView(): void {
  bind(null);
  listeners.clear();
}

function bind(store: WorkspaceViewSource | null): void {
  unsubscribe?.();
  source = store;
  unsubscribe = store?.subscribe(notify);
}

export function currentView(): WorkspaceView {
  return source?.snapshot() ?? DEFAULT_VIEW;
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

/** Tells the islands of a change. None may show a state older than the last one. */
function notify(): void {
  flushSync(() => {
    for (const listener of [...listeners]) listener();
  });
}
