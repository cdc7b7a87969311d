// Every window has its own copy of Spaces, apps and folders. This is how one hears that another changed them.
import type { SpaceDeparture, SpacesFeature } from '../../contracts/home/spaces.ts';

/** A channel doesn't hear itself, so the one that listens also tells. */
let channel: BroadcastChannel | undefined;

export function tellOtherWindows(departure?: SpaceDeparture): void {
  channel?.postMessage(departure ?? null);
}

export const onChangeElsewhere: SpacesFeature['onChangeElsewhere'] = (listener) => {
  channel = new BroadcastChannel('orvanta-home-changes');
  channel.onmessage = ({ data }) => listener(data);
  return () => {
    channel?.close();
    channel = undefined;
  };
};
