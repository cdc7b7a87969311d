/** A streamed answer drawn outside the conversation, in whatever element is named. */
export interface WorkspaceStreamDeltaFeature {
  render(element: Element | null | undefined, answer: { readonly markdownHtml: string }): void;
  unmount(element: Element | null | undefined): void;
}
