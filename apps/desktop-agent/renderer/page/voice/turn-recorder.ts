/*
 * Records one spoken turn as a chain of shorter recordings, so that what was said before a pause
 * is written down while the speaker goes on. To the outside it acts like a single MediaRecorder,
 * with its states, events and handlers. A flush closes the current segment and opens the next;
 * closing a voiced one sends it off at once. After stop(), when the last segment has closed, the
 * turn is complete, and transcribe() joins the texts in the order of speaking, sending again what
 * failed. Before that, transcribe() fails.
 */
import { errorCode } from '#shared/coded-error.ts';
import { NO_SPEECH } from '#shared/voice/contract.ts';
import type {
  RecordingClock,
  Transcription,
  TranscriptionOptions,
  TranscriptionRequest,
  TurnRecorder,
} from '../../contracts/voice/voice-capture.ts';
import { createRecorder, recordingClock } from './recording.ts';
import { transcribe } from './transcription.ts';

type WrittenDown = { readonly text: string } | { readonly error: unknown };

/** A recording of its own: what was said between two pauses. */
interface Segment {
  readonly recorder: MediaRecorder;
  readonly clock: RecordingClock;
  readonly chunks: Blob[];
  isVoiced: boolean;
  isClosed: boolean;
  /** Settles to the text or to the failure, which is told only when the whole turn's text is asked for. */
  job?: Promise<WrittenDown> | undefined;
}

/**
 * With twelve there is no more splitting: the last one runs on until the turn stops.
 */
const MOST_SEGMENTS = 12;

export function createTurnRecorder(
  stream: MediaStream,
  request: TranscriptionRequest | undefined,
  options: Pick<TranscriptionOptions, 'traceId'> = {},
): TurnRecorder {
  return new SpokenTurn(stream, request, options);
}

type Handler<Name extends `on${string}`> = Name extends keyof TurnRecorder ? TurnRecorder[Name] : never;

class SpokenTurn extends EventTarget implements TurnRecorder {
  state: RecordingState = 'inactive';
  mimeType = '';
  onstart: Handler<'onstart'> = null;
  onpause: Handler<'onpause'> = null;
  onresume: Handler<'onresume'> = null;
  onstop: Handler<'onstop'> = null;
  onerror: Handler<'onerror'> = null;
  ondataavailable: Handler<'ondataavailable'> = null;

  readonly #stream: MediaStream;
  readonly #request: TranscriptionRequest | undefined;
  readonly #options: Pick<TranscriptionOptions, 'traceId'>;
  readonly #segments: Segment[] = [];
  /** Of the requests under way. */
  #requests = new AbortController();
  #isCancelled = false;
  /**
   * Finished means that stop was asked for, complete that the last recorder has handed over its
   * sound too.
   */
  #isFinished = false;
  #isComplete = false;
  /**
   * Shared by callers who ask at the same time, and emptied on failure so that asking again tries
   * again.
   */
  #outcome: Promise<Transcription> | undefined;

  constructor(
    stream: MediaStream,
    request: TranscriptionRequest | undefined,
    options: Pick<TranscriptionOptions, 'traceId'>,
  ) {
    super();
    this.#stream = stream;
    this.#request = request;
    this.#options = options;
  }

  start(): void {
    if (this.state !== 'inactive' || this.#isFinished) return;
    // Comes first, for it may throw, and then the turn is still inactive.
    this.#beginSegment();
    this.state = 'recording';
    this.#emit('start');
  }

  markSpeech(): void {
    const current = this.#segments.at(-1);
    if (current) current.isVoiced = true;
  }

  flushSegment(): void {
    const current = this.#segments.at(-1);
    const isPossible = this.state === 'recording' && !this.#isCancelled;
    if (!isPossible || !current?.isVoiced || this.#segments.length >= MOST_SEGMENTS) return;
    // A microphone that was unplugged has ended its recording by itself.
    if (current.recorder.state !== 'recording') return;
    current.recorder.stop();
    this.#beginSegment();
  }

  pause(): void {
    if (this.state !== 'recording') return;
    this.#segments.at(-1)?.recorder.pause();
    this.state = 'paused';
    this.#emit('pause');
  }

  resume(): void {
    if (this.state !== 'paused') return;
    this.#segments.at(-1)?.recorder.resume();
    this.state = 'recording';
    this.#emit('resume');
  }

  stop(): void {
    if (this.#isFinished || this.state === 'inactive') return;
    this.#isFinished = true;
    this.state = 'inactive';
    const current = this.#segments.at(-1);
    // A recorder that ended by itself sends no second stop event, so the turn has to be completed
    // from here.
    if (current && current.recorder.state !== 'inactive') current.recorder.stop();
    else this.#completeWhenClosed();
  }

  cancel(): void {
    // Set before the stop, so that the segment it closes isn't sent.
    this.#isCancelled = true;
    this.#requests.abort();
    this.stop();
  }

  transcribe({ signal }: { readonly signal?: AbortSignal } = {}): Promise<Transcription> {
    // An aborted controller stays aborted, so a new try needs another. After cancel() it is kept,
    // and asking for the text fails.
    if (!this.#outcome && !this.#isCancelled && this.#requests.signal.aborted)
      this.#requests = new AbortController();
    const requests = this.#requests;
    const abort = () => requests.abort();
    if (signal?.aborted) abort();
    else signal?.addEventListener('abort', abort, { once: true });
    this.#outcome ??= this.#joinSegments(requests.signal).catch((error: unknown) => {
      this.#outcome = undefined;
      throw error;
    });
    return this.#outcome;
  }

  #beginSegment(): void {
    const recorder = createRecorder(this.#stream);
    const clock = recordingClock(recorder);
    const segment: Segment = { recorder, clock, chunks: [], isVoiced: false, isClosed: false };
    recorder.addEventListener('dataavailable', ({ data }) => {
      if (data.size) segment.chunks.push(data);
    });
    recorder.addEventListener('error', (event) => {
      this.#emit('error', { error: (event as Event & { error?: unknown }).error });
    });
    recorder.addEventListener('stop', () => this.#closeSegment(segment));
    recorder.start();
    // Comes last, for a recorder that fails to start would leave a segment that never closes, and
    // the turn would wait for it.
    this.#segments.push(segment);
    this.mimeType = recorder.mimeType;
  }

  #closeSegment(segment: Segment): void {
    segment.isClosed = true;
    // A turn without any split is sent even if no speech was marked; in a longer one, unmarked
    // segments are left out.
    segment.isVoiced ||= this.#segments.length === 1;
    if (!this.#isCancelled && segment.isVoiced) segment.job = this.#writeDown(segment);
    this.#completeWhenClosed();
  }

  #writeDown({ chunks, recorder, clock }: Segment): Promise<WrittenDown> {
    const recording = new Blob(chunks, { type: recorder.mimeType });
    const { signal } = this.#requests;
    const options = { ...this.#options, seconds: clock.seconds(), signal };
    // The failure becomes a value, since nobody may be waiting yet and a rejected promise would
    // count as unhandled.
    return transcribe(recording, this.#request, options).catch((error: unknown) => ({ error }));
  }

  #completeWhenClosed(): void {
    if (this.#isComplete || !this.#isFinished || !this.#segments.every(({ isClosed }) => isClosed)) return;
    this.#isComplete = true;
    const chunks = this.#segments.flatMap((segment) => segment.chunks);
    this.#emit('dataavailable', { data: new Blob(chunks, { type: this.mimeType }) });
    this.#emit('stop');
  }

  async #joinSegments(signal: AbortSignal): Promise<Transcription> {
    if (!this.#isComplete) throw new Error('Finish recording before submitting the voice turn.');
    const texts: string[] = [];
    const failures: unknown[] = [];
    let silence: unknown;
    // Missing jobs are started together before the first is awaited, so a retry of several
    // segments runs side by side.
    for (const segment of this.#segments.filter(({ isVoiced }) => isVoiced)) {
      segment.job ??= this.#writeDown(segment);
    }
    for (const segment of this.#segments) {
      const result = await segment.job;
      if (!result) continue;
      if ('text' in result) texts.push(result.text);
      // A cough between two sentences takes nothing from them.
      else if (errorCode(result.error) === NO_SPEECH) silence ??= result.error;
      else {
        failures.push(result.error);
        // The next try sends only this.
        segment.job = undefined;
      }
    }
    // Not checked before the loop, which has cleared the failed jobs by now, so a later call can
    // send them again.
    if (signal.aborted) throw new DOMException('Voice capture cancelled', 'AbortError');
    // One real failure outweighs the texts that did arrive; they stay in their jobs for the next
    // try.
    if (failures.length > 0) throw failures[0];
    const text = texts.join(' ').trim();
    if (!text) throw silence ?? new Error('We couldn’t hear anything. Try again.');
    return Object.freeze({ text });
  }

  /**
   * Listeners hear of it first, then the on-handler, with the members set on the event itself.
   */
  #emit(type: 'start' | 'pause' | 'resume' | 'stop' | 'error' | 'dataavailable', members: object = {}): void {
    const event = Object.assign(new Event(type), members);
    this.dispatchEvent(event);
    const handler = this[`on${type}`] as ((event: Event) => unknown) | null;
    handler?.call(this, event);
  }
}
