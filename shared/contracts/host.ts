import type { BRIDGE_EVENT_CHANNEL_NAMES, HostEvent, HostEventChannel } from '../bridge/host-events.ts';
import type {
  BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS,
  HostMethod,
  HostMethodChannel,
  SynchronousHostMethod,
} from '../bridge/host-methods.ts';
import type { Declared, None } from './contracts.ts';

type Methods = Declared<'methods'>;
type Events = Declared<'events'>;
type MethodChannels = typeof BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS;
type EventNames = typeof BRIDGE_EVENT_CHANNEL_NAMES;

/** Contracts name only what the bridge carries. */
export type KnownToTheBridge = None<Exclude<keyof Methods, HostMethod> | Exclude<keyof Events, HostEvent>>;

/** The host methods and events that have their types in a contract. */
export type TypedMethod = keyof Methods;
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
export type HandlerArguments<Method extends TypedMethod> = Method extends keyof RecordArguments
  ? [RecordArguments[Method]]
  : Parameters<Methods[Method]>;

/** The records that `host-api.in-page.ts` makes of the arguments of some methods. */
interface RecordArguments {
  saveSocialImage: { readonly bytes: Uint8Array; readonly filename: string };
  saveGeneratedImage: { readonly bytes: Uint8Array; readonly filename: string };
  deleteWebsitePassword: { readonly origin: string; readonly username: string };
  respondNotificationPermission: { readonly requestId: unknown; readonly decision: string };
  setBrowserNotificationPermission: { readonly origin: string; readonly decision: string };
  setBrowserLocationPermission: { readonly origin: string; readonly decision: string };
  setBrowserSitePermission: {
    readonly origin: string;
    readonly permission: string;
    readonly decision: string;
  };
}

/** An event's payload as a list of arguments: none for an event that has no payload. */
export type EventArguments<Event extends TypedEvent> = [Events[Event]] extends [undefined]
  ? []
  : [payload: Events[Event]];

/** The methods of `orvanBrowser`. One that the host doesn't answer is not there. */
export type PageMethods = {
  readonly [Method in keyof Methods]?: (
    ...args: Parameters<Methods[Method]>
  ) => Method extends SynchronousHostMethod ? MethodResult<Method> : Promise<MethodResult<Method>>;
};

/** The `on…` functions of `orvanBrowser`. Each returns the function that ends the subscription. */
export type PageSubscriptions = {
  readonly [Event in keyof Events as `on${Capitalize<Event>}`]?: (
    listener: (...payload: EventArguments<Event>) => void,
  ) => () => void;
};
