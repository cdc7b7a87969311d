/** Teaching an automation by showing it on the page that the task owns. */
export interface TaskChatRecordingFeature {
  setTeachAvailable(isAvailable: unknown): void;
  setTeachPresentation(presentation: { readonly recording?: boolean }): void;
  /** Gives what takes the handler away again, unless a later one has replaced it. */
  setTeachHandler(handler: () => unknown): () => void;
  dispose(): void;
}
