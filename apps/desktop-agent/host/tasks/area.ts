import { SAVE_TYPED, unsentTextsFrom } from '#shared/tasks/unsent-text.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import type { Host, HostArea } from '../area.ts';
import { boundedIpcArgs } from '../bridge/argument-bounds.ts';
import type { Tasks } from './contract.ts';
import { lastKeysTaken } from './last-keys.in-page.ts';
import { answerTaskSessionMethods, sessionIdOf } from './session-methods.ts';
import { createTaskNotifier } from './task-notifications.ts';
import { createTaskSessionStore } from './task-sessions.ts';
import { createUnsentFields } from './unsent-fields.ts';
import { createUnsentTexts } from './unsent-texts.ts';

const MOST_CHARACTERS = 1_000_000;
/** A private one goes along with the texts that are not sent. Were it refused, none of them would be kept. */
const LONGEST_CONVERSATION = 20_000_000;
/** The length of a data URL of the largest file that can be attached. */
const LONGEST_FILE = 4_200_000;
/** How long after a key the page is asked again whether it has it: longer than it takes for one. */
const QUIET_MS = 120;
/** How long a window waits for its page to save what was typed. One that is stuck must not keep it open. */
const LONGEST_WAIT_MS = 1500;

export function create({ areas, bridge, credentials, shell }: Host): HostArea<Tasks> {
  const sessions = createTaskSessionStore();
  const { mainIpc, events } = bridge;
  const storage = () => credentials.secureStorage;
  const keyOf = (window: ShellWindow) => areas.windows.workspace.contextOf(window).key;
  const unsent = createUnsentTexts({
    keyOf,
    isKeyOfAnother,
    windowOf(pageId) {
      const { registry } = areas.windows.workspace;
      return registry.windows.find((window) => registry.pageIdsOf(window).includes(pageId));
    },
    mayHaveTask(key, taskId) {
      const owners = Object.entries(areas.tabs.conversations()).filter(([, tasks]) =>
        tasks.some(({ id }) => id === taskId),
      );
      return owners.length === 0 || owners.some(([owner]) => owner === key);
    },
    moved(pageId, { state, page }) {
      if (!state.closed) events.pushToPage(page, 'unsentTextsMoved', pageId);
    },
    noteWrittenBeside: (window, pageIds) => areas.tabs.noteWrittenBeside(window, pageIds),
    waits: tellOfUnsentTexts,
    tellPerson,
    storage,
  });
  const unsentFields = createUnsentFields<PageView>({
    keyOf: ({ window }) => keyOf(window),
    taskOf: ({ window }) => tasksOf(keyOf(window)).find(({ isOnScreen }) => isOnScreen)?.id ?? '',
    isOfAnother({ window }, { form, windowKey, taskId }) {
      // Its old window still lists the tab while the new one shows it.
      if (sessions.get(taskId)?.ownerWindowId === sessionIdOf(window)) return false;
      // The forms of a task's own panel bear its id.
      const hasTask = (key: string) => tasksOf(key).some(({ id }) => id === taskId || form.includes(id));
      if (hasTask(keyOf(window)) && !hasTask(windowKey)) return false;
      // What closed windows have left waits in the first one, which has another key after every start.
      return isKeyOfAnother(window, windowKey) || window !== areas.windows.workspace.registry.primary;
    },
    tellPerson,
    storage,
  });

  const tasksOf = (key: string) => areas.tabs.conversations()[key] ?? [];

  function isKeyOfAnother(window: ShellWindow, key: string): boolean {
    const { registry, contextOf } = areas.windows.workspace;
    const open = registry.windows.filter((other) => other !== window).map(contextOf);
    return [...open, ...areas.tabs.awaitedWindows()].some((other) => other.key === key);
  }

  function tellPerson(notice: string): void {
    const window = areas.windows.workspace.current;
    if (window) events.pushToWindow(window, 'orvan-window:notice', notice);
  }

  function tellOfUnsentTexts(window: ShellWindow): void {
    if (!window.state.closed) events.pushToPage(window.page, 'unsentTextsLeft', null);
  }

  async function takeLastKeys(pages: readonly PageView[]): Promise<void> {
    const limit = { timeoutMs: LONGEST_WAIT_MS };
    await Promise.allSettled(
      pages.map(({ mainFrame }) => mainFrame.call(lastKeysTaken, [SAVE_TYPED, QUIET_MS], limit)),
    );
  }

  async function takeLastKeysIn(window: ShellWindow): Promise<'close'> {
    await takeLastKeys(bridge.checks.trustedPages().filter((page) => page.window === window));
    return 'close';
  }

  async function openTask(taskId: string): Promise<void> {
    await areas.windows.focusOrvanWindow().catch(() => {});
    const window = areas.windows.workspace.current;
    if (window) events.pushToPage(window.page, 'openTask', taskId);
  }

  const notifier = createTaskNotifier(
    shell.notifications,
    openTask,
    () => shell.windows.focused !== null && shell.windows.focused !== undefined,
  );

  return {
    service: {
      takeLastKeys: () => takeLastKeys(bridge.checks.trustedPages()),
      unassign: sessions.unassign,
      executesForAnotherWindow: (window) => sessions.executesForAnotherWindow(sessionIdOf(window)),
    },
    listeners: {
      'orvan-turns:proposal-changed'({ proposal }) {
        if (proposal.state !== 'waits') notifier.withdraw(proposal.approvalToken);
        events.pushToAll('orvan-task:proposal', proposal);
      },
      'orvan-turns:conversation-changed': ({ change }) => events.pushToAll('orvan-task:conversation', change),
    },
    connect() {
      const { windows } = areas;
      answerTaskSessionMethods(mainIpc, { sessions, windows, events, screens: shell.screens });
      mainIpc.handle('orvan-task:notify', ({ view }, notice) =>
        notifier.notifyTask(notice, view !== undefined && view.window === shell.windows.focused),
      );
      mainIpc.handleForCaller(
        'orvan-task:keep-unsent-texts',
        ({ view }, texts) => {
          unsent.keep(view.window, unsentTextsFrom(texts));
          return { ok: true };
        },
        { validate: (args) => boundedIpcArgs(args, { maximumStringLength: LONGEST_CONVERSATION }) },
      );
      mainIpc.handleForCaller('orvan-task:take-unsent-texts', async ({ view }) => {
        const isAlone = windows.workspace.workspaceWindows.length === 1;
        return { ok: true, texts: await unsent.take(view.window, { isAlone }) };
      });
      mainIpc.handle(
        'orvan-task:keep-unsent-file',
        async (_, id, dataUrl) => {
          await unsent.keepFile(String(id), String(dataUrl));
          return { ok: true };
        },
        { validate: (args) => boundedIpcArgs(args, { maximumStringLength: LONGEST_FILE }) },
      );
      mainIpc.handle('orvan-task:read-unsent-file', async (_, id) => ({
        ok: true,
        dataUrl: await unsent.readFile(String(id)),
      }));
      mainIpc.handleForCaller(
        'orvan-task:keep-unsent-fields',
        async ({ view }, form, fields, secret) => {
          await unsentFields.keep(view, String(form), fields, secret);
          return { ok: true };
        },
        { validate: (args) => boundedIpcArgs(args, { maximumStringLength: MOST_CHARACTERS }) },
      );
      mainIpc.handleForCaller('orvan-task:read-unsent-fields', async ({ view }, form) => ({
        ok: true,
        fields: await unsentFields.read(view, String(form)),
      }));
      areas.tabs.listen({ listed: unsent.followPages });
      windows.listen({
        opened: (window) => void window.guardClose(() => takeLastKeysIn(window)),
        closed(window) {
          sessions.removeWindow(sessionIdOf(window));
          const heir = windows.workspace.current;
          if (unsent.windowClosed(window) && heir) tellOfUnsentTexts(heir);
        },
      });
    },
    profileMembers: [unsent.profileMember, unsentFields.profileMember],
    finish: () => Promise.all([unsent.saved(), unsentFields.saved()]),
  };
}
