import type { MeetingsContract } from '../../contracts/meetings/contract.ts';
import { type BundleArea, whenFirstShown } from '../core/bundle-area.tsx';
import { useObservableStore } from '../core/observable-store.ts';
import { meetingNotes } from './meeting-notes.ts';
import { MeetingNotesPanel, MeetingNotesSign } from './meeting-notes-panel.tsx';

export const meetingsArea: BundleArea<MeetingsContract> = {
  features: { meetingNotes: () => meetingNotes },
  islands: {
    'meeting-sign': whenFirstShown(MeetingNotesSign, () => {
      const { activeId, offer, unwritten } = useObservableStore(meetingNotes);
      return activeId !== '' || offer !== null || unwritten.length > 0;
    }),
    'meeting-notes': whenFirstShown(MeetingNotesPanel, () => useObservableStore(meetingNotes).isOpen),
  },
};
