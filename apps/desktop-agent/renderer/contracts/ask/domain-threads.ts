export interface DomainThreadsView {
  readonly url: string;
  /** The conversation on screen; empty before its first message. */
  readonly activeId: string;
  readonly busy: boolean;
  readonly incognito: boolean;
  /** The page is a task's, and the controls stand in that task's header. */
  readonly isOfTask: boolean;
  /** Whether connections to a site can be set up. */
  readonly canConnect: boolean;
}

export interface DomainThreadHandlers {
  onNewThread(): unknown;
  onOpenSavedThread(id: string): unknown;
  onConnect(method: 'mcp' | 'api'): unknown;
  onAppearance(): unknown;
  onFeedback(id: string): unknown;
}

/** "New chat", and the menu with the chats of the site. */
export interface DomainThreadsFeature {
  render(view: DomainThreadsView, handlers: DomainThreadHandlers): void;
}
