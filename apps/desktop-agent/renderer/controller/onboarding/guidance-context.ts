import { isGeneralSpace } from '#shared/home/contract.ts';
import type { GuidanceContext } from '../../contracts/onboarding/guidance.ts';
import { feature } from '../feature.ts';
import { isSeen } from '../is-seen.ts';
import type { PageParts } from '../page-parts.ts';
import { hasPendingTurn } from '../tasks/contract.ts';
import type { RememberedPreferences } from './remembered-preferences.ts';

/** The Space that every new profile has, so it tells nothing of what the person knows. */
const FIRST_SPACE = 'space-personal';
const VOICE_KEY = 'orvan.voiceAssistantEducation.v1';
const FIELDS = 'input, textarea, [contenteditable]';
/**
 * Things that are open and keep tips away. What the tips open themselves is no reason against them. The last
 * two are steps that wait for the person's yes.
 */
const OPEN_SURFACES =
  'dialog[open], [aria-modal="true"], .ui-popover:popover-open:not(.browser-ask-introduction), .onboarding-setup-progress, .action-review, .task-inline-approval';

/** One look at the window: where the person is, and whether a tip would disturb them. */
export function readGuidanceContext(
  page: PageParts,
  { getUiPreference }: Pick<RememberedPreferences, 'getUiPreference'>,
): GuidanceContext {
  const { browser, workspace } = page.stores;
  const { selectedTabDocumentKind: document } = workspace.snapshot();
  const { activeBrowserViewId, activeBrowserIncognito, browserLoading, openBrowserPageState } =
    browser.snapshot();
  const websites = openBrowserPageState.filter(
    ({ incognito, internal, url }) => !incognito && !internal && /^https?:/.test(url),
  );
  const kind = document === 'home' || document === 'web' ? document : 'other';
  return {
    kind,
    pageId: activeBrowserViewId ?? '',
    pageUrl: browser.listedPage(activeBrowserViewId)?.url ?? '',
    browsing: kind === 'web' && !browserLoading,
    incognito: activeBrowserIncognito,
    hasCustomSpaces: feature('spaceList')
      .available()
      .some((space) => !isGeneralSpace(space) && space.id !== FIRST_SPACE),
    websiteTabs: websites.length,
    websitePageIds: websites.map(({ id }) => id),
    askEligible:
      page.stores.view.app?.dataset.browserAskAvailable === 'true' &&
      !page.assistant.isBrowserComposerOpen() &&
      getUiPreference('askIntroductionSeen') !== 'true',
    voiceEligible: !localStorage.getItem(VOICE_KEY),
    blocked: isTyping() || isBusy(page) || !getUiPreference('onboardingState'),
  };
}

function isTyping(): boolean {
  const field = document.activeElement;
  if (!(field instanceof HTMLElement) || !field.matches(FIELDS)) return false;
  const text = 'value' in field ? String(field.value) : field.textContent;
  return text.trim() !== '';
}

function isBusy(page: PageParts): boolean {
  const { browser, workspace, task } = page.stores;
  const { browserOpening, browserLoading, draggingBrowserPageId } = browser.snapshot();
  const { taskRestorePending, shellPhase } = workspace.snapshot();
  const { currentTaskId } = task.snapshot();
  const { threadId, task: asked } = page.askSession.thread();
  return (
    browserOpening ||
    browserLoading ||
    draggingBrowserPageId !== null ||
    taskRestorePending ||
    shellPhase !== '' ||
    task.resources.workspaceTurns.size > 0 ||
    hasPendingTurn(page, currentTaskId) ||
    // Ask may be in a window of its own, above the page.
    asked?.status === 'working' ||
    [currentTaskId, threadId].some((id) => id && feature('proposals').isWaiting(id)) ||
    page.guidedTour.isOpen() ||
    // Last, because it may have to look at the page's styles.
    [...document.querySelectorAll(OPEN_SURFACES)].some(isSeen)
  );
}
