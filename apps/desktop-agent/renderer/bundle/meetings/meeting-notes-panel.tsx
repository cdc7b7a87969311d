import { Check, X } from 'lucide-preact';
import type { MeetingNote } from '#shared/meetings/note.ts';
import { Button } from '../core/controls/button.tsx';
import { classNames } from '../core/controls/class-names.ts';
import { useObservableStore } from '../core/observable-store.ts';
import { Modal } from '../settings/contract.ts';
import { meetingNotes } from './meeting-notes.ts';
import './meetings.css';

const PROMISES = [
  'Recording starts only after you approve',
  'Raw audio is deleted after transcription',
  'Notes are stored locally on this device',
];

/** Over the meeting, which goes on behind it. */
export function MeetingNotesPanel() {
  const { isOpen, notes, selectedId, activeId, status, agent } = useObservableStore(meetingNotes);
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
          <Button type="button" variant="quiet" aria-label="Close meeting notes" onClick={meetingNotes.close}>
            <X size={16} aria-hidden="true" />
          </Button>
        </header>
        {!agent.enabled && agent.message && <p role="status">{agent.message}</p>}
        {(agent.enabled || activeId) && (
          <section className="ui-card meeting-capture" aria-label="Meeting recording">
            <strong>{activeId ? 'Taking notes' : 'Start a recording'}</strong>
            <ol aria-label="How to start meeting notes">
              <li>Open a Google Meet</li>
              <li>Approve recording</li>
            </ol>
            <p role="status">{status}</p>
            {activeId ? (
              <Button type="button" variant="primary" onClick={meetingNotes.stop}>
                Finish & save
              </Button>
            ) : (
              <Button type="button" variant="primary" onClick={meetingNotes.start}>
                Start recording
              </Button>
            )}
          </section>
        )}
        <div className="meeting-notes-columns">
          <nav aria-label="Saved meeting notes">
            {notes.map((note) => (
              <button
                key={note.id}
                type="button"
                className={classNames('ui-menu-item', note.id === selectedId && 'is-active')}
                onClick={() => meetingNotes.select(note.id)}
              >
                <strong>{note.title}</strong>
                <small>
                  {new Date(note.startedAt).toLocaleDateString(undefined, { month: 'short', day: 'numeric' })}
                </small>
              </button>
            ))}
            {notes.length === 0 && (
              <p>
                <strong>No meeting notes yet</strong>
                <br />
                Join a supported meeting and approve audio capture to begin.
              </p>
            )}
          </nav>
          {selected ? (
            <Detail key={selected.id} note={selected} isActive={selected.id === activeId} />
          ) : (
            <p>
              <strong>No meeting selected</strong>
              <br />
              Your locally saved meeting notes will appear here.
            </p>
          )}
        </div>
      </div>
    </Modal>
  );
}

const SUMMARY_TROUBLE: Readonly<Record<string, string>> = {
  failed: 'Your transcript is saved locally. The AI summary could not be generated.',
  pending: 'Your transcript is saved locally. The summary is not ready.',
};

function Detail({ note, isActive }: { readonly note: MeetingNote; readonly isActive: boolean }) {
  const { id, title, startedAt, endedAt, summaryStatus = '', sections, transcript } = note;
  const isCutOff = !isActive && (!endedAt || summaryStatus === 'pending');
  const trouble = SUMMARY_TROUBLE[summaryStatus];
  const nothing =
    transcript.length > 0 ? 'No matching point captured yet.' : 'No transcribed discussion captured.';
  return (
    <article aria-label={title}>
      <header>
        <h3>{title}</h3>
        <small>
          {new Date(startedAt).toLocaleString()}
          {captureLabel(note, isActive)}
        </small>
        {isCutOff && (
          <Button type="button" size="compact" onClick={() => meetingNotes.finishInterrupted(id)}>
            Finish & save
          </Button>
        )}
        {!isActive && (
          <Button
            type="button"
            size="compact"
            variant="danger"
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
          <strong>{section.title}</strong>
          <ul>
            {section.items.length > 0
              ? section.items.map((item) => <li key={item}>{item}</li>)
              : [<li key="nothing">{nothing}</li>]}
          </ul>
        </section>
      ))}
      <h4>Raw transcript</h4>
      {transcript.length === 0 && <p>Approved meeting audio or available captions will appear here.</p>}
      <ol>
        {transcript.map(({ speaker, text, capturedAt }) => (
          <li key={`${capturedAt} ${text}`}>
            <strong>{speaker}</strong> {text}
          </li>
        ))}
      </ol>
    </article>
  );
}

function captureLabel({ startedAt, endedAt }: MeetingNote, isActive: boolean): string {
  if (!endedAt) return isActive ? ' · Capturing' : ' · Recording interrupted';
  const minutes = Math.round((Date.parse(endedAt) - Date.parse(startedAt)) / 60_000);
  return ` · ${Math.max(1, minutes)} min`;
}
