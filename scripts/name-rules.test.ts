import { expect, test } from 'vitest';

import { findUnknownNames } from './name-rules.ts';

const PAGE = 'apps/desktop-agent/renderer/';

test('names that nothing answers to are told of, each in its kind', () => {
  const card = (id: string, name: string, route: string) =>
    `document.getElementById('${id}'); <p className="card ui-${name}" />; api('${route}')`;
  const sources = new Map([
    [
      'shared/notes/contract.ts',
      "    'GET /api/notes': { result: Done };\n    'POST /api/notes/new': { result: Done };",
    ],
    ['apps/desktop-agent/src/notes/area.ts', "async 'GET /api/notes'(_request, reply) {}"],
    [`${PAGE}public/index.html`, '<div id="notes" class="ui-card"></div>'],
    [`${PAGE}public/styles/a.css`, '.ui-card { --gap: 1px; margin: var(--gap) var(--gapp); }'],
    [`${PAGE}bundle/right.tsx`, card('notes', 'card', 'GET /api/notes')],
    [`${PAGE}bundle/wrong.tsx`, card('note', 'crad', 'GET /api/notes')],
  ]);
  expect(findUnknownNames(sources)).toEqual([
    'shared/notes/contract.ts promises "POST /api/notes/new", which no area of the runtime serves.',
    `${PAGE}bundle/wrong.tsx uses the id "note", which no element has.`,
    `${PAGE}public/styles/a.css uses --gapp, which nothing sets.`,
    `${PAGE}bundle/wrong.tsx uses the class "ui-crad", which has no style.`,
  ]);
});
