// One microphone listens at a time, whichever window it is in, and none in a window that others have come before.
import { MICROPHONE_CHANNEL, type MicrophoneNews } from '#shared/voice/contract.ts';
import type { PageParts } from '../page-parts.ts';

export interface SoleListener {
  /** The others fall silent. */
  listens(): void;
  /** Another one listens now, or its window has come to the front. */
  onOther(fallSilent: () => void): void;
}

export function createSoleListener({ document, lifetime }: PageParts): SoleListener {
  const others = new BroadcastChannel(MICROPHONE_CHANNEL);
  const tell = (news: MicrophoneNews) => others.postMessage(news);
  let wasFocused = false;
  const stop =
    !document.isInternal &&
    window.orvanBrowser?.onWindowState?.(({ focused }) => {
      if (focused && !wasFocused) tell('in front');
      wasFocused = focused;
    });
  if (stop) lifetime.add(stop);
  lifetime.add(() => others.close());

  return Object.freeze<SoleListener>({
    listens: () => tell('listens'),
    onOther(fallSilent) {
      // The window of a document in a tab may be the very one that has come to the front.
      others.onmessage = ({ data }: MessageEvent<MicrophoneNews>) =>
        (data === 'listens' || !document.isInternal) && fallSilent();
    },
  });
}
