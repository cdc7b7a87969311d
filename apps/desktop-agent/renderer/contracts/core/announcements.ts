export interface AnnouncementsFeature {
  /** Replaces the status line that assistive technology reads out. */
  announce(text: unknown): void;
  /** Stands in for a plain status element. */
  readonly control: { textContent: string | null };
}
