/** Where the time of a task went, for those who work on the product. */
export interface DebugTimingsFeature {
  isEnabled(): boolean;
  open(): void;
}
