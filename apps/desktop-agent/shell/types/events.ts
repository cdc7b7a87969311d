/** Ends a subscription or takes back a registration. Calling it again does nothing. */
export type Off = () => void;

/** Listeners run in the order they were added; one that fails does not keep the event from the others. */
export interface Emitter<Events> {
  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): Off;
}
