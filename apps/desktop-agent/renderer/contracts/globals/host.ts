import type { PageMethods, PageSubscriptions, TypedMethod } from '#shared/contracts/host.ts';
import type { RuntimeStartupSnapshot } from '#shared/processes/startup.ts';
import type { HostPage } from './task-tabs.ts';

export type { ResolvedTheme, ThemeMode } from '#shared/app/contract.ts';

export interface HostTheme {
  readonly mode?: string;
  readonly resolved?: string;
}

/** `orvanBrowser`: what the host lends the page, typed by the areas' contracts. Callers test for what they need. */
export interface HostBridge extends PageMethods, PageSubscriptions, Omit<AwaitedTabMethods, TypedMethod> {
  readonly platform?: string;
}

/** What pages call already of the tabs, until their contract has it. */
interface AwaitedTabMethods {
  listPages?(): Promise<{ readonly ok?: boolean; readonly pages?: readonly HostPage[] } | null>;
  open?(page: {
    readonly url: string;
    readonly title?: string;
    readonly reuseExactUrl?: boolean;
  }): Promise<unknown>;
}

export interface StartupGlobal {
  status?(): Promise<Partial<RuntimeStartupSnapshot> | null | undefined>;
  retry?(): Promise<unknown>;
  /** The page's scripts are up. */
  initialized?(): Promise<unknown>;
  /** The page can take navigations. */
  navigationReady?(): Promise<unknown>;
}

/** Settled by the page controller once the first screen is in place. */
export interface ShellPresentation {
  readonly ready: Promise<true>;
  finish(): Promise<void>;
}
