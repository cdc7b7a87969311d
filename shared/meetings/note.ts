/** Who says what was heard, in a transcript. */
export const MEETING_SOUND = 'Meeting audio';

export interface MeetingCaption {
  readonly speaker: string;
  readonly text: string;
  readonly capturedAt: string;
}

export interface MeetingSection {
  readonly title: string;
  readonly items: readonly string[];
}

/** The notes of one meeting: what was said, and once it is over a summary. */
export interface MeetingNote {
  readonly id: string;
  readonly title: string;
  /** For whom the summary is written. */
  readonly role: string;
  readonly meetingUrl: string;
  readonly startedAt: string;
  /** Null while it is being taken. */
  readonly endedAt: string | null;
  readonly transcript: readonly MeetingCaption[];
  readonly summaryStatus?: 'pending' | 'completed' | 'failed' | 'skipped';
  readonly sections: readonly MeetingSection[];
  /** Some of the sound could not be written down, so the meeting costs nothing. */
  readonly billingFailed: boolean;
  readonly createdAt: string;
  readonly updatedAt: string;
}
