import type { RecordedStep } from '#shared/workflows/recording.ts';
import type { Elements } from './elements.in-page.ts';

/** Notes what Enter has done in a field with a text, as long as nothing is typed after it. Runs in websites as source text. */
export function createEnterKey(elements: Elements, emit: (step: RecordedStep) => void) {
  const { fieldOf, textIn } = elements;
  let last: { step: RecordedStep; readonly field: HTMLElement } | null = null;
  /** The page is still answering to the key. */
  let isInKey = false;

  /**
   * Notes what Enter has done. If it emptied its field it may have sent the text. So may have been a new
   * entry of a list, which stays here. What still stands in a field without a button to send it may be saved
   * by Enter, and as well when the field is left.
   */
  function noteEntered(): void {
    const { step, field } = last ?? {};
    last = null;
    if (!step || !field) return;
    if (!textIn(field).trim()) emit({ ...step, emptied: true });
    else if (field instanceof HTMLInputElement && !(field.form && elements.hasSendButton(field.form)))
      emit({ ...step, leaves: true });
  }

  /**
   * Notes that Enter has led to the next line. In some editors each paragraph is a field of its own, and the text stays
   * in it.
   */
  function noteNextLine(at: Element): void {
    const { step, field } = last ?? {};
    const isLeft = field?.isConnected && field.localName !== 'input' && fieldOf(at) !== field;
    if (step && isLeft && textIn(field).trim()) emit({ ...step, nextLine: true });
  }

  /** Notes that a field has taken its text at the news of a change. That comes at Enter, and as well when it is left. */
  function noteTakenWhenLeft(news: Event, taken: NonNullable<typeof last>): void {
    const { step, field } = taken;
    // The last who hears of it.
    const look = (event: Event) => {
      if (event !== news || textIn(field).trim()) return;
      taken.step = { ...step, leaves: true };
      emit(taken.step);
    };
    window.addEventListener('change', look, { once: true });
  }

  return {
    noteEntered,
    noteNextLine,
    press(step: RecordedStep, field: HTMLElement) {
      last = { step, field };
      isInKey = true;
      setTimeout(() => (isInKey = false));
    },
    changed(news: Event, field: HTMLElement | null) {
      if (last && field === last.field && textIn(field).trim()) noteTakenWhenLeft(news, last);
    },
    left(at: Element) {
      if (isInKey && last && at === last.field && at.localName === 'input')
        emit({ ...last.step, leaves: true });
    },
  };
}
