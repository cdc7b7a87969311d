import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { ActionButton } from '../../contracts/tasks/conversation/conversation.ts';
import type { PageParts } from '../page-parts.ts';
import { askNext, isQueued, leaveUsedButton } from '../tasks/contract.ts';
import { followUp } from './answers.ts';

/** Says what those buttons under an answer do that lead to a website, in a task as in Ask. */
export function offerWebsiteActions(page: PageParts): void {
  const isInAsk = ({ dataset }: ActionButton) => dataset.surface === 'browser_ask';
  /** The answers whose website is being asked. */
  const asking = new Set<string | undefined>();

  page.answerActions.offer<'websites'>({
    async continue_in_browser(button) {
      const { command, ownerMessageId } = button.dataset;
      const isOfAsk = isInAsk(button);
      // A second click, which asks nothing again, has given the button the keyboard once more.
      leaveUsedButton(isOfAsk ? page.askPanel.field : document.getElementById('command'));
      if (!command || asking.has(ownerMessageId) || (!isOfAsk && isQueued(page, command))) return;
      const displayMessage = button.textContent?.trim() || 'Use signed-in website';
      const options = {
        providerRouteChoice: 'browser',
        continuation: 'browser_fallback',
        displayMessage,
      } as const;
      asking.add(ownerMessageId);
      await (isOfAsk ? followUp : askNext)(page, command, options).finally(() =>
        asking.delete(ownerMessageId),
      );
    },
    open_browser_destination(button) {
      const { destinationUrl: url = '' } = button.dataset;
      const tie = isInAsk(button)
        ? { taskContext: false, originatingViewId: page.askSession.viewId() }
        : { taskContext: true };
      return isWebUrl(url) && page.browser.openNewBrowserTab({ url, ...tie });
    },
    open_site: (button) => page.browser.openNewBrowserTab({ taskContext: !isInAsk(button) }),
  });
}
