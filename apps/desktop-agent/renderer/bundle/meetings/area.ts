import type { MeetingsContract } from '../../contracts/meetings/contract.ts';
import { type BundleArea, whenFirstShown } from '../core/bundle-area.tsx';
import { useObservableStore } from '../core/observable-store.ts';
import { meetingNotes } from './meeting-notes.ts';
import { MeetingNotesPanel } from './meeting-notes-panel.tsx';

export const meetingsArea: BundleArea<MeetingsContract> = {
  features: { meetingNotes: () => meetingNotes },
  islands: {
    'meeting-notes': whenFirstShown(MeetingNotesPanel, () => useObservableStore(meetingNotes).isOpen),
  },
};
