export type Disposer = () => void;

export interface PageLifetime {
  /** Gives a function that forgets the disposer without running it. After the end it runs at once. */
  add(disposer: Disposer): Disposer;
  /** Gives a function that removes the listener. */
  listen<Type extends string>(
    target: EventTarget,
    type: Type,
    listener: (event: PageEvent<Type>) => void,
    options?: AddEventListenerOptions | boolean,
  ): Disposer;
  observe<Observer extends PageObserver>(
    observer: Observer,
    target: Parameters<Observer['observe']>[0],
    options?: Parameters<Observer['observe']>[1],
  ): Observer;
  /** Runs every disposer once, then reports all their failures together. */
  dispose(): void;
}

export interface PageObserver {
  observe(target: never, options?: never): void;
  disconnect(): void;
}

export type PageEvent<Type extends string> = Type extends keyof WindowEventMap ? WindowEventMap[Type] : Event;

export interface PageLifetimeFeature {
  /** `target` is the page's window: its final "pagehide" ends the lifetime. */
  create(target: EventTarget): PageLifetime;
}
