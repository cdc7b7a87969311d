/*
 * Reads answers aloud through the browser's speech synthesis, one at a time. The utterance being
 * spoken is the only state: starting another stops the first, and events from an utterance that is
 * no longer active are ignored.
 */
import { speechTextForAnswer } from '../plain-answer.ts';

/**
 * Counted in characters after the answer was turned into speech text; the rest is cut off, even in
 * mid-word.
 */
const LONGEST_SPOKEN = 600;

export interface Speaker {
  readonly isSpeaking: boolean;
  /** False when there is nothing to say it with. `ended` also hears whether it was said to the end, but not of `stop`. */
  speak(answer: string, language: string | undefined, ended: (isSaid: boolean) => void): boolean;
  stop(): void;
}

export function createSpeaker(synthesis: SpeechSynthesis | undefined): Speaker {
  let active: SpeechSynthesisUtterance | undefined;

  function stop(): void {
    // The synthesis is cancelled only if this speaker has something running.
    if (active) synthesis?.cancel();
    active = undefined;
  }

  return Object.freeze({
    get isSpeaking() {
      return active !== undefined;
    },
    stop,
    speak(answer: string, language: string | undefined, ended: (isSaid: boolean) => void) {
      const text = speechTextForAnswer(answer).slice(0, LONGEST_SPOKEN);
      if (!text || !synthesis) return false;
      stop();
      const utterance = new SpeechSynthesisUtterance(text);
      // Only forms such as “de” or “de-AT” are used; others leave the browser's default.
      if (language && /^[a-z]{2,3}(-[A-Z]{2})?$/.test(language)) {
        const [name = language] = language.split('-');
        utterance.lang = language;
        // Any region will do: “de-AT” accepts the first voice whose language starts with “de”.
        utterance.voice =
          synthesis.getVoices().find((voice) => voice.lang.toLowerCase().startsWith(name)) ?? null;
      }
      const end = ({ type }: Event) => {
        // After stop or a newer answer, a late event must not clear the new state or call the old
        // listener.
        if (active !== utterance) return;
        active = undefined;
        ended(type === 'end');
      };
      utterance.addEventListener('end', end);
      utterance.addEventListener('error', end);
      active = utterance;
      synthesis.speak(utterance);
      return true;
    },
  });
}
