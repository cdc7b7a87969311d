/** What the card says that leads through a recording. */
export interface RecordingCard {
  readonly state: 'ready' | 'recording' | 'empty' | 'ready-to-save' | 'testing' | 'needs-approval' | 'error';
  readonly title: string;
  readonly detail: string;
  readonly primaryLabel: string;
  readonly isBusy: boolean;
  readonly onPrimary: () => unknown;
  readonly onDiscard: () => unknown;
}

export interface WorkflowRecordingFeature {
  /** Draws the card in the conversation that stands beside the page; null takes it away. */
  showCard(card: RecordingCard | null, place: 'task' | 'ask'): void;
  /**
   * A question that opens next gives the keyboard back to the card, where a further Enter does nothing. In the page it
   * would send the form that was only shown.
   */
  takeKeyboard(): void;
}
