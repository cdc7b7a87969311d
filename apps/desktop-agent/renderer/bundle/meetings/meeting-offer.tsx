import { BRAND_NAME } from '#shared/brand-config.ts';
import { ActionButtons } from '../core/controls/action-buttons.tsx';
import { Popover } from '../core/popover/popover.tsx';
import { meetingNotes, type UnwrittenSound } from './meeting-notes.ts';

/**
 * The offer to take notes. It comes by itself while the person may be writing in the call, so the keyboard stays there.
 */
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

const unwritten = (title: string) =>
  `Some of ${title ? `“${title}”` : 'this meeting'} is not written down yet`;

/** Comes by itself, too. Only its buttons end it: without an answer the recording is kept. */
export function UnwrittenSoundPopover(sound: UnwrittenSound) {
  return (
    <Popover
      open
      anchor="browser-more-actions"
      placement="bottom-end"
      opensItself="unasked"
      role="dialog"
      aria-label={unwritten(sound.title)}
      className="meeting-offer"
    >
      <UnwrittenSoundQuestion {...sound} />
    </Popover>
  );
}

export function UnwrittenSoundQuestion({ title, reason, answer }: UnwrittenSound) {
  return (
    <>
      <div role="alert">
        <strong>{unwritten(title)}</strong>
        <p>{reason} You can try again with the same recording, or finish the notes without it.</p>
      </div>
      <ActionButtons
        className="ui-actions"
        secondary={{ label: 'Finish without it', onClick: () => answer(false) }}
        primary={{ label: 'Try again', onClick: () => answer(true) }}
      />
    </>
  );
}
