// The notes of the profile's meetings, and the summary that each gets once it is over.

import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import {
  type EveryMember,
  isFilledText,
  isOneOf,
  listOf,
  matches,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { cutCaption } from '#shared/meetings/caption-pieces.ts';
import { supportedMeetingPageUrl } from '#shared/meetings/meeting-page.ts';
import type { MeetingCaption, MeetingNote, MeetingSection } from '#shared/meetings/note.ts';
import { oneLine } from '#shared/text/one-line.ts';
import type { BodyOf } from '../runtime/body-readers.ts';
import { addCaptions, readCaption } from './captions.ts';

export type SummarizeMeeting = (meeting: Pick<MeetingNote, 'role' | 'transcript'>) => Promise<unknown>;

interface NotesFile {
  readonly notes: readonly MeetingNote[];
}

const SUMMARY_STATES = ['pending', 'completed', 'failed', 'skipped'] as const;
const EPOCH = new Date(0).toISOString();
const STORE: VersionedStoreOptions<NotesFile> = {
  version: 2,
  holds: 'meetings',
  keepsCopy: true,
  createDefault: () => ({ notes: [] }),
  migrate: ({ notes }) => ({ notes: Array.isArray(notes) ? notes.flatMap(readNote) : notes }),
  validate({ notes }) {
    if (!Array.isArray(notes)) throw new Error('Meeting notes must be an array.');
  },
};

export type MeetingNotes = ReturnType<typeof createMeetingNotes>;

export function createMeetingNotes(rootDir: string, summarize: SummarizeMeeting) {
  const file = join(rootDir, 'data', 'meeting-notes.local.json');
  const finishing = new Map<string, Promise<MeetingNote>>();

  /** Gives the note as it is afterwards. */
  async function change(id: string, edit: (note: MeetingNote) => Partial<MeetingNote>): Promise<MeetingNote> {
    const { notes } = await updateVersionedStore(file, STORE, (store) => {
      find(store.notes, id);
      const updatedAt = new Date().toISOString();
      return {
        notes: store.notes.map((note) => (note.id === id ? { ...note, updatedAt, ...edit(note) } : note)),
      };
    });
    return find(notes, id);
  }

  async function finish(id: string): Promise<MeetingNote> {
    let wasFinished = false;
    const note = await change(id, ({ endedAt, summaryStatus, updatedAt }) => {
      // A summary that failed, or that the runtime's end has interrupted, is made now.
      wasFinished = endedAt !== null && summaryStatus !== 'pending' && summaryStatus !== 'failed';
      return wasFinished
        ? { updatedAt }
        : { endedAt: endedAt ?? new Date().toISOString(), summaryStatus: 'pending' };
    });
    if (wasFinished) return note;
    if (note.transcript.length === 0) return change(id, () => ({ summaryStatus: 'skipped', sections: [] }));
    const sections = await summarize(note).then(readSections, () => []);
    return change(id, () => ({ sections, summaryStatus: sections.length > 0 ? 'completed' : 'failed' }));
  }

  return Object.freeze({
    async listMeetingNotes(): Promise<MeetingNote[]> {
      const { notes } = await readVersionedStore(file, STORE);
      return notes.toSorted((one, other) => (one.startedAt < other.startedAt ? 1 : -1));
    },

    async findMeetingNote(id: string): Promise<MeetingNote | undefined> {
      return (await readVersionedStore(file, STORE)).notes.find((note) => note.id === id);
    },

    async createMeetingNote(input: BodyOf<'POST /api/meeting-notes'>): Promise<MeetingNote> {
      const meetingUrl = textOf(input.meetingUrl).trim();
      if (!supportedMeetingPageUrl(meetingUrl)) {
        throw new Error('Meeting notes require an active supported meeting URL.');
      }
      const now = new Date().toISOString();
      const note: MeetingNote = {
        id: `meeting-${randomUUID()}`,
        ...titleAndRole(input),
        meetingUrl,
        startedAt: now,
        endedAt: null,
        transcript: [],
        sections: [],
        billingFailed: false,
        createdAt: now,
        updatedAt: now,
      };
      await updateVersionedStore(file, STORE, ({ notes }) => ({ notes: [...notes, note] }));
      return note;
    },

    appendMeetingCaptions: (id: string, captions: unknown) =>
      change(id, ({ endedAt, transcript }) => {
        if (endedAt) throw new Error('This meeting note is already complete.');
        const added = listOf(captions as Unread<readonly MeetingCaption[]>)
          .map(membersOf)
          .flatMap(readCaption);
        return { transcript: addCaptions(transcript, added) };
      }),

    /** Finishes a note with its summary. Who comes while that is made gets the same one. */
    finishMeetingNote(id: string): Promise<MeetingNote> {
      const running = finishing.get(id) ?? finish(id).finally(() => finishing.delete(id));
      finishing.set(id, running);
      return running;
    },

    markMeetingNoteFailed: (id: string) => change(id, () => ({ billingFailed: true })),

    async deleteMeetingNote(id: string): Promise<MeetingNote> {
      let removed: MeetingNote | undefined;
      await updateVersionedStore(file, STORE, ({ notes }) => {
        removed = find(notes, id);
        return { notes: notes.filter((note) => note.id !== id) };
      });
      return removed as MeetingNote;
    },
  });
}

function find(notes: readonly MeetingNote[], id: string): MeetingNote {
  const note = notes.find((one) => one.id === id);
  if (!note) throw new Error('Meeting note was not found.');
  return note;
}

function titleAndRole({ title, role }: UnreadMembers<Pick<MeetingNote, 'title' | 'role'>>) {
  const name = textOf(role).trim().toLowerCase();
  return {
    title: oneLine(title, 160) || 'Meeting notes',
    role: matches(name, /^[a-z][a-z\d_-]{0,39}$/) ? name : 'general',
  };
}

/** The sections of a summary. None at all when one of them is not as it should be. */
function readSections(summary: unknown): MeetingSection[] {
  const { sections: named } = membersOf(summary as Unread<Pick<MeetingNote, 'sections'>>);
  const sections = listOf((Array.isArray(summary) ? summary : named) as typeof named).map(membersOf);
  const isValid =
    sections.length <= 8 &&
    sections.every(
      ({ title, items }) =>
        isFilledText(title, 100) &&
        Array.isArray(items) &&
        items.length <= 30 &&
        items.every((item) => typeof item === 'string' && item.length <= 10_000),
    );
  return isValid ? sections.map(({ title, items }) => ({ title, items }) as MeetingSection) : [];
}

function readNote(value: unknown): MeetingNote[] {
  const note = membersOf(value as Unread<MeetingNote>);
  if (!isFilledText(note.id)) return [];
  const startedAt = textOf(note.startedAt) || EPOCH;
  const endedAt = textOf(note.endedAt) || null;
  return [
    {
      id: note.id,
      ...titleAndRole(note),
      meetingUrl: textOf(note.meetingUrl),
      startedAt,
      endedAt,
      transcript: listOf(note.transcript).map(membersOf).flatMap(readCaption).flatMap(cutCaption),
      summaryStatus: isOneOf(note.summaryStatus, SUMMARY_STATES)
        ? note.summaryStatus
        : endedAt
          ? 'skipped'
          : undefined,
      sections: readSections(note.sections),
      billingFailed: note.billingFailed === true,
      createdAt: textOf(note.createdAt) || startedAt,
      updatedAt: textOf(note.updatedAt) || endedAt || startedAt,
    } satisfies EveryMember<MeetingNote>,
  ];
}
