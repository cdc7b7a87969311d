/*
 * Gives whole documents to the parser and compares either the full result or the error's message.
 * Small builders put front matter between the hyphen lines, so a case states just the fields it is
 * about. The parser stops at the first fault, so cases about later fields start from the valid
 * `minimal` ones.
 */
import { expect, test } from 'vitest';

import { parseAgentSkillDocument } from './agent-skill-document.ts';

const documentOf = (...frontMatter: string[]) => `---\n${frontMatter.join('\n')}\n---\n`;
const named = (name: string) => documentOf(`name: ${name}`, 'description: x');
const minimal = ['name: mail', 'description: x'];

test('reads every field, and the body up to its end', () => {
  // The core YAML schema has no dates, so `since` stays text. The first closing hyphen line ends
  // the front matter; the later one belongs to the body.
  const document = `---  \n${[
    'name: send-mail',
    'description: " Sends mail. "',
    'license: MIT',
    'compatibility: Any',
    'allowed-tools: Read',
    'other: 1',
    'metadata:',
    '  since: 2024-01-01',
  ].join('\n')}\n--- \n\n# Mail\n---\nMore\n\n`;
  const parsed = {
    name: 'send-mail',
    description: 'Sends mail.',
    license: 'MIT',
    compatibility: 'Any',
    allowedTools: 'Read',
    metadata: { since: '2024-01-01' },
    body: '# Mail\n---\nMore',
  };
  expect(parseAgentSkillDocument(document)).toEqual(parsed);
  // A byte order mark is dropped and CRLF accepted, but the body keeps its own line ends.
  expect(parseAgentSkillDocument(`\uFEFF${document.replaceAll('\n', '\r\n')}`)).toEqual({
    ...parsed,
    body: parsed.body.replaceAll('\n', '\r\n'),
  });
});

test('needs a name and a description only', () => {
  expect(parseAgentSkillDocument('---\nname: a\ndescription: b\n---')).toEqual({
    name: 'a',
    description: 'b',
    license: null,
    compatibility: null,
    allowedTools: null,
    metadata: {},
    body: '',
  });
});

const NAME_FORM = 'name must use lowercase letters, numbers, and single hyphens.';
const NAME_BOUNDS = 'name must be between 1 and 64 characters.';

// The number 12 isn't text, so it fails the bounds before the form is looked at. A bare `license:`
// is null rather than absent, so it is refused. The last body has 262144 characters but 524288
// bytes, exactly the limit, and the front matter takes it over.
test.each([
  ['# Mail', 'must contain YAML frontmatter.'],
  ['---\nname: mail\ndescription: x\n', 'must contain YAML frontmatter.'],
  ['---\n---\n', 'frontmatter must be a mapping.'],
  [documentOf('- a'), 'frontmatter must be a mapping.'],
  [named('12'), NAME_BOUNDS],
  [named('a'.repeat(65)), NAME_BOUNDS],
  [named('a--b'), NAME_FORM],
  [named('"-a"'), NAME_FORM],
  [named('Mail'), NAME_FORM],
  [documentOf('name: a'), 'description must be between 1 and 1024 characters.'],
  [documentOf(...minimal, 'license:'), 'license must be between 1 and 500 characters.'],
  [documentOf(...minimal, 'allowed-tools: []'), 'allowed-tools must be between 1 and 2048 characters.'],
  [documentOf(...minimal, 'metadata: x'), 'metadata must be a string map.'],
  [documentOf(...minimal, 'metadata: { version: 1 }'), 'metadata.version must be a string.'],
  [`${named('mail')}${'é'.repeat(256 * 1024)}`, 'is too large.'],
])('refuses document %#', (document, message) => {
  expect(() => parseAgentSkillDocument(document, { file: 'a/SKILL.md' })).toThrow(
    `Agent Skill a/SKILL.md ${message}`,
  );
});

test('holds the name to that of the folder', () => {
  expect(() => parseAgentSkillDocument(named('mail'), { directoryName: 'post' })).toThrow(
    'Agent Skill SKILL.md name must match its parent directory.',
  );
});
