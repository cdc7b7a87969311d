import type { BRIDGE_EVENT_CHANNEL_NAMES, HostEvent, HostEventChannel } from '../bridge/host-events.ts';
import type {
  BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS,
  HOST_METHODS,
  HostMethod,
  HostMethodChannel,
  SynchronousHostMethod,
} from '../bridge/host-methods.ts';
import type { Declared, None } from './contracts.ts';

type Methods = Declared<'methods'>;
type Events = Declared<'events'>;
type MethodChannels = typeof BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS;
type EventNames = typeof BRIDGE_EVENT_CHANNEL_NAMES;

/**
 * Compiles only while contracts name no events but those that the bridge carries. Their methods are held to
 * it by `HostMethodRows`.
 */
export type KnownToTheBridge = None<Exclude<keyof Events, HostEvent>>;

/** The host methods and events that have their types in a contract. Of a method without a row only the table complains. */
export type TypedMethod = keyof Methods & HostMethod;
export type TypedEvent = keyof Events;

export type MethodChannel = MethodChannels[Exclude<TypedMethod, SynchronousHostMethod>];
export type MethodAt<Channel extends HostMethodChannel> = {
  [Method in TypedMethod]: MethodChannels[Method] extends Channel ? Method : never;
}[TypedMethod];

export type EventChannel = {
  [Channel in HostEventChannel]: EventNames[Channel] extends TypedEvent ? Channel : never;
}[HostEventChannel];
export type EventAt<Channel extends HostEventChannel> = EventNames[Channel] & TypedEvent;

export type MethodResult<Method extends TypedMethod> = ReturnType<Methods[Method]>;

/** What the handler of a method gets: the page's arguments, unless they travel as one record. */
export type HandlerArguments<Method extends TypedMethod> = (typeof HOST_METHODS)[Method] extends {
  readonly takes: infer Takes;
  readonly asRecord: infer Names;
}
  ? [RecordOf<Names, Takes, Required<Parameters<Methods[Method]>>>]
  : Parameters<Methods[Method]>;

/** The first of them, for the code behind a handler: `membersOf` knows its names, and still nothing of what it holds. */
export type MethodArgument<Method extends TypedMethod> = HandlerArguments<Method>[0];

/** A picture is a data URL for the page and bytes for the handler. */
type RecordOf<Names, Takes, Given> = {
  readonly [Index in `${number}` & keyof Names & keyof Takes & keyof Given as Names[Index] &
    string]: Takes[Index] extends 'picture' ? Uint8Array : Given[Index];
};

/** An event's payload as a list of arguments: none for an event that has no payload. */
export type EventArguments<Event extends TypedEvent> = [Events[Event]] extends [undefined]
  ? []
  : [payload: Events[Event]];

/** The methods of `orvanBrowser`. One that the host doesn't answer is not there. */
export type PageMethods = {
  readonly [Method in keyof Methods]?: (
    ...args: Parameters<Methods[Method]>
  ) => Method extends SynchronousHostMethod
    ? ReturnType<Methods[Method]>
    : Promise<ReturnType<Methods[Method]>>;
};

/** The `on…` functions of `orvanBrowser`. Each returns the function that ends the subscription. */
export type PageSubscriptions = {
  readonly [Event in keyof Events as `on${Capitalize<Event>}`]?: (
    listener: (...payload: EventArguments<Event>) => void,
  ) => () => void;
};
