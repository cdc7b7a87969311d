/** Which conversation the panel beside a browser tab shows. */
export interface TabAssistantState {
  tabId: string;
  conversationId: string;
  /** Counts up with every time the tab is bound. */
  revision: number;
  updatedAt: string;
}
