/** The line above a page that says what the agent does on it. */
export interface BrowserExecutionStatusFeature {
  setText(title: string, detail: string): void;
}
