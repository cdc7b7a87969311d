import type { TaskRestoreOptions } from '../../tasks/conversation/operations.ts';

export interface BrowserOpenOptions {
  readonly taskContext?: boolean;
  readonly incognito?: boolean;
  readonly manualNavigation?: boolean;
  readonly reuseExisting?: boolean;
  readonly forceTaskChatOpen?: boolean;
  readonly taskOwnerId?: string;
  readonly reuseExactUrl?: boolean;
  /** The restore that opens the page: one that was overtaken opens nothing. */
  readonly taskRestoreEpoch?: number;
  readonly instantTabSwitch?: boolean;
}

export interface NewTabOptions {
  readonly url: string;
  readonly title?: string;
  readonly taskContext?: boolean;
  readonly authentication?: boolean;
  readonly replaceTaskPresentation?: boolean;
  readonly preserveRequestedTabTitle?: boolean;
  readonly originatingTaskId?: string | null;
}

/** Opening and closing what a tab shows. */
export interface BrowserPageOperations {
  openShortcutUrl(url: string, options?: BrowserOpenOptions): Promise<unknown>;
  openInAppBrowser(url: string, title?: string, options?: BrowserOpenOptions): Promise<boolean>;
  openNewBrowserTab(options: NewTabOptions): Promise<boolean>;
  openTaskDocument(taskId: string, options?: TaskRestoreOptions): Promise<unknown>;
  closeInAppBrowser(options?: {
    readonly preserveRendererCanvas?: boolean;
    readonly retainBrowserChrome?: boolean;
  }): Promise<unknown>;
  activeBrowserPageIsIncognito(): boolean;
  syncEmbeddedBrowserBounds(): void;
  showTaskRestoreError(taskId: string, error: unknown): void;
}
