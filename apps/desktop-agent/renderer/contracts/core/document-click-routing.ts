export interface DocumentClickRoutes {
  readonly document: Document;
  /** Asked first, before any component's own handler; true takes the click. */
  readonly launch: { dispatch(target: EventTarget | null): boolean };
  readonly action: { dispatch(event: MouseEvent): void };
}

export interface DocumentClickRoutingFeature {
  start(routes: DocumentClickRoutes): { dispose(): void };
}
