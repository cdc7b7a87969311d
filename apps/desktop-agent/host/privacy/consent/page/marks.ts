// What the consent agent's scripts leave in a page. All of them run unseen by the page's own scripts, which share only
// the attributes.

/** Globals of the agent's own world in a document. */
export interface ConsentWorld {
  __orvantaQuarantine?: Quarantine;
  /** Whether a marked control still looks as it did when it was described. */
  __orvantaVerifyControl?: (control: Element) => boolean;
}

/** Holds back what looks like a notice while the agent makes up its mind. */
export interface Quarantine {
  /** Shows everything again. */
  release(): void;
  /** Shows an element that is no consent prompt, for good. */
  exempt(element: Element): void;
  exemptFrame(address: string): void;
  /** Takes away what dimmed the page behind a notice that was hidden. */
  hideScrims(): void;
  /** Gives back the page behind it to keyboard and pointer. */
  releaseLocks(prompt: Element): void;
  readonly held: number;
}
