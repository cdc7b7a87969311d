// Has the sound of a meeting's tab written down in pieces, one after the other, and adds each to its note.
import type { MeetingRecording } from '#shared/meetings/contract.ts';
import type { MeetingCaption } from '#shared/meetings/note.ts';
import type { PageView, SoundRecording, SoundSlice } from '#shell/types/index.ts';

const PIECE_MS = 10_000;
/** Nothing is written down of a longer meeting. */
const LONGEST_MS = 62 * 60_000;

export interface MeetingRecorderTools {
  /** Fails with words for the person. Silence is an empty text. */
  readonly transcribe: (noteId: string, sound: Uint8Array) => Promise<string>;
  readonly append: (noteId: string, caption: MeetingCaption) => Promise<void>;
}

export function createMeetingRecorder({ transcribe, append }: MeetingRecorderTools) {
  let sound: SoundRecording | undefined;
  let state: MeetingRecording | undefined;
  let queue: Promise<void> = Promise.resolve();

  function writeDown(noteId: string, { bytes, from }: SoundSlice): void {
    queue = queue.then(async () => {
      try {
        const text = (await transcribe(noteId, bytes)).trim();
        const capturedAt = new Date(from).toISOString();
        if (text) await append(noteId, { speaker: 'Meeting audio', text, capturedAt });
      } catch (error) {
        const told = error instanceof Error && error.message;
        if (state) state = { ...state, error: told || 'Meeting audio transcription paused.' };
      }
    });
  }

  async function stop(): Promise<MeetingRecording | undefined> {
    await sound?.stop();
    sound = undefined;
    await queue;
    const last = state;
    state = undefined;
    return last;
  }

  return Object.freeze({
    get state() {
      return state;
    },
    /** One meeting at a time. */
    async start(view: PageView, noteId: string): Promise<void> {
      await stop();
      sound = view.recordSound({ sliceMs: PIECE_MS, slice: (piece) => writeDown(noteId, piece) });
      state = { noteId, ended: false };
      const end = () => {
        if (state?.noteId !== noteId) return;
        state = { ...state, ended: true };
        void sound?.stop();
      };
      view.on('closed', end);
      setTimeout(end, LONGEST_MS).unref();
    },
    stop,
  });
}
