// The one method through which an internal document acts on the window around it. A refusal is an error.
import { listOf, membersOf, textOf, type UnreadMembers } from '#shared/checks.ts';
import { isThreadId } from '#shared/turns/thread-id.ts';
import { hasUserInfo, parseWebUrl } from '#shared/web/web-url.ts';
import { agentShareUrl } from '#shared/windows/app-links.ts';
import type {
  InternalAction,
  InternalActionResult,
  InternalDocumentAction,
} from '#shared/windows/internal-actions.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import type { NativeClipboard } from '../app/native-clipboard.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';
import type { Tab, Tabs } from '../tabs/contract.ts';

const LONGEST_NAME = 240;
const LONGEST_AGENT_ACTION = 80;
const LONGEST_COMMAND = 20_000;
const LONGEST_FEEDBACK = 3_700;
const MOST_URLS = 50;
const FEEDBACK_LIFETIME_MS = 120_000;

const WEB_ADDRESS = /^https?:\/\//i;

type Handlers = {
  readonly [Type in InternalAction['type']]: (
    payload: UnreadMembers<Extract<InternalAction, { type: Type }>>,
    caller: PageView,
  ) => InternalActionResult | Promise<InternalActionResult>;
};

export function answerInternalActions(
  ipc: MainIpc,
  parts: {
    readonly tabs: Pick<
      Tabs,
      | 'forView'
      | 'listOpenBrowserPages'
      | 'emitOpenBrowserPages'
      | 'createNativeBrowserPage'
      | 'resolveInternalDocument'
    >;
    readonly events: Pick<HostEvents, 'pushToWindow'>;
    readonly clipboard: Pick<NativeClipboard, 'writeText'>;
    readonly activeProfileId: () => string | null;
    /** Settles when the tab that the window's page has been asked for is on screen, with what was typed meanwhile. */
    readonly typeIntoChosenTab: (window: ShellWindow) => Promise<void>;
    readonly now?: () => number;
  },
): void {
  const { tabs, activeProfileId, now = Date.now } = parts;
  let pendingTaskFeedback: { profileId: string | null; createdAt: number; description: string } | undefined;

  function forward({ window }: PageView, action: InternalDocumentAction): InternalActionResult {
    if (window.state.closed) return { ok: false };
    parts.events.pushToWindow(window, 'orvan-internal:document-action', action);
    return { ok: true };
  }

  const importingTab = (caller: PageView): Tab =>
    tabs.forView(caller) ?? refuse('The import source is unavailable.');

  const handlers: Handlers = {
    'browser-import-context': (_, caller) => ({
      ok: true,
      spaceId: importingTab(caller).spaceId,
      pages: tabs.listOpenBrowserPages(caller.window),
    }),

    async 'import-browser-tab'(payload, caller) {
      const { spaceId } = importingTab(caller);
      const url = parseWebUrl(payload.url);
      if (!url || hasUserInfo(url)) refuse('The imported tab destination is invalid.');
      const options = { url: url.href, title: cut(payload.title), spaceId, activate: false, deferLoad: true };
      return { ok: true, page: await tabs.createNativeBrowserPage(caller.window, options) };
    },

    'open-guided-tour': (_, caller) => forward(caller, { type: 'open-guided-tour' }),
    'open-meeting-notes': (_, caller) => forward(caller, { type: 'open-meeting-notes' }),

    'set-task-feedback-context'(payload) {
      const description = textOf(payload.description).slice(0, LONGEST_FEEDBACK);
      pendingTaskFeedback = { profileId: activeProfileId(), createdAt: now(), description };
      return { ok: true };
    },

    'navigate-internal'(payload, caller) {
      const document =
        tabs.resolveInternalDocument(textOf(payload.url)) ?? refuse('The internal destination is invalid.');
      const { id, kind, route, section, draftId, displayUrl: url, title } = document;
      // Only the page that asks changes its section by itself. From anywhere else, its tab is opened.
      const tab = tabs.forView(caller);
      const shown = tab?.internalDocument;
      const inPlace = shown?.kind === 'preferences' && kind === 'preferences' && shown.id === id;
      if (tab && inPlace) {
        tab.internalDocument = document;
        tab.displayUrl = url;
        tab.displayTitle = title;
        tab.pendingUrl = '';
        tabs.emitOpenBrowserPages();
      }
      return forward(caller, {
        type: 'navigate-internal',
        inPlace,
        kind,
        route,
        section,
        draftId,
        url,
        title,
      });
    },

    'open-url'(payload, caller) {
      const { href: url } = parseWebUrl(payload.url) ?? refuse('The browser destination is invalid.');
      const { reuseExactUrl, refreshExistingPage } = membersOf(payload.options);
      const options = {
        reuseExactUrl: reuseExactUrl === true,
        refreshExistingPage: refreshExistingPage === true,
      };
      return forward(caller, { type: 'open-url', url, title: cut(payload.title), options });
    },

    'open-urls'(payload, caller) {
      const urls = listOf(payload.urls)
        .map(textOf)
        .filter((url) => WEB_ADDRESS.test(url))
        .slice(0, MOST_URLS);
      return { ...forward(caller, { type: 'open-urls', urls }), count: urls.length };
    },

    async 'copy-agent-link'(payload) {
      const url = agentShareUrl(payload.agentId) || refuse('Only published agents can be shared.');
      return { ...(await parts.clipboard.writeText(url)), url };
    },

    'run-workflow'(payload, caller) {
      const workflowId = cut(payload.workflowId) || refuse('A workflow is required.');
      const pageId = tabs.forView(caller)?.id ?? '';
      return forward(caller, { type: 'run-workflow', workflowId, pageId });
    },

    'resume-workflow-run'(payload, caller) {
      const runId = cut(payload.runId) || refuse('A workflow run is required.');
      return forward(caller, { type: 'resume-workflow-run', runId });
    },

    'record-workflow': (_, caller) => forward(caller, { type: 'record-workflow' }),

    async 'connect-app'(payload, caller) {
      const provider = cut(payload.provider) || refuse('An app is required.');
      const answer = forward(caller, { type: 'connect-app', provider });
      if (answer.ok) await parts.typeIntoChosenTab(caller.window);
      return answer;
    },

    async 'launch-agent'(payload, caller) {
      const agentId = cut(payload.agentId) || refuse('An agent is required.');
      const action = cut(payload.action, LONGEST_AGENT_ACTION) || 'launch';
      const taskId = textOf(payload.taskId).trim();
      if (taskId && !isThreadId(taskId)) refuse('The agent tab is invalid.');
      const answer = forward(caller, { type: 'launch-agent', agentId, action, taskId });
      // Its button would take every blank that the person types to the agent for another press.
      if (answer.ok) await parts.typeIntoChosenTab(caller.window);
      return answer;
    },

    async 'start-task'(payload, caller) {
      const command = cut(payload.command, LONGEST_COMMAND) || refuse('A task command is required.');
      const contextUrl = WEB_ADDRESS.test(textOf(payload.contextUrl)) ? textOf(payload.contextUrl) : '';
      const options = membersOf(payload.options);
      const answer = forward(caller, { type: 'start-task', command, contextUrl, options });
      // With a page beside it, it is the person's to choose where to write.
      if (answer.ok && !contextUrl) await parts.typeIntoChosenTab(caller.window);
      return answer;
    },

    'open-task-history'(payload, caller) {
      const taskId = textOf(payload.taskId).trim();
      if (!isThreadId(taskId)) refuse('The task history entry is invalid.');
      return forward(caller, { type: 'open-task-history', taskId, options: membersOf(payload.options) });
    },
  };

  ipc.handleForCaller('orvan-internal:action', ({ view }, action) => {
    const payload = membersOf(action);
    const [, handler] =
      Object.entries(handlers).find(([type]) => type === payload.type) ??
      refuse('Unsupported internal action.');
    return handler(payload, view);
  });

  ipc.handle('orvan-internal:consume-task-feedback', () => {
    const pending = pendingTaskFeedback;
    pendingTaskFeedback = undefined;
    if (pending?.profileId !== activeProfileId() || now() - pending.createdAt > FEEDBACK_LIFETIME_MS)
      return null;
    return { description: pending.description };
  });
}

function cut(value: unknown, longest = LONGEST_NAME): string {
  return textOf(value).trim().slice(0, longest);
}

function refuse(message: string): never {
  throw new Error(message);
}
