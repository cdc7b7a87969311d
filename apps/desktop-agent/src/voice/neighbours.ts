// What voice needs of other areas. `area.ts` joins each; a `no…` stands in until that area offers it.

/** The meeting notes, which record through the same transcription. */
export interface MeetingNotes {
  /** Undefined when there is no such note. */
  findMeetingNote(id: string): Promise<RecordedMeeting | undefined>;
  /** The meeting then costs nothing and gets no summary. */
  markMeetingNoteFailed(id: string): Promise<unknown>;
}

export interface RecordedMeeting {
  readonly startedAt: string;
  readonly endedAt: string | null;
}

export const noMeetingNotes: MeetingNotes = Object.freeze({
  findMeetingNote: async () => undefined,
  markMeetingNoteFailed: async () => {},
});
