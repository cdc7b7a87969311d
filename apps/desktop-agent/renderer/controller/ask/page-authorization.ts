import { taskRecoveryForExecution } from '#shared/tasks/task-recovery.ts';
import type { AskTask, AskTurnOptions, AuthorizationPhase } from '../../contracts/ask/session.ts';
import type { PageParts } from '../page-parts.ts';

type FollowUp = (command: string, options: AskTurnOptions) => Promise<unknown>;

/** A sign-in that a turn of Ask waits for: opens its tab, hears how it ended, and goes on with the request. */
export function createPageAuthorization(page: PageParts, followUp: FollowUp) {
  const session = page.askSession;
  /** By the id of the sign-in tab. */
  const waiting = new Map<string, { readonly task: AskTask; readonly viewId: string }>();
  const opening = new Set<string>();

  const recoveryOf = (task: AskTask | null) =>
    taskRecoveryForExecution(task?.result?.execution, task?.command);
  const setPhase = (task: AskTask, phase: AuthorizationPhase) =>
    session.threads.updateTurn(task, { authorization: { phase } });
  const goOnAfterSignIn = (command: string) =>
    followUp(command, { continuation: 'login_complete', suppressInitialUserMessage: true });

  function openSignInTab(url: string, label: string): Promise<boolean> {
    const { task } = session.thread();
    const viewId = page.stores.browser.snapshot().activeBrowserViewId;
    const isOfTask = task && viewId && recoveryOf(task)?.authorization?.url === url;
    return page.browser.openNewBrowserTab({
      url,
      title: `${label} authorization`,
      preserveRequestedTabTitle: true,
      taskContext: false,
      authentication: true,
      replaceTaskPresentation: true,
      originatingViewId: viewId,
      onCreated: (tabId) => isOfTask && waiting.set(tabId, { task, viewId }),
    });
  }

  async function openPageAuthorization(): Promise<void> {
    const [viewId, { task }] = [session.viewId(), session.thread()];
    const recovery = recoveryOf(task);
    if (!task || !recovery?.authorization || opening.has(viewId)) return;
    opening.add(viewId);
    // Before the tab is asked for: its outcome may come at once.
    setPhase(task, 'waiting');
    const isOpen = await openSignInTab(recovery.authorization.url, recovery.service).catch(() => false);
    opening.delete(viewId);
    if (!isOpen && session.threads.get(viewId).task?.authorization?.phase === 'waiting')
      setPhase(task, 'failed');
  }

  page.lifetime.add(
    page.browserEvents.on('authorizationEnded', ({ callback, pageId, openerId }) => {
      const owner = waiting.get(pageId);
      if (!owner || owner.viewId !== openerId || typeof callback?.ok !== 'boolean') return;
      waiting.delete(pageId);
      setPhase(owner.task, callback.ok ? 'connected' : 'failed');
    }),
  );

  return Object.freeze({
    openPageAuthorization,
    goOnAfterSignIn,
    continuePageAuthorization() {
      const command = recoveryOf(session.thread().task)?.continuation?.command;
      return command && goOnAfterSignIn(command);
    },
    /** For a button that carries the address itself. */
    async openAuthorization(url: string, mode: string | undefined, buttonText: string): Promise<unknown> {
      if (mode === 'external')
        return page.browser.openLoginForExecution({ url, authorizationMode: mode }, 'Authorization');
      const service = session.thread().task?.result?.execution?.loginService;
      return openSignInTab(url, service || buttonText.replace(/^Reconnect /, '').trim() || 'Provider');
    },
  });
}
