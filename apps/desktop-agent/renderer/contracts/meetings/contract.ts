import type { PendingFeature } from '../pending.ts';

/** Meeting notes. */
export interface MeetingsContract {
  features: {
    meetingNotes: PendingFeature;
    meetingNotesFeature: PendingFeature;
    meetingNotesPanel: PendingFeature;
  };
}
