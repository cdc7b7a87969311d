import { BRAND_NAME } from '#shared/brand-config.ts';
import { ActionButtons } from '../core/controls/action-buttons.tsx';
import { Popover } from '../core/popover/popover.tsx';
import { meetingNotes } from './meeting-notes.ts';

/** It comes by itself while the person may be writing in the call, so the keyboard stays there. */
export function MeetingOffer() {
  return (
    <Popover
      open
      anchor="browser-more-actions"
      placement="bottom-end"
      opensItself="unasked"
      role="dialog"
      aria-labelledby="meeting-offer-title"
      className="meeting-offer"
      onDismiss={(reason) => reason === 'escape' && void meetingNotes.answerOffer(false)}
    >
      <div role="alert">
        <strong id="meeting-offer-title">Record notes for this meeting?</strong>
        <p>
          With your permission, {BRAND_NAME} will capture only this meeting tab’s audio, transcribe it, and
          discard the raw audio. The transcript and notes stay on this device. Tell everyone and follow your
          organization’s recording policy.
        </p>
      </div>
      <ActionButtons
        className="ui-actions"
        secondary={{ label: 'Not this meeting', onClick: () => void meetingNotes.answerOffer(false) }}
        primary={{ label: 'Record meeting', onClick: () => void meetingNotes.answerOffer(true) }}
      />
    </Popover>
  );
}
