/** The saving of the open tabs, as those who change them ask for it. */
export interface TabSession {
  /** Something about a tab has changed: saves once the changes have paused. */
  scheduleBrowserSessionStateSave(): void;
  /** Which tabs there are has changed: saves now. A failure is only logged. */
  commitBrowserSessionTopology(): void;
  /** The same for whoever must not answer before the tabs are on the disk. Fails with words for the person. */
  saveDurably(): Promise<void>;
  /** The pages are about to go, with the last window or the application: saves them, and nothing after. */
  checkpoint(): void;
}

/** Until sessions are saved. */
export function createTabSession(): TabSession {
  return Object.freeze({
    scheduleBrowserSessionStateSave() {},
    commitBrowserSessionTopology() {},
    async saveDurably() {},
    checkpoint() {},
  });
}
