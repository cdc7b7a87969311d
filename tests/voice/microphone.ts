import type { Page } from 'playwright-core';

interface PageWithVoice {
  readonly setVoice: (isOn: boolean) => void;
  readonly openMicrophones: () => number;
  readonly spokenAnswers: string[];
}

export interface Speaker {
  /** Speaks as soon as the page listens, and until it has noticed; what was said is the service's business. */
  utter(): Promise<void>;
  /** Does something in the middle of speaking: a pause may end the recording at any moment. */
  speakWhile(work: () => Promise<unknown>): Promise<void>;
  /** Waits until the page knows how loud the room is. From then on it can tell silence from words. */
  untilListened(): Promise<void>;
  /** Whether a microphone is open. */
  isHeard(): Promise<boolean>;
  /** What the page has said aloud so far. */
  answers(): Promise<readonly string[]>;
}

/**
 * Takes the place of the page's microphone and of its voice, which is done as soon as it begins. Everything between
 * them is real: recorder, silence detector, transport.
 */
export async function speakTo(page: Page): Promise<Speaker> {
  await page.evaluate(() => {
    const context = new AudioContext();
    const voice = new GainNode(context, { gain: 0 });
    const tone = new OscillatorNode(context, { frequency: 220 });
    tone.connect(voice);
    tone.start();
    const tracks: MediaStreamTrack[] = [];
    navigator.mediaDevices.getUserMedia = async () => {
      await context.resume();
      const microphone = context.createMediaStreamDestination();
      voice.connect(microphone);
      tracks.push(...microphone.stream.getTracks());
      return microphone.stream;
    };
    const spokenAnswers: string[] = [];
    speechSynthesis.speak = (utterance) => {
      spokenAnswers.push(utterance.text);
      utterance.dispatchEvent(new Event('end'));
    };
    const testVoice: PageWithVoice = {
      setVoice: (isOn) => {
        voice.gain.value = isOn ? 0.3 : 0;
      },
      openMicrophones: () => tracks.filter(({ readyState }) => readyState === 'live').length,
      spokenAnswers,
    };
    Reflect.set(globalThis, 'testVoice', testVoice);
  });
  const inPage = <Result>(ask: (voice: PageWithVoice) => Result) =>
    page.evaluate<Result>(`(${ask})(testVoice)`);
  const bars = page.locator('.voice-level > i:not(.is-empty)');
  const loudBars = page.locator('.voice-level > i[style*="--voice-level: 1"]');

  const untilListened = () => bars.nth(4).waitFor({ state: 'attached' });

  async function speakWhile(work: () => Promise<unknown>): Promise<void> {
    await untilListened();
    await inPage(({ setVoice }) => setVoice(true));
    await loudBars.nth(4).waitFor({ state: 'attached' });
    await work();
    await inPage(({ setVoice }) => setVoice(false));
  }

  return {
    utter: () => speakWhile(async () => {}),
    speakWhile,
    untilListened,
    isHeard: async () => (await inPage(({ openMicrophones }) => openMicrophones())) > 0,
    answers: () => inPage(({ spokenAnswers }) => spokenAnswers),
  };
}
