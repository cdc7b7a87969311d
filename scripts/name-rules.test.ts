import { expect, test } from 'vitest';

import { findUnknownNames } from './name-rules.ts';

const PAGE = 'apps/desktop-agent/renderer/';

test('names that nothing answers to are told of', () => {
  const card = (id: string, name: string) =>
    `document.getElementById('${id}'); <p className="card ui-${name}" />;`;
  const sources = new Map([
    [
      'shared/notes/contract.ts',
      "    'GET /api/notes': { result: Done };\n    'POST /api/notes/new': { result: Done };",
    ],
    [
      'apps/desktop-agent/src/notes/area.ts',
      "async 'GET /api/notes'(request, reply) { queryOf(request).get('day'); queryOf(request).get('dya'); }",
    ],
    ['services/hosted/notes.ts', "'GET /notes/v1/all': all, 'GET /notes/v1/one/*': one"],
    [
      'apps/desktop-agent/src/notes/hosted.ts',
      `ask('/notes/v1/all', '/notes/v1/one/2', \`/notes/v1/\${name}\`, '/other/v1/all', '/notes/v1/every');`,
    ],
    [
      'apps/desktop-agent/host/notes/note.in-page.ts',
      "import type { A } from './a.ts';\nexport const CHANNELS = {};\nconst LONGEST = 9;\nexport const note = (channels: typeof CHANNELS) => LONGEST;",
    ],
    [
      'apps/desktop-agent/host/notes/notes.ts',
      "  readonly profileMember: ProfileMember;\nevents.pushToAll('orvan-notes:gone');",
    ],
    ['apps/desktop-agent/host/notes/area.ts', 'profileMembers: []'],
    ['shared/bridge/host-events.ts', "  'orvan-notes:new': 'newNote',\n  'orvan-notes:gone': 'noteGone',\n"],
    [
      'shared/notes/reasons.ts',
      `const reason = ['note_full', \`note_\${state}\`];\nif (reason === 'note_full' || reason === 'note_gone' || reason === 'notes_ful') drop();`,
    ],
    [
      'shared/notes/codes.ts',
      "fail('NOTE_REMOVED'); fail('NOTE_REMOVED'); fail('NOTE_REMOVDE'); fail('notes-removed'); const said = {\n  note_fulk: 1 };\nconst told = 'Say so. The other way is write_noet.';",
    ],
    [
      'apps/desktop-agent/src/notes/notes.ts',
      `function reopenNotes() {}
function closeNotes() {}
export function create(given) {
  const { noteColour, noteColuor } = membersOf(given);
  if (noteColuor || given.noteRemindre) closeNotes(noteColour);
  return { reopenNotes, closeNotes };
}`,
    ],
    [
      'shared/processes/messages.ts',
      "  'orvan-notes:gone': 'orvan-notes:gone-result',\n  'orvan-notes:count': 'orvan-notes:count-result',\n  'orvan-notes:read': 'caller',",
    ],
    [
      'shared/bridge/host-methods.ts',
      "  countNotes: { channel: 'orvan-notes:gone', internal: true },\n  shareNote: {\n    channel: 'orvan-notes:share',\n    internal: true,\n  },",
    ],
    [
      'shared/turns/action-definitions.ts',
      "  write_note: plannable('Write', 'local', { effect: 'read' }),\n  open_note: plannable('Open', 'local', {\n    surfaces: AUTO_BROWSE,\n  }),\n  send_note: internal('Send', 'local', {\n    approval: 'always',\n  }),",
    ],
    [
      'services/hosted/ai/guides/notes.ts',
      "const told = 'Write a note. noteColour: its colour; noteSize: its size.';",
    ],
    ['shared/notes/skills.json', '    "action": "write_note",\n    "action": "write_notes"'],
    ['apps/desktop-agent/src/notes/executors.ts', '  return {\n    async write_note({ parameters }) {} };'],
    [
      `${PAGE}controller/notes/area.ts`,
      "  parts: {\n    notePad: createPad,\n    noteKeys: createKeys,\n  },\n  atStart: ['notePad'],",
    ],
    ['shared/notes/note.ts', 'export interface Note { noteColour: string; noteReminder: string }'],
    [`${PAGE}public/index.html`, '<div id="notes" class="ui-card" data-note="1" data-island="crad"></div>'],
    [
      `${PAGE}public/styles/a.css`,
      '.ui-card { --gap: 1px; margin: var(--gap) var(--gapp, 0); }\n.crad.is-new { animation: trun 1s; }\n[data-note] [data-noet] { top: 0; }',
    ],
    [
      `${PAGE}bundle/right.tsx`,
      `${card('notes', 'card')} const name = \`is-\${tone}\`; load(\`?day=\${day}\`); host.onNewNote?.(show);`,
    ],
    [
      `${PAGE}bundle/wrong.tsx`,
      `${card('note', 'crad')} document.querySelector('.carde'); new Event('note:gone');`,
    ],
  ]);
  expect(findUnknownNames(sources)).toEqual([
    'apps/desktop-agent/host/notes/note.in-page.ts uses "LONGEST" in a function that goes into the page without it.',
    'shared/notes/contract.ts promises "POST /api/notes/new", which no area of the runtime serves.',
    'apps/desktop-agent/src/notes/hosted.ts asks "/notes/v1/every", which no hosted service answers.',
    'apps/desktop-agent/src/notes/area.ts reads "dya" of a query, which no page sends.',
    `${PAGE}bundle/wrong.tsx uses "note", which stands nowhere else.`,
    `${PAGE}public/styles/a.css uses "crad", which stands nowhere else.`,
    `${PAGE}bundle/wrong.tsx uses "carde", which stands nowhere else.`,
    `${PAGE}public/styles/a.css uses "noet", which stands nowhere else.`,
    `${PAGE}public/styles/a.css uses "--gapp", which stands nowhere else.`,
    `${PAGE}public/styles/a.css uses "trun", which stands nowhere else.`,
    `${PAGE}bundle/wrong.tsx uses "ui-crad", which stands nowhere else.`,
    'apps/desktop-agent/host/notes/area.ts leaves out a `profileMember` of its 1.',
    'shared/bridge/host-events.ts promises the event "newNote", which the host never pushes.',
    'shared/bridge/host-events.ts promises the event "noteGone", which no page hears.',
    'shared/processes/messages.ts promises "orvan-notes:count", to which the host never answers.',
    'shared/bridge/host-methods.ts promises "shareNote", to which the host never answers.',
    'shared/turns/action-definitions.ts promises "send_note", which no area of the runtime carries out.',
    'apps/desktop-agent/src/notes/notes.ts hands out "reopenNotes", which nobody takes.',
    `${PAGE}controller/notes/area.ts has the part "noteKeys", which nobody asks for. If it listens: atStart.`,
    `${PAGE}bundle/wrong.tsx has an event "note:gone" to itself.`,
    'shared/notes/reasons.ts waits for "notes_ful", which nobody says. If others do: OF_OTHERS.',
    'shared/notes/skills.json waits for "write_notes", which nobody says. If others do: OF_OTHERS.',
    'shared/notes/reasons.ts says "notes_ful", others "note_full". If both are right: LOOK_ALIKES.',
    'shared/notes/codes.ts says "note_fulk", others "note_full". If both are right: LOOK_ALIKES.',
    'shared/notes/codes.ts says "NOTE_REMOVDE", others "NOTE_REMOVED". If both are right: LOOK_ALIKES.',
    'apps/desktop-agent/src/notes/notes.ts says "noteColuor", others "noteColour". If both are right: LOOK_ALIKES.',
    'shared/notes/codes.ts says "write_noet", others "write_note". If both are right: LOOK_ALIKES.',
    'apps/desktop-agent/src/notes/notes.ts says "noteRemindre", others "noteReminder". If both are right: LOOK_ALIKES.',
    `${PAGE}bundle/wrong.tsx says "ui-crad", others "ui-card". If both are right: LOOK_ALIKES.`,
    'services/hosted/ai/guides/notes.ts tells a model of "noteSize", which nobody takes.',
  ]);
});
