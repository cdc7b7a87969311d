// Links that the host hands over, and clicks on elements that say in their attributes what they do.
import { isOneOf } from '#shared/checks.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { OpenLinkMessage } from '#shared/tabs/pages.ts';
import { currentSignIn } from '../../../page/utilities/known-server.ts';
import { urlFromOpenCommand } from '../../../page/workspace/page-addresses.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { pressOnce } from '../../press-once.ts';
import { askNext, isQueued, isTurnWorking } from '../../tasks/contract.ts';

/** Elements that handle their click themselves, or are actions though they carry a command. */
const NO_LAUNCH = '[data-owned-launch], [data-action], [data-authorization-url], [data-continuation]';

/** Opens a link in a new tab. One from a task's page leads back to that task, and is private if the task is. */
export function openContextLink(page: PageParts, link: OpenLinkMessage): void {
  // Any other address is dropped without a word, before popovers are closed.
  if (!isWebUrl(link.url)) return;
  const { task, privacy } = page.stores;
  page.overlays.closeToolbarPopovers();
  const isOfTask = page.browser.selectedTaskOwnsSurface();
  page.browser
    .openNewBrowserTab({
      ...link,
      taskContext: false,
      replaceTaskPresentation: true,
      originatingTaskId: isOfTask ? task.snapshot().currentTaskId : null,
      incognito: link.incognito ?? (isOfTask && privacy.isCurrent()),
    })
    .catch(reportError);
}

export function openCommandUrl({ browser }: PageParts, url: string, browserMode?: string): Promise<boolean> {
  // The mode 'inspect' keeps the page with the task; any other mode, or none, opens a tab outside
  // it.
  return browserMode === 'inspect'
    ? browser.openShortcutUrl(url, { taskContext: true, pageComposer: true })
    : browser.openNewBrowserTab({ url, taskContext: false });
}

export function routeClicks(page: PageParts): void {
  // Tells whether an element matched, not whether its work ran or succeeded. The callers chain
  // these with ||, so the first match ends the search.
  function route(target: EventTarget | null, selector: string, work: (data: DOMStringMap) => unknown) {
    const element = target instanceof Element ? target.closest<HTMLElement>(selector) : null;
    if (element) pressOnce(element, () => work(element.dataset));
    return element !== null;
  }

  function launch(target: EventTarget | null): boolean {
    // An ancestor counts as well: a command inside an element with one of these attributes isn't
    // launched from here.
    if (!(target instanceof Element) || target.closest(NO_LAUNCH)) return false;
    return (
      route(target, '[data-command]', (data) => runCommand(page, data)) ||
      route(target, '[data-action-command]', ({ actionCommand = '' }) =>
        runCommand(page, { command: page.results.actionCommand(actionCommand) }),
      )
    );
  }

  function act({ target }: MouseEvent): boolean {
    if (target instanceof Element && target.closest('[data-action]')) return false;
    return (
      route(target, '[data-authorization-url]', (data) => openAuthorization(page, data)) ||
      route(target, '[data-home-browser-url]', ({ homeBrowserUrl: url }) => {
        // Away from the default Home nothing opens, yet the click still counts as taken and the
        // next route isn't tried.
        if (page.assistant.isDefaultHomeSurface())
          return page.browser.openNewBrowserTab({ url, taskContext: false });
      }) ||
      route(target, '[data-continuation]', (data) => continueTask(page, data))
    );
  }

  const routes = { document, launch: { dispatch: launch }, action: { dispatch: act } };
  page.lifetime.add(feature('documentClickRouting').start(routes).dispose);
}

function runCommand(page: PageParts, data: DOMStringMap): unknown {
  const { command, browserMode, contextUrl = '', displayCommand: displayMessage, newTask } = data;
  if (!command) return;
  const url = urlFromOpenCommand(command);
  // An address goes before all else, so a command that opens one never becomes a question to the
  // agent, not even on Home or with newTask set.
  if (url) return openCommandUrl(page, url, browserMode);
  if (page.assistant.isDefaultHomeSurface())
    return page.home.runHomeTask(command, { contextUrl, displayMessage, taskTitle: displayMessage });
  // Attributes are text, hence the comparison with 'true'. Without it the command goes to the turn
  // of the current task.
  if (newTask === 'true') return page.turns.startNewTask(command, contextUrl, { displayMessage });
  return page.turns.runAgentTurn(command);
}

async function openAuthorization(
  page: PageParts,
  { authorizationUrl = '', authorizationMode: mode, provider }: DOMStringMap,
) {
  // The address in the button may have gone stale, so the current one is asked for at the time of
  // the press.
  const url = await currentSignIn(provider, authorizationUrl);
  // Null means that there is nothing left to sign in to, and the task goes on as if the sign-in
  // had just been completed.
  if (url === null) return continueTask(page, { continuation: 'login_complete' });
  if (!isWebUrl(url)) return;
  // A button without a mode, or with an unknown one, takes the external way. Just the two listed
  // modes go through the login for an execution.
  if (!isOneOf(mode, ['external', 'browser'] as const)) return page.browser.openExternalAuthorizationUrl(url);
  return page.browser.openLoginForExecution({ url, authorizationMode: mode }, 'Authorization');
}

function continueTask(page: PageParts, { continuation, command }: DOMStringMap) {
  const { currentTaskId, currentTaskCommand } = page.stores.task.snapshot();
  // The button's own command wins over the task's. The same text is then looked for in the queue,
  // so that a second press doesn't ask twice.
  const message = command || currentTaskCommand;
  // The sign-in may have been noticed already, and the task be on its way.
  const isOnItsWay = isTurnWorking(page, currentTaskId) || isQueued(page, message);
  // Any continuation other than 'login_complete' is ignored.
  if (continuation !== 'login_complete' || isOnItsWay) return;
  return askNext(page, message, page.browser.loginContinuationOptions());
}
