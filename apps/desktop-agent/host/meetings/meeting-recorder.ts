// Has the sound of a meeting's tab written down in pieces, one after the other, and adds each to its note.
import type { MeetingRecording, WrittenSound } from '#shared/meetings/contract.ts';
import { meetingOf } from '#shared/meetings/meeting-page.ts';
import { MEETING_SOUND, type MeetingCaption } from '#shared/meetings/note.ts';
import { createSequence } from '#shared/sequence.ts';
import type { PageView, SoundRecording, SoundSlice } from '#shell/types/index.ts';

const PIECE_MS = 10_000;
/** The longest recording. Of a longer meeting nothing more is written down. */
const LONGEST_MS = 62 * 60_000;

export interface MeetingRecorderTools {
  /** Fails with words for the person. Silence is an empty text. */
  readonly transcribe: (noteId: string, sound: Uint8Array) => Promise<string>;
  readonly append: (noteId: string, caption: MeetingCaption) => Promise<void>;
}

interface Piece extends SoundSlice {
  readonly noteId: string;
}

export function createMeetingRecorder({ transcribe, append }: MeetingRecorderTools) {
  let sound: SoundRecording | undefined;
  let state: MeetingRecording | undefined;
  /** What could not be written down so far. It is kept in memory until its note is finished. */
  const unwritten = new Set<Piece>();
  let trouble = '';
  /** Why some of the sound will never be in the note. */
  let loss: string | undefined;
  const inTurn = createSequence();
  let stopWatching: (() => void) | undefined;

  /** False when it failed. */
  async function tryToWrite(piece: Piece): Promise<boolean> {
    const { noteId, bytes, from } = piece;
    try {
      const text = (await transcribe(noteId, bytes)).trim();
      const capturedAt = new Date(from).toISOString();
      if (text) await append(noteId, { speaker: MEETING_SOUND, text, capturedAt });
      unwritten.delete(piece);
      if (state) state = { noteId: state.noteId, ended: state.ended };
      return true;
    } catch (error) {
      trouble = (error instanceof Error && error.message) || 'Meeting audio transcription paused.';
      if (state) state = { ...state, error: trouble };
      return false;
    }
  }

  /**
   * Tries again what could not be written down. What fails right after something else was written down would
   * fail again, and must not hold up the rest.
   */
  async function writeUnwritten(isWorking: boolean): Promise<void> {
    for (const piece of [...unwritten]) {
      if (await tryToWrite(piece)) isWorking = true;
      else {
        unwritten.delete(piece);
        if (isWorking) loss = trouble;
        else unwritten.add(piece);
        return;
      }
    }
  }

  function writeDown(piece: Piece): void {
    void inTurn(async () => {
      if (await tryToWrite(piece)) await writeUnwritten(true);
      else unwritten.add(piece);
    });
  }

  const written = (): WrittenSound =>
    unwritten.size > 0 ? { error: trouble, canTryAgain: true } : { ...(loss && { error: loss }) };

  async function stop(): Promise<WrittenSound> {
    stopWatching?.();
    stopWatching = undefined;
    await sound?.stop();
    sound = undefined;
    await inTurn(() => {});
    state = undefined;
    return written();
  }

  return Object.freeze({
    get state() {
      return state;
    },
    /**
     * Begins to record a meeting, one at a time; false when the page shows it no more. `asker` is the page in
     * which the person sees that it is recorded, and can end it.
     */
    async start(view: PageView, meetingUrl: string, noteId: string, asker: PageView): Promise<boolean> {
      await stop();
      unwritten.clear();
      loss = undefined;
      const isLeft = (url: string) => meetingOf(url) !== meetingOf(meetingUrl);
      if (isLeft(view.state.url)) return false;
      sound = view.recordSound({ sliceMs: PIECE_MS, slice: (piece) => writeDown({ ...piece, noteId }) });
      state = { noteId, ended: false };
      const end = () => {
        if (state) state = { ...state, ended: true };
        void sound?.stop();
      };
      const timer = setTimeout(end, LONGEST_MS).unref();
      // What the tab plays from then on is none of the meeting, and may be another one.
      const follow = ({ mainFrame, url }: { readonly mainFrame: boolean; readonly url: string }) => {
        if (mainFrame && isLeft(url)) end();
      };
      const offs = [
        view.on('closed', end),
        view.on('committed', follow),
        view.on('navigated-in-page', follow),
        asker.on('closed', stop),
        asker.on('navigation-started', ({ mainFrame, inPage }) => {
          if (mainFrame && !inPage) void stop();
        }),
      ];
      stopWatching = () => {
        clearTimeout(timer);
        for (const off of offs) off();
      };
      return true;
    },
    stop,
    forget(noteId: string): void {
      for (const piece of unwritten) if (piece.noteId === noteId) unwritten.delete(piece);
    },
    tryAgain: (): Promise<WrittenSound> => inTurn(() => writeUnwritten(false)).then(written),
  });
}
