/*
 * Turns speech into text for a field, with one capture at a time held in `current`. `toggle`
 * starts it: `record` opens the microphone and hands the finished recording to `transcribe`, while
 * `recognize` stands in where the browser can't record. After waiting, `owns` decides whether the
 * capture may still touch its field. If so, the text ends in `deliver`; if not, a recording can
 * still go into the draft taken at the start, and otherwise `lose` drops it. A recording whose
 * transcription failed can wait in `unwritten` for another try.
 */
import { isOneOf } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import { NO_SPEECH, NO_TRANSCRIPTION_MODEL } from '#shared/voice/contract.ts';
import type { Transcription } from '../../../contracts/voice/voice-capture.ts';
import type { DictatedField, VoiceInput, VoiceInputSources } from '../../../contracts/voice/voice-input.ts';
import {
  type Capture,
  detectSilence,
  discard,
  PAUSE_MS,
  release,
  startRecorder,
  withWords,
} from './capture.ts';
import { changeControl, textFieldOf } from './controls.ts';
import { closeMicrophone, duckMusic, openMicrophone } from './microphone.ts';
import { announce, createPairPresentation, type Pair } from './presentation.ts';
import { canRecognize, recognizeSpeech } from './recognition.ts';
import { createSilentCapture, type RecordingOptions } from './silent-capture.ts';

const VOICE_MODE_FIELD = 'voice-mode-command';
const NOT_SUPPORTED = 'Voice input is not supported in this browser.';
const REFUSED = 'Microphone access was denied. Allow it in System Settings, then try again.';
const NO_MICROPHONE = 'Could not access the microphone. Check that it is connected, then try again.';
const NOT_TRANSCRIBED = 'Could not transcribe voice input. Try again.';
const NOT_UNDERSTOOD = 'Could not understand that recording. Try again.';

/**
 * The `typeof` test keeps a missing `MediaRecorder` from throwing a ReferenceError.
 * `navigator.mediaDevices` is undefined in a page without a secure context.
 */
const canRecord = () => Boolean(navigator.mediaDevices) && typeof MediaRecorder !== 'undefined';

/** Lets the user speak into the fields of the window. It never submits one. */
export function createVoiceInputController(sources: VoiceInputSources): VoiceInput {
  const { apiRequest, getComposerOwner = () => '', draftOf, renderVoiceModeState } = sources;
  const { canTranscribe = async () => true, getComposerPlace = () => '', onListening } = sources;
  const feedback = window.OrvanRenderer.getFeature('voiceInputFeedback')!;
  const voice = window.OrvanVoiceCapture;
  const isVoiceMode = (field: HTMLElement) => field.id === VOICE_MODE_FIELD;
  // A silent pair gets the same constant owner at the start and at later checks, so a change of
  // the composer's owner can't take its capture away.
  const ownerOf = ({ field, isSilent }: Pair) => (isSilent ? '' : getComposerOwner(field));
  const isConversation = ({ field, isSilent }: Pair) => isSilent || isVoiceMode(field);
  const placeOf = (pair: Pair | undefined) => (pair ? getComposerPlace(pair.field) : '');
  const show = createPairPresentation(feedback, isVoiceMode);

  const pairs = new WeakMap<HTMLElement, Pair>();
  /** Holds voice mode's field while its text was spoken. */
  const spoken = new WeakSet<HTMLElement>();
  let isPublishing = false;
  let current: Capture | undefined;
  /** Its recording could not be written down, and is kept until the next one. */
  let unwritten: Capture | undefined;
  const silent = createSilentCapture(toggle, (field) => {
    if (current?.pair.field === field) abandon(current);
  });

  // Fields and their buttons

  function pairOf(button: HTMLElement, field: DictatedField): Pair {
    // A field that comes with another button gets a new pair and is mounted again. Its input
    // listener is added only the first time, or typing would be handled twice.
    const known = pairs.get(field);
    if (known?.button === button) return known;
    const pair: Pair = {
      button,
      field,
      isSilent: silent.isSilent(field),
      voiceLabel: button.getAttribute('aria-label') || 'Speak',
      voicePlaceholder: field.placeholder,
    };
    pairs.set(field, pair);
    feedback.mount({ button, targetInput: field });
    if (!known) {
      field.addEventListener('input', () => {
        if (isPublishing) return;
        keepTyped(field);
        spoken.delete(field);
        if (unwritten?.pair !== pair) show.clearNotice(pair);
      });
    }
    return pair;
  }

  // Finds the pair whose draft takes the words if they can't go into their own field. An ordinary
  // field keeps its own; a conversation needs the composer passed in the options. Without that
  // composer, or its button or text field, there is no keeper, and then `setAside` loses the
  // capture.
  function keeperOf(pair: Pair, composer: HTMLElement | null | undefined): Pair | undefined {
    if (!isConversation(pair)) return pair;
    const button = composer?.querySelector<HTMLElement>('.voice-button');
    const field = textFieldOf(composer);
    return button && field ? pairOf(button, field) : undefined;
  }

  // Typing during a recording moves the starting point. If the field held "Hello" and now holds
  // "Hello world", both values become "Hello world", so `owns` stays true and the spoken words are
  // added to the new text.
  function keepTyped(field: DictatedField): void {
    // Words that are recognized one by one stand in the field already.
    if (current?.pair.field !== field || current.session) return;
    current.initialValue = field.value;
    current.value = field.value;
  }

  const isLookedAt = ({ pair, owner }: Capture) => ownerOf(pair) === owner;

  // Besides being current, the capture needs its field in the page, the same owner as at the
  // start, and exactly the text it last knew. A value changed by a script without an input event
  // therefore ends the ownership too.
  function owns(capture: Capture): boolean {
    const { field } = capture.pair;
    const isHere = field.isConnected && isLookedAt(capture);
    return current === capture && isHere && field.value === capture.value;
  }

  // Listening

  async function toggle(
    button: HTMLElement,
    field: DictatedField,
    options: RecordingOptions = {},
  ): Promise<void> {
    const isOwnButton = current?.pair.button === button;
    // Pressing the same button during transcription gives the text up; it doesn't start a new
    // recording.
    if (current?.isTranscribing && isOwnButton) return lose(current);
    // While something records, a press only ends that recording. Its own button sends it on to
    // `transcribe`; another button sets it aside and returns, so recording for that other field
    // takes a second press.
    if (current?.recorder && !current.isTranscribing) {
      if (isOwnButton) finish();
      else setAside(current);
      return;
    }
    if (current?.session && isOwnButton) return finish();
    unwritten = undefined;
    show.clearNotice();
    // What is still here has no running recorder: it is transcribing, waiting for the microphone
    // or recognizing speech. Only the first can still reach a draft; `setAside` loses the others,
    // as they have no recorder.
    if (current) setAside(current);

    const pair = pairOf(button, field);
    // The pair may come from the map, so the placeholder is read again in case it has changed
    // since.
    pair.voicePlaceholder = field.placeholder;
    const keeper = keeperOf(pair, options.composer);
    // Owner, place and draft are fixed now, because the person may be looking at another
    // conversation when the text arrives.
    const capture: Capture = {
      pair,
      options,
      keeper,
      owner: ownerOf(pair),
      place: placeOf(keeper),
      draft: keeper && draftOf?.(keeper.field),
      initialValue: field.value,
      value: field.value,
      cancellation: new AbortController(),
      isTranscribing: false,
    };
    current = capture;
    if (canRecord()) return record(capture);
    if (canRecognize()) return recognize(capture);
    fail(capture, NOT_SUPPORTED);
  }

  async function record(capture: Capture): Promise<void> {
    try {
      if (!(await canTranscribe())) {
        if (owns(capture)) fail(capture, NO_TRANSCRIPTION_MODEL, { lacksMicrophone: true });
        else lose(capture);
        return;
      }
      onListening?.();
      const stream = await openMicrophone();
      // The capture doesn't hold the stream yet, so it is closed here by hand. The same goes for
      // the music below: `restoreMusic` is called directly, because the capture hasn't received it
      // yet.
      if (!owns(capture)) {
        closeMicrophone(stream);
        return lose(capture);
      }
      capture.stream = stream;
      const { traceId } = capture.options;
      const recorder = isConversation(capture.pair)
        ? voice.createTurnRecorder(stream, apiRequest, { traceId })
        : voice.createRecorder(stream);
      capture.recorder = recorder;
      const restoreMusic = await duckMusic();
      if (!owns(capture)) {
        restoreMusic();
        return lose(capture);
      }
      capture.restoreMusic = restoreMusic;
      showListening(capture);
      recorder.onerror = () => lose(capture);
      startRecorder(recorder, (recording, seconds) => void transcribe(capture, recording, seconds));
      const { pair } = capture;
      capture.detector = detectSilence(capture, stream, recorder, {
        isConversation: isConversation(pair),
        isCurrent: () => current === capture,
        finish,
        showLevel(level) {
          feedback.pushWaveformSample(pair.field, level);
          capture.options.onLevel?.(level);
        },
      });
    } catch (error) {
      if (!owns(capture)) return lose(capture);
      // `NotAllowedError` is the name with which the browser reports a refused permission. Only
      // then does the message send the person to the settings.
      const isRefused = error instanceof Error && error.name === 'NotAllowedError';
      fail(capture, isRefused ? REFUSED : NO_MICROPHONE, { lacksMicrophone: true });
    }
  }

  // From the recording to the text

  async function transcribe(capture: Capture, recording: Blob, seconds: number): Promise<void> {
    // Runs for a recording that was finished and for one that was set aside. In the second case
    // `capture.pair` is already the keeper and `owns` is false, so the text goes to the draft and
    // the first field isn't touched.
    const { pair, recorder, cancellation, draft, options } = capture;
    release(capture);
    if (!recording.size) return lose(capture);
    capture.isTranscribing = true;
    if (owns(capture)) {
      giveKeyboard(pair);
      show.transcribing(
        pair,
        pair.isSilent,
        () => owns(capture),
        () => setAside(capture),
      );
      if (isVoiceMode(pair.field)) renderVoiceModeState?.('transcribing');
      announce(pair.field, 'voice-transcribing', null);
    } else if (draft) setAside(capture);
    else return lose(capture);
    const { signal } = cancellation;
    try {
      // A turn recorder, known by `flushSegment`, transcribes what it recorded itself. For a plain
      // recorder the whole recording is sent.
      const { text }: Transcription =
        recorder && 'flushSegment' in recorder
          ? await recorder.transcribe({ signal })
          : await voice.transcribe(recording, apiRequest, { signal, seconds, traceId: options.traceId });
      if (owns(capture)) {
        write(capture, text);
        deliver(capture);
      } else if (draft && !signal.aborted) {
        // Frees the field first if this capture still holds it, for instance after a switch to
        // another conversation while it was transcribing. The draft gets a function, so the words
        // join what stands there now.
        setAside(capture);
        draft((before) => withWords(before, text));
      } else lose(capture);
    } catch (error) {
      if (signal.aborted || !(owns(capture) || draft)) return lose(capture);
      // It would have been kept only until the next one.
      if (current && current !== capture) return;
      const again = () => transcribeAgain(capture, recording, seconds);
      // Trying again is offered only where the same recording could give another result, so not
      // when no speech was found, and not for a silent pair.
      const isWorthIt = !pair.isSilent && errorCode(error) !== NO_SPEECH;
      fail(capture, errorMessage(error) || NOT_TRANSCRIBED, isWorthIt ? { again } : {});
    }
  }

  // Uses the failed recording with the text the field holds now, so words typed since the failure
  // stay in front. The new controller is needed because an aborted signal can't be used again.
  // Does nothing once the recording has been given up.
  function transcribeAgain(failed: Capture, recording: Blob, seconds: number): void {
    if (unwritten !== failed) return;
    unwritten = undefined;
    const { field } = failed.pair;
    const { value } = field;
    field.focus();
    current = { ...failed, initialValue: value, value, cancellation: new AbortController() };
    void transcribe(current, recording, seconds);
  }

  // `write` starts from `initialValue` at each call, so a later text replaces the earlier one and
  // isn't added to it. Typing in between isn't taken over by `keepTyped`; it ends the ownership,
  // and the capture is lost at the next end or error.
  function recognize(capture: Capture): void {
    const { pair } = capture;
    let hasText = false;
    onListening?.();
    showListening(capture);
    capture.session = recognizeSpeech(isConversation(pair) ? PAUSE_MS.conversation : PAUSE_MS.composer, {
      onText(text) {
        if (!owns(capture)) return;
        hasText = true;
        write(capture, text);
        publishInput(pair.field);
      },
      onError: () => (owns(capture) ? fail(capture, NOT_UNDERSTOOD) : lose(capture)),
      onEnd: () => (owns(capture) && hasText ? deliver(capture) : lose(capture)),
    });
  }

  function showListening(capture: Capture): void {
    const { pair } = capture;
    show.listening(
      pair,
      () => owns(capture),
      () => setAside(capture),
    );
    if (isVoiceMode(pair.field)) renderVoiceModeState?.('listening');
  }

  /** Puts the words behind what stood in the field at the start. */
  function write(capture: Capture, words: string): void {
    // The value is noted before the field changes. Without it, `owns` would take the capture's own
    // words for somebody else's change.
    capture.value = withWords(capture.initialValue, words);
    changeControl(capture.pair.field, { value: capture.value });
  }

  // `dispatchEvent` runs its listeners before it returns, so the flag covers exactly this event.
  // Without it, the input listener would treat spoken words as typed and remove the field from
  // `spoken`.
  function publishInput(field: HTMLElement): void {
    isPublishing = true;
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    isPublishing = false;
  }

  /** Tells that the text is complete. Whoever hears of it may listen again at once. */
  function deliver(capture: Capture): void {
    const { field } = capture.pair;
    current = undefined;
    show.ready(capture.pair, () => publishInput(field));
    // Marked before the announcement, so that a listener can already ask `consumeResponse` whether
    // the text was spoken.
    if (isVoiceMode(field)) spoken.add(field);
    giveKeyboard(capture.pair);
    announce(field, 'voice-transcript-ready', { text: field.value });
  }

  /** What is typed next belongs in the field, unless the person has gone elsewhere. */
  function giveKeyboard({ button, field, isSilent }: Pair): void {
    const { activeElement: focused } = document;
    if (!isSilent && (focused === button || focused === document.body)) field.focus();
  }

  // How a recording ends without its text

  function fail(
    capture: Capture,
    message: string,
    { lacksMicrophone = false, again }: { lacksMicrophone?: boolean; again?: () => void } = {},
  ): void {
    const { pair } = capture;
    // With a way to try again the capture is kept and not discarded. `current` is cleared all the
    // same, so a new recording can start.
    if (again) {
      current = undefined;
      unwritten = capture;
    } else end(capture);
    const { keeper, place } = capture;
    // An error shown at the keeper belongs to the place where the capture began and shows only
    // there. At any other pair it has no such condition.
    const isHere = () => capture.pair !== keeper || placeOf(keeper) === place;
    // Reads `capture.pair` when called, so the same function can show the error again at the
    // keeper after the pair was changed.
    capture.tellFailure = () => show.error(capture.pair, message, isHere, again);
    capture.tellFailure();
    announce(pair.field, 'voice-capture-error', { message, lacksMicrophone });
    if (isVoiceMode(pair.field))
      renderVoiceModeState?.(lacksMicrophone ? 'error' : 'retry', { message, again });
  }

  /** The field is free for others. What was said until now still comes into the draft that it was meant for. */
  function setAside(capture: Capture): boolean {
    // `pair` keeps the old pair, which is reset below, while `capture.pair` changes to the keeper.
    // Returns true if the words are still on their way to the draft, false if the capture was
    // lost.
    const { draft, pair, recorder, keeper } = capture;
    // After each answer a conversation listens on, to somebody who has mostly nothing more to say.
    const isEmpty = isConversation(pair) && capture.isQuiet;
    if (!draft || !keeper || !recorder || isEmpty) {
      lose(capture);
      return false;
    }
    capture.pair = keeper;
    if (current === capture) {
      current = undefined;
      show.reset(pair);
      if (isVoiceMode(pair.field)) renderVoiceModeState?.('retry');
    }
    // Stopping brings the recording to `transcribe`, which finds it no longer owned and uses the
    // draft. If it is already being transcribed, the running request does that at its end.
    if (recorder.state !== 'inactive') recorder.stop();
    return true;
  }

  /** Ends a capture without a word. */
  function abandon(capture: Capture): boolean {
    // Read before `end` clears `current`. The result lets `lose` report an interruption only for
    // the capture that was current, so a second call for the same one stays silent.
    const wasCurrent = current === capture;
    end(capture);
    if (wasCurrent) show.reset(capture.pair);
    return wasCurrent;
  }

  /** The same when it wasn't its owner who gave it up: nothing was said, or the microphone is wanted elsewhere. */
  function lose(capture: Capture): void {
    if (!abandon(capture)) return;
    capture.options.onInterrupted?.();
    if (isVoiceMode(capture.pair.field)) renderVoiceModeState?.('retry');
  }

  function end(capture: Capture): void {
    if (current === capture) current = undefined;
    discard(capture);
  }

  // Only asks the recorder or the recognition to stop; `current` stays until the text or an error
  // arrives. While the microphone is opening or a transcription runs, it does nothing.
  function finish(): void {
    const { recorder, session } = current ?? {};
    if (session) session.stop();
    else if (isOneOf(recorder?.state, ['recording', 'paused'])) recorder?.stop();
  }

  return Object.freeze<VoiceInput>({
    toggle,
    stop({ discard = false } = {}) {
      if (!discard) finish();
      else if (current) abandon(current);
      // Whoever sends something else there has done without it.
      else if (unwritten && isLookedAt(unwritten)) {
        unwritten = undefined;
        show.clearNotice();
      }
    },
    // With nothing current, a failed recording can still move: its error and its retry go to the
    // keeper. Returns false if there is none or it is already there.
    setAside() {
      if (current) return setAside(current);
      if (!unwritten?.keeper || unwritten.pair === unwritten.keeper) return false;
      unwritten.pair = unwritten.keeper;
      unwritten.tellFailure?.();
      return true;
    },
    capture: silent.capture,
    clearNotices: () => show.clearNotice(),
    isBusyFor: (field) => field !== null && show.isBusy(field.closest('form')),
    isActive: () => current !== undefined,
    // Answers true once for a spoken text, because asking removes the mark.
    consumeResponse: (field) => field !== null && spoken.delete(field),
  });
}
