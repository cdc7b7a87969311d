import { surfaceState } from '../../core/surface-state.ts';

/** How long it takes to say a character, in milliseconds. */
const READING_MS = 60;

/**
 * Says answers aloud, one at a time, in the voice that the system has chosen. The very mention of `speechSynthesis` starts
 * the system's speech service, and one that hangs holds the engine up when it is to end: it waits until somebody speaks.
 */
export function createSpeech() {
  const controls = surfaceState('voiceMode');
  const findSynthesis = () => window.speechSynthesis as SpeechSynthesis | undefined;
  let utterance: SpeechSynthesisUtterance | undefined;
  let reading: ReturnType<typeof setTimeout> | undefined;

  function show(isSpeaking: boolean): void {
    controls.className('voice-mode-form', 'is-speaking', isSpeaking);
    controls.patch('voice-mode-stop-audio', { hidden: !isSpeaking });
  }

  /** Stops speaking. Nobody hears any more how the utterance has ended. */
  function stop(): void {
    clearTimeout(reading);
    if (utterance) {
      utterance.onstart = utterance.onend = utterance.onerror = null;
      findSynthesis()?.cancel();
    }
    utterance = undefined;
    show(false);
  }

  return {
    stop,
    isSpeaking: () => utterance !== undefined,
    hasVoice: () => (findSynthesis()?.getVoices() ?? []).length > 0,
    /** Speaks a text. A machine without a voice leaves the time to read it. */
    speak(text: string, onEnd: () => void = () => {}): void {
      stop();
      const leaveTimeToRead = () => {
        stop();
        reading = setTimeout(onEnd, text.length * READING_MS);
      };
      const synthesis = findSynthesis();
      if (!synthesis) {
        leaveTimeToRead();
        return;
      }
      utterance = new SpeechSynthesisUtterance(text);
      utterance.onstart = () => show(true);
      utterance.onerror = leaveTimeToRead;
      utterance.onend = () => {
        stop();
        onEnd();
      };
      synthesis.speak(utterance);
    },
  };
}
