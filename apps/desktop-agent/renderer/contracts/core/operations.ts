import type { UiPreferenceKey } from '#shared/app/ui-preferences.ts';
import type { PreferencesDestination, PreferencesRoute } from '#shared/tabs/internal-documents.ts';
import type { DialogOptions, DialogOwner, DialogResult } from './orvan-dialog.ts';

export interface PreferenceOperations {
  getUiPreference(key: UiPreferenceKey): string | null;
  setUiPreference(key: UiPreferenceKey, value: unknown): void;
}

/** The product's own documents, by their addresses. */
export interface DocumentOperations {
  openInternalAddress(address: string): Promise<unknown>;
  /** From any kind of page. False when it was refused or overtaken. */
  enterInternalPreferencesBrowser(route?: PreferencesRoute, section?: string): Promise<boolean>;
  openNativeAgentBuilderDocument(draft: {
    readonly id: string;
    readonly profile?: { readonly name?: string };
  }): Promise<boolean>;
  /** In the preferences document: hears of every route that is shown. The first is revealed when all have answered. */
  onRoute(listener: RouteListener): () => void;
  /** At the start of an internal document. */
  showFirstRoute(): Promise<unknown>;
}

export type RouteListener = (destination: PreferencesDestination) => unknown;

/** The product's one dialog. A second question declines the first. */
export interface DialogOperations {
  openOrvanDialog(options: DialogOptions & { readonly owner?: DialogOwner | null }): Promise<DialogResult>;
  confirmOrvanAction(options: DialogOptions & { readonly owner?: DialogOwner | null }): Promise<boolean>;
}

/** Everything that floats above a task and must go when another begins. */
export interface OverlayOperations {
  closeToolbarPopovers(): void;
  closeProfileMenu(): void;
  closeTaskHistory(): void;
  closeIntegrations(): void;
  closeWorkflows(): void;
}

export interface WorkspaceNavigationOperations {
  handleHomeNavigation(): Promise<boolean>;
  enterInternalHomeBrowser(options?: HomeEntryOptions): Promise<boolean>;
  returnTaskToHome(options?: { readonly restoreHomeChrome?: boolean }): Promise<boolean>;
  openNewTaskWorkspace(options?: { readonly privateSession?: boolean }): Promise<void>;
  enterExclusiveWorkspaceSurface(button?: Element | null): Promise<boolean>;
  hasFullPageWorkspaceSurface(): boolean;
  closeFullPageWorkspaceSurfaces(): void;
  /** From a task: back to what it was reached from. */
  handleHeaderBack(): void;
}

export interface HomeEntryOptions {
  readonly newTabPage?: { readonly id: string };
  readonly replaceWorkspace?: boolean;
  readonly preserveAddressEntry?: boolean;
}
