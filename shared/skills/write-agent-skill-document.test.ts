import { expect, test } from 'vitest';

import { parseAgentSkillDocument } from './agent-skill-document.ts';
import { agentSkillSlug } from './agent-skill-slug.ts';
import { createAgentSkillDocument } from './write-agent-skill-document.ts';

const skill = { id: 'orvanta.mail_send', name: 'Send mail', schemaVersion: 2 };

test('writes a document for a mere manifest', () => {
  expect(createAgentSkillDocument(skill)).toBe(`---
name: orvanta-mail-send
description: Send mail. Use for the matching Orvanta action.
license: Apache-2.0
compatibility: Requires Orvanta with the matching reviewed execution capability.
metadata:
  author: orvanta
  version: "2"
  orvanta.manifest: orvanta.json
---

# Send mail

Send mail. Use for the matching Orvanta action.
`);
});

test.each(['no', '1.0', 'a: b # c', '"quoted"', 'first\n---\nlast', '- one\r\n- two', 'x\n  \n   y'])(
  'writes notes that read back the same: %j',
  (notes) => {
    const { description, body } = parseAgentSkillDocument(createAgentSkillDocument({ ...skill, notes }));
    expect(description).toBe(notes);
    expect(body).toBe(`# Send mail\n\n${notes}`);
  },
);

test('shortens a description that no reader would accept', () => {
  const notes = `${'a'.repeat(1023)}😀 and more`;
  const { description, body } = parseAgentSkillDocument(createAgentSkillDocument({ ...skill, notes }));
  expect(description).toBe('a'.repeat(1023));
  expect(body).toContain(notes);
});

test('makes names of ids', () => {
  expect(agentSkillSlug('Orvanta..Mail_Send.é1é')).toBe('orvanta-mail-send-e-1e');
  for (const id of ['._.', null, 'a'.repeat(65)]) {
    expect(() => agentSkillSlug(id)).toThrow('Skill id cannot be converted to a valid Agent Skill name.');
  }
});
