/** One line of the evidence: a duration or a fact, with those it consists of. */
export interface Observation {
  readonly label: string;
  readonly value: string;
  readonly kind?: 'summary' | 'phase' | 'outer' | 'metadata' | undefined;
  readonly children?: readonly Observation[] | undefined;
}

export interface RequestEvidenceContent {
  readonly items?: readonly Observation[];
  /** What the browser saw; its `dataUrl` is the image. */
  readonly preview?: unknown;
}

/** Where the time of a task went, for those who work on the product. */
export interface DebugTimingsFeature {
  isEnabled(): boolean;
  setVisible(isEnabled: boolean): void;
  open(): void;
  collapse(): void;
  render(content?: RequestEvidenceContent): void;
  showPlaceholder(): void;
  clear(): void;
}
