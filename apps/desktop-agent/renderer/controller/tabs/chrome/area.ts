import type { BrowserChromeOperations } from '../../../contracts/tabs/chrome/operations.ts';
import { standIn } from '../../../page/inert-api.ts';
import type { ControllerArea } from '../../page-parts.ts';

export interface TabsChromeParts {
  readonly browserChrome: BrowserChromeOperations;
}

export const tabsChromeArea: ControllerArea<TabsChromeParts> = {
  parts: {
    browserChrome: ({ stores: { view } }) =>
      standIn('browser', {
        renderOpenBrowserPages: () => undefined,
        showDocument(address, title) {
          if (view.browserAddress && address !== null) view.browserAddress.value = address;
          if (view.browserPanelTitle) view.browserPanelTitle.textContent = title;
        },
      }),
  },
};
