export interface Documents {
  /** Closes an open review without giving the page anything, when the person turns the assistance off. */
  cancelUpload(): void;
}
