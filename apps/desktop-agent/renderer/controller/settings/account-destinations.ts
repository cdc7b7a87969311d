import { errorMessage } from '#shared/coded-error.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

export type SettingsOperations = ReturnType<typeof createSettingsOperations>;

type AccountSection = 'account' | 'invitations' | 'support' | 'community';
type SupportType = 'help' | 'bug' | 'feature' | 'agent_create' | 'agent_request';

/** The profile menu and where it leads: the account's pages, its verification, and support. */
export function createSettingsOperations(page: PageParts) {
  const { workspace, task, browser } = page.stores;
  const { load: loadAccountIdentity, beginChange } = feature('accountIdentity');
  const isMenuOpen = () => workspace.snapshot().controlCenterMode === 'popover';

  function toggleProfileMenu(): void {
    workspace.setControlCenterMode(isMenuOpen() ? 'closed' : 'popover');
    if (isMenuOpen()) void loadAccountIdentity();
  }

  function closeProfileMenu(): void {
    if (isMenuOpen()) workspace.setControlCenterMode('closed');
  }

  const openDesktopEmailVerification = () =>
    page.documents.enterInternalPreferencesBrowser('preferences', 'account');

  async function openHostedAccount(
    section: AccountSection = 'account',
    supportType?: SupportType,
  ): Promise<boolean> {
    const account = await loadAccountIdentity();
    if (!account?.verified) return openDesktopEmailVerification();
    const info = await window.orvanBrowser?.getAppInfo?.().catch(() => null);
    // Such an account has no pages: the card shows all of it.
    if (section === 'account' && info?.usesOwnService) return openDesktopEmailVerification();
    try {
      const url = await accountPage(info?.accountUrl, section, supportType);
      const options = { taskContext: false, reuseExactUrl: true, refreshExistingPage: url.hash !== '' };
      return await page.browser.openInAppBrowser(url.href, 'Account settings', options);
    } catch (error) {
      feature('toast').show(errorMessage(error) || 'Could not open account details.');
      // The card at least shows whose account it is.
      if (section === 'account') await openDesktopEmailVerification();
      return false;
    }
  }

  function openHelpAndSupport(
    options: { taskFeedback?: boolean; description?: string; isPrivate?: boolean; type?: SupportType } = {},
  ) {
    const { taskFeedback, description, isPrivate, type } = options;
    return taskFeedback
      ? feature('feedbackDialog').open({ taskFeedback, description, isPrivate })
      : openHostedAccount('support', type);
  }

  /** Opens the feedback form about the task on screen or a saved one; the form begins with its summary. */
  async function giveTaskFeedback(taskId: string): Promise<void> {
    const dialog = feature('feedbackDialog');
    const { currentTaskId, currentTaskCommand: command, currentExecution: execution } = task.snapshot();
    const currentContext = () =>
      dialog.taskFeedbackContext({
        command,
        execution,
        browserUrl: browser.snapshot().currentBrowserUrl,
        messages: page.conversation.currentConversationSnapshot(),
      });
    try {
      const description = await dialog.selectedTaskFeedbackContext({ taskId, currentTaskId, currentContext });
      const isPrivate = page.stores.privacy.isTaskPrivate(taskId);
      await openHelpAndSupport({ taskFeedback: true, description, isPrivate });
    } catch (error) {
      feature('toast').show(errorMessage(error));
    }
  }

  return Object.freeze({
    giveTaskFeedback,
    toggleProfileMenu,
    closeProfileMenu,
    loadAccountIdentity,
    beginAccountIdentityChange: beginChange,
    openDesktopEmailVerification,
    openHostedAccount,
    openHelpAndSupport,
  });
}

/** The address of one of the account's pages, with the one-time code that signs the person in there. */
async function accountPage(
  address: string | undefined,
  section: AccountSection,
  supportType: SupportType | undefined,
): Promise<URL> {
  const url = URL.parse(address ?? '');
  if (!url || !/^https?:$/.test(url.protocol))
    throw new Error('Account details are unavailable in this environment.');
  if (section !== 'account') url.pathname = `${url.pathname.replace(/\/$/, '')}/${section}`;
  if (section === 'support' && supportType) url.searchParams.set('type', supportType);
  try {
    const { handoff } = await window.OrvanApi.json('/api/account/web-handoff', { method: 'POST' });
    url.hash = `handoff=${encodeURIComponent(handoff.challenge)}.${encodeURIComponent(handoff.secret)}`;
  } catch (error) {
    // Without the code, a web session that is there already could be another account's. Support is public.
    if (section !== 'support') throw error;
  }
  return url;
}
