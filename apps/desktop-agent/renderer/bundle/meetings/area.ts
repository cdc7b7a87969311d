import type { MeetingsContract } from '../../contracts/meetings/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const meetingsArea: BundleArea<MeetingsContract> = {
  features: {
    meetingNotes: stub,
    meetingNotesFeature: stub,
    meetingNotesPanel: stub,
  },
};
