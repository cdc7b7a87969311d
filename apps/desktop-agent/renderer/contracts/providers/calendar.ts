import type { GooglePermission } from '#shared/integrations/google.ts';
import type { ApiRequest } from '../globals/api.ts';
import type { ActionButton } from '../tasks/conversation/conversation.ts';

/** A task that stopped for a sign-in at Google, and can go on once. */
export interface TaskResume {
  /** `elsewhere` while it is not on screen, `over` once it has gone on. */
  state(): 'waiting' | 'elsewhere' | 'over';
  /** Whether a tab is open in which the user signs in for it. */
  isSigningIn(): boolean;
  /** With the account that is connected now: what waits may have been reviewed for another one. */
  resume(account?: string): void;
}

export interface CalendarSources {
  readonly apiRequest: ApiRequest;
  /** The addresses of the saved apps and their accounts, which tell who is signed in to Google in the browser. */
  readonly savedAppUrls: () => readonly string[];
  /** In a tab of the user's, outside any task. */
  readonly openUrl: (url: string) => unknown;
  readonly openExternalAuthorizationUrl: (url: string) => Promise<boolean>;
  /** `inBrowser` where it is the browser's own sign-in to Google that was found there or missing. */
  readonly onConnection: (connected: boolean, inBrowser: boolean) => void;
  /** Null unless something on screen needs a sign-in at Google. */
  readonly captureTaskResume: (control: ActionButton) => TaskResume | null;
  /** The same for the task on screen, when that waits to read the calendar. */
  readonly captureWaitingRead: (control: ActionButton) => TaskResume | null;
}

/** Drives the sidebar's calendar, its popover and Home's next meeting. */
export interface Calendar {
  /** Shows what is known, from the stored agenda first. */
  restoreConnection(): Promise<void>;
  /** Takes a task's result when it is the agenda of the day that is shown. */
  renderHome(execution: unknown): void;
  /** From a button under an answer: leads to Google's sign-in, and then goes on with the task. */
  connectGoogle(control: ActionButton, permissions: readonly GooglePermission[]): Promise<void>;
  dispose(): void;
}

export interface CalendarFeature {
  init(sources: CalendarSources): Calendar;
}

/** A meeting, or a state in its place, in the words that are shown. */
export interface MeetingView {
  readonly time: string;
  readonly title: string;
  readonly duration: string;
  readonly joinUrl?: string;
}

export interface AgendaView {
  readonly status: 'loading' | 'ready' | 'empty' | 'error' | 'recovery';
  readonly meetings?: readonly MeetingView[];
  readonly dayLabel?: string;
  readonly onRecover?: () => void;
}

export interface CalendarCard {
  readonly next: MeetingView;
  readonly agenda: AgendaView;
  /** Home's next meeting is then a button that connects the calendar. */
  readonly offersConnection?: boolean;
}

/** Draws the next meeting and the agenda. It fetches nothing. */
export interface CalendarWidgetFeature {
  configure(handlers: { readonly onOpenUrl?: (url: string) => void; readonly onConnect?: () => void }): void;
  renderPopover(card: CalendarCard): void;
  renderHome(card: CalendarCard): void;
}
