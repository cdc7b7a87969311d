import type { PageMethods, PageSubscriptions } from '#shared/contracts/host.ts';
import type { RuntimeStartupSnapshot } from '#shared/processes/startup.ts';

export type { ResolvedTheme, ThemeMode } from '#shared/app/contract.ts';

export interface HostTheme {
  readonly mode?: string;
  readonly resolved?: string;
}

/** `orvanBrowser`: what the host lends the page, typed by the areas' contracts. Callers test for what they need. */
export interface HostBridge extends PageMethods, PageSubscriptions {
  readonly platform?: string;
}

export interface StartupGlobal {
  status?(): Promise<Partial<RuntimeStartupSnapshot> | null | undefined>;
  /** Settles as soon as the status is worth another look. */
  opening?(): Promise<unknown>;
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
