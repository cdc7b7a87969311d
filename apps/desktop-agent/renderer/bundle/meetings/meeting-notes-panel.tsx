import { Check, X } from 'lucide-preact';
import { useState } from 'preact/hooks';
import type { MeetingCaption, MeetingNote } from '#shared/meetings/note.ts';
import { Button } from '../core/controls/button.tsx';
import { classNames } from '../core/controls/class-names.ts';
import { useObservableStore } from '../core/observable-store.ts';
import { Modal } from '../settings/contract.ts';
import { meetingNotes } from './meeting-notes.ts';
import { MeetingOffer, UnwrittenSoundPopover, UnwrittenSoundQuestion } from './meeting-offer.tsx';
import './meetings.css';

const PROMISES = [
  'Recording starts only after you approve',
  'Raw audio is deleted after transcription',
  'Notes are stored locally on this device',
];

/** The notes of meetings. They lie over the meeting, which goes on behind them. */
export function MeetingNotesPanel() {
  const {
    isOpen,
    notes,
    selectedId,
    activeId,
    activeElsewhereId,
    isFinishing,
    summingUp,
    status,
    agent,
    unwritten,
  } = useObservableStore(meetingNotes);
  if (!isOpen) return null;
  const selected = notes.find(({ id }) => id === selectedId);
  return (
    <Modal label="Meeting notes" onClose={meetingNotes.close}>
      <div className="meeting-notes">
        <header>
          <small>Saved only on this device</small>
          <h2>Meeting notes {agent.label && <span className="pill">{agent.label}</span>}</h2>
          <p>Turn a Google Meet into a summary, action items, and a searchable transcript.</p>
          <ul aria-label="How meeting data is handled">
            {PROMISES.map((promise) => (
              <li key={promise}>
                <Check size={14} aria-hidden="true" /> {promise}
              </li>
            ))}
          </ul>
          <button
            type="button"
            className="ui-icon-button"
            aria-label="Close meeting notes"
            onClick={meetingNotes.close}
          >
            <X size={16} aria-hidden="true" />
          </button>
        </header>
        {!agent.enabled && agent.message && <p role="status">{agent.message}</p>}
        {unwritten.slice(0, 1).map((sound) => (
          <section key={sound.noteId} className="ui-card" aria-label="Recording that is not written down">
            <UnwrittenSoundQuestion {...sound} />
          </section>
        ))}
        {(agent.enabled || activeId) && (
          <section className="ui-card meeting-capture" aria-label="Meeting recording">
            <div>
              <strong>{activeId ? 'Taking notes' : 'Start a recording'}</strong>
              {!activeId && (
                <ol aria-label="How to start meeting notes">
                  <li>Open a Google Meet</li>
                  <li>Approve recording</li>
                </ol>
              )}
              <p role="status">{status}</p>
            </div>
            {activeId ? (
              <Button type="button" variant="primary" disabled={isFinishing} onClick={meetingNotes.stop}>
                Finish & save
              </Button>
            ) : (
              <Button type="button" variant="primary" onClick={meetingNotes.start}>
                Start recording
              </Button>
            )}
          </section>
        )}
        {notes.length === 0 ? (
          <div className="meeting-notes-empty">
            <strong>No meeting notes yet</strong>
            <p>Join a supported meeting and approve audio capture to begin.</p>
          </div>
        ) : (
          <div className="meeting-notes-columns">
            <nav aria-label="Saved meeting notes">
              {notes.map((note) => (
                <button
                  key={note.id}
                  type="button"
                  className={classNames('ui-menu-item', note.id === selectedId && 'is-active')}
                  aria-current={note.id === selectedId ? 'true' : undefined}
                  onClick={() => meetingNotes.select(note.id)}
                >
                  <strong dir="auto">{note.title}</strong>
                  <small>
                    {new Date(note.startedAt).toLocaleString(undefined, {
                      month: 'short',
                      day: 'numeric',
                      hour: 'numeric',
                      minute: '2-digit',
                    })}
                  </small>
                </button>
              ))}
            </nav>
            {selected ? (
              <Detail
                key={selected.id}
                note={selected}
                isActive={[activeId, activeElsewhereId].includes(selected.id)}
                isSummingUp={summingUp.includes(selected.id)}
                isAskedAbout={unwritten.some(({ noteId }) => noteId === selected.id)}
              />
            ) : (
              <div className="meeting-notes-empty">
                <strong>No meeting selected</strong>
                <p>Your locally saved meeting notes will appear here.</p>
              </div>
            )}
          </div>
        )}
      </div>
    </Modal>
  );
}

/** What concerns the person while they are elsewhere. The open panel has it all itself. */
export function MeetingNotesSign() {
  const { isOpen, activeId, offer, unwritten } = useObservableStore(meetingNotes);
  const [sound] = unwritten;
  return (
    <>
      {activeId && <RecordingSign />}
      {!isOpen && sound && <UnwrittenSoundPopover key={sound.noteId} {...sound} />}
      {!isOpen && !sound && !activeId && offer && <MeetingOffer />}
    </>
  );
}

/** Stands above every page for as long as somebody is recorded, and leads to the panel. */
function RecordingSign() {
  const { hasTrouble } = useObservableStore(meetingNotes);
  return (
    <Button
      type="button"
      variant="tab"
      size="compact"
      className="meeting-sign"
      title="Recording this meeting · Open the notes"
      onClick={meetingNotes.open}
    >
      {hasTrouble ? 'Notes need attention' : 'Taking notes'}
    </Button>
  );
}

const SUMMARY_TROUBLE: { readonly [Status in NonNullable<MeetingNote['summaryStatus']>]?: string } = {
  failed: 'Your transcript is saved locally. The AI summary could not be generated.',
  pending: 'Your transcript is saved locally. The summary is not ready.',
};

function Detail(props: {
  readonly note: MeetingNote;
  readonly isActive: boolean;
  readonly isSummingUp: boolean;
  /** The summary waits for the person's answer. */
  readonly isAskedAbout: boolean;
}) {
  const { note, isActive, isSummingUp, isAskedAbout } = props;
  const { id, title, startedAt, endedAt, summaryStatus = 'skipped', sections, transcript } = note;
  const isAtRest = !isActive && !isSummingUp;
  const isCutOff = !endedAt || summaryStatus === 'pending';
  const hasFailed = summaryStatus === 'failed';
  const trouble = isSummingUp ? !isAskedAbout && 'Writing the summary…' : SUMMARY_TROUBLE[summaryStatus];
  const nothing =
    transcript.length > 0 ? 'No matching point captured yet.' : 'No transcribed discussion captured.';
  return (
    <article aria-label={title}>
      <header>
        <div>
          <h3>{title}</h3>
          <small>
            {new Date(startedAt).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' })}
            {(endedAt || !isSummingUp) && captureLabel(note, isActive)}
          </small>
        </div>
        {isAtRest && (isCutOff || hasFailed) && (
          <Button type="button" size="compact" onClick={() => meetingNotes.finishAgain(id)}>
            {hasFailed ? 'Try again' : 'Finish & save'}
          </Button>
        )}
        {isAtRest && (
          <Button
            type="button"
            size="compact"
            variant="quiet"
            aria-label="Delete meeting notes"
            onClick={() => meetingNotes.remove(id)}
          >
            Delete
          </Button>
        )}
      </header>
      {trouble && <p role="status">{trouble}</p>}
      {sections.map((section) => (
        <section key={section.title}>
          <h4>{section.title}</h4>
          <ul>
            {section.items.length > 0
              ? section.items.map((item) => <li key={item}>{item}</li>)
              : [<li key="nothing">{nothing}</li>]}
          </ul>
        </section>
      ))}
      <Transcript transcript={transcript} isOver={Boolean(endedAt)} />
    </article>
  );
}

interface TranscriptProps {
  readonly transcript: readonly MeetingCaption[];
  readonly isOver: boolean;
}

function Transcript({ transcript, isOver }: TranscriptProps) {
  const [search, setSearch] = useState('');
  const query = search.trim().toLowerCase();
  const shown = transcript.filter(({ speaker, text }) => `${speaker} ${text}`.toLowerCase().includes(query));
  return (
    <section className="meeting-transcript">
      <div className="meeting-transcript-bar">
        <h4>Raw transcript</h4>
        {transcript.length > 0 && (
          <input
            type="search"
            className="ui-field"
            aria-label="Search transcript"
            placeholder="Search transcript"
            value={search}
            onInput={({ currentTarget }) => setSearch(currentTarget.value)}
          />
        )}
      </div>
      {transcript.length === 0 && (
        <p>
          {isOver
            ? 'No speech or captions were noticed in this meeting.'
            : 'Approved meeting audio or available captions will appear here.'}
        </p>
      )}
      {transcript.length > 0 && shown.length === 0 && <p role="status">Nobody said that.</p>}
      <ol>
        {shown.map(({ speaker, text, capturedAt }) => (
          <li key={`${capturedAt} ${text}`}>
            <strong>{speaker}</strong> {text}
          </li>
        ))}
      </ol>
    </section>
  );
}

function captureLabel({ startedAt, endedAt }: MeetingNote, isActive: boolean): string {
  if (!endedAt) return isActive ? ' · Capturing' : ' · Recording interrupted';
  const minutes = Math.round((Date.parse(endedAt) - Date.parse(startedAt)) / 60_000);
  return ` · ${Math.max(1, minutes)} min`;
}
