export interface Observable<State> {
  /** Gives the function that ends the subscription. */
  subscribe(listener: () => void): () => void;
  snapshot(): State;
}

export interface ObservableStore<State extends object> extends Observable<Readonly<State>> {
  patch(fields?: Partial<State>): Readonly<State>;
  replace(state: State): Readonly<State>;
}
