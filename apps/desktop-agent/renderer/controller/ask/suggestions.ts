import { createEpoch } from '#shared/epoch.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { SuggestionChip } from '../../contracts/ask/suggestions.ts';
import { HOME_ADDRESS } from '../../page/workspace/tab-document.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { createApplicationFill, type FillOutcome } from './application-fill.ts';

/** When to look at a page again. Many draw their form only a moment after they have loaded. */
const SECOND_LOOK_MS = 900;

export type AskSuggestions = ReturnType<typeof createAskSuggestions>;

/** The chips that stand in the panel until the first question, and what choosing one does. */
export function createAskSuggestions(page: PageParts) {
  const { askSession: session } = page;
  const { browser, workspace, view } = page.stores;
  const draws = createEpoch();
  /** The page that the chips are for, and whether it was still loading. */
  let drawnFor = '';
  let cancelSecondLook: (() => void) | undefined;

  const fill = createApplicationFill({
    api: window.OrvanApi,
    host: window.orvanBrowser,
    shownPage() {
      const url = session.readablePageUrl();
      const isOpen = page.askPanel.isShown() && isWebUrl(url) && !session.isPrivate();
      return isOpen ? { viewId: session.viewId(), url } : null;
    },
    onChange: () => void render(),
  });

  function chipsOfPage(): Promise<readonly SuggestionChip[]> {
    const isHome = workspace.snapshot().selectedTabDocumentKind === 'home';
    return feature('browserAssistantSuggestionsController').browserAssistantSuggestionsForPage({
      url: isHome ? HOME_ADDRESS : session.readablePageUrl(),
      title: view.browserPanelTitle?.textContent ?? '',
      form: fill.formKind(),
    });
  }

  async function render(): Promise<void> {
    const isLatest = draws.begin();
    const { messages, task } = session.thread();
    const isOffered =
      !session.isPrivate() && task?.status !== 'working' && !messages.some(({ role }) => role === 'user');
    const shownPage = `${session.viewId()}|${session.readablePageUrl()}`;
    const state = isOffered ? `${shownPage}|${browser.snapshot().browserLoading}` : '';
    // Those of the page before must not be there to be pressed while the next ones are loaded.
    if (!isOffered || !drawnFor.startsWith(`${shownPage}|`)) {
      feature('browserAssistantSuggestions').render([], select);
      // One may have been saved or deleted since, in any window.
      feature('browserAssistantSuggestionsController').forgetWorkflows();
    }
    if (isOffered && state !== drawnFor) lookForForm();
    drawnFor = state;
    const chips = isOffered ? await chipsOfPage() : [];
    if (isLatest()) feature('browserAssistantSuggestions').render(chips, select);
  }

  function lookForForm(): void {
    const look = () => void fill.refreshBrowserApplicationInspection({ again: true });
    look();
    cancelSecondLook?.();
    cancelSecondLook = page.schedulePageTimeout(look, SECOND_LOOK_MS);
  }

  async function select(chip: SuggestionChip, file?: File): Promise<string | undefined> {
    if (session.thread().task?.status === 'working') return undefined;
    if (chip.kind === 'resumeUpload') return goOn(await fill.uploadBrowserApplicationResume(file));
    if (chip.kind === 'form') return goOn(await fill.prepareBrowserFormFill());
    if (chip.kind === 'application') return goOn(await fill.prepareBrowserApplicationFill());
    if (chip.kind === 'workflow') page.workflows.launchSavedWorkflow(chip.workflow, launchContext());
    else if (!chip.response) void page.askComposer.send(chip.prompt);
    else
      void session.runAssistantTask(chip.prompt, {
        assistantPane: true,
        fixedResponse: chip.response.markdown,
      });
    return undefined;
  }

  async function goOn({ fill: kind, error }: FillOutcome): Promise<string | undefined> {
    const { isActivePageCurrent } = launchContext();
    const chip = kind && (await chipsOfPage()).find((each) => each.kind === kind);
    if (chip && 'prompt' in chip && isActivePageCurrent())
      await page.askComposer.send(chip.prompt, { applicationFill: kind === 'application' });
    return error;
  }

  function launchContext() {
    const [activePageId, pageUrl] = [session.viewId(), session.readablePageUrl()];
    const isActivePageCurrent = () =>
      session.viewId() === activePageId && session.readablePageUrl() === pageUrl;
    return { pageUrl, activePageUrl: pageUrl, activePageId, isActivePageCurrent };
  }

  return Object.freeze({
    render,
    /**
     * Takes the chips away when the panel is closed, or belongs to another conversation: the page is looked
     * at anew when it opens.
     */
    forget() {
      draws.begin();
      drawnFor = '';
      feature('browserAssistantSuggestions').render([], select);
    },
  });
}
