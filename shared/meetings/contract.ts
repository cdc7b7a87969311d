import type { AreaContract, Done, Ok } from '../contracts/area-contract.ts';
import type { MeetingCaption, MeetingNote } from './note.ts';

export interface MeetingsContract extends AreaContract {
  methods: {
    /** Whether somebody is in a call in that tab, or in the one on screen. */
    inspectMeeting(pageId: string): MeetingInspection;
    /** Checks that the tab's sound may be recorded, and has it show its captions. */
    prepareMeetingAudio(pageId: string): Done & { readonly error?: string };
    /** Records the tab while it shows that meeting, and adds what is said to the note piece by piece. */
    recordMeetingAudio(
      pageId: string,
      noteId: string,
      meetingUrl: string,
    ): Done & { readonly error?: string };
    /** Answers once everything that was said is in the note, or can't be written down now. */
    stopMeetingAudio(): Done & WrittenSound;
    /** Tries again to write down what the last recording has left. */
    writeMeetingAudioAgain(): Done & WrittenSound;
    /** Drops the sound that the note's recording has left. */
    forgetMeetingAudio(noteId: string): Done;
    /** The captions on the meeting's page. None once the recording is over. */
    captureMeetingCaptions(pageId: string): Done & {
      readonly error?: string;
      readonly captions?: readonly MeetingCaption[];
      readonly url?: string;
      readonly title?: string;
    };
  };
  routes: {
    'GET /api/meeting-notes?': { result: Ok<{ notes: readonly MeetingNote[] }> };
    'POST /api/meeting-notes': {
      body: { title: string; role: string; meetingUrl: string };
      result: Ok<{ note: MeetingNote }>;
    };
    'POST /api/meeting-notes/:id/captions': {
      body: { captions: readonly MeetingCaption[] };
      result: Ok<{ note: MeetingNote }>;
    };
    'POST /api/meeting-notes/:id/finish': { body: { failed?: boolean }; result: Ok<{ note: MeetingNote }> };
    'DELETE /api/meeting-notes/:id': { result: Ok<{ removed: MeetingNote }> };
  };
}

export interface WrittenSound {
  /** Why some of the sound is missing in the note. */
  readonly error?: string;
  /** It is kept for now. */
  readonly canTryAgain?: boolean;
}

export interface MeetingInspection extends Done {
  readonly inMeeting: boolean;
  readonly id?: string;
  readonly url?: string;
  readonly title?: string;
  /** How the recording under way stands. */
  readonly recording?: MeetingRecording;
}

export interface MeetingRecording {
  readonly noteId: string;
  /** The tab is gone or has left the meeting, or the time is up. */
  readonly ended: boolean;
  /** Why the last piece could not be written down. */
  readonly error?: string;
}
