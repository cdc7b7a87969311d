import type { PageView, ViewOptions } from './view.ts';

/**
 * Lets a page-automation library on this computer drive views over the page-debugging protocol. It sees the views
 * offered to it as ordinary pages and nothing else.
 */
export interface Automation {
  open(options: AutomationOptions): Promise<AutomationEndpoint>;
}

export interface AutomationOptions {
  /** 0 for any free one. Fails with `unavailable` when another program has it. */
  readonly port: number;
  /** Part of the address; whoever does not know it is refused. */
  readonly secret: string;
  /** Asked again whenever a view appears or navigates. */
  readonly offers: (view: PageView) => boolean;
  /** Asked before the library takes a page elsewhere in which it has written nothing itself. */
  readonly mayLeave?: (view: PageView) => boolean | Promise<boolean>;
  /** Closes a page that the library closes, where more has to end than its view. */
  readonly close?: (view: PageView) => Promise<unknown>;
  /** Makes the view when the library opens a page; without it the library cannot. */
  readonly newView?: () => ViewOptions | Promise<ViewOptions>;
}

export interface AutomationEndpoint {
  /** Where the library connects: a `ws://127.0.0.1` address. Who knows it can do everything in the pages offered. */
  readonly url: string;
  close(): Promise<void>;
}
