/*
 * Checks the library against real files: what is refused, what is stored and what a removal leaves
 * behind. Each test gets its own temporary root and mostly works through `saveDocument`, then
 * looks at the folder or the list. The AI is replaced by a mock whose answer goes through the real
 * reply parser. The last tests need no files and cover citations and profile addresses.
 */
import { mkdtemp, readdir, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test as base, expect, vi } from 'vitest';
import { listDocuments, resolveDocumentFile, resumesFolder } from '#common/documents/saved-files.ts';
import { parseReply } from '#shared/ai/replies/replies.ts';
import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { docxBomb, sampleDocx, samplePng } from '../testing/sample-files.ts';
import { normalizeLinkedInProfileUrl, prepareApplicationResume } from './contact-profile.ts';
import { removeDocument, saveDocument } from './document-library.ts';
import { resumeEvidenceDocument, verifiedResumeStrengths } from './resume-evidence.ts';
import { getResume } from './resume-store.ts';

/**
 * A fresh folder for each test that asks for `root`, removed when the test ends, so no test sees
 * another's documents.
 */
const test = base.extend('root', async ({ task: _ }, { onCleanup }) => {
  const root = await mkdtemp(join(tmpdir(), 'library-'));
  onCleanup(() => rm(root, { recursive: true }));
  return root;
});

const policy = openTestPolicy();
/**
 * Gives three passages, as the blank line doesn't count: the name is 1, the address is 2 and the
 * sentence is 3. The wide gap in the sentence shows that spaces are collapsed.
 */
const RESUME = 'Ada Byron\nada@example.com\n\nBuilt   engines that weave algebraic patterns.';
const MISMATCH = 'The file contents do not match its extension.';
const save = (root: string, documentType: string, filename: string, content: Buffer | string) =>
  saveDocument(root, { documentType, filename, content: Buffer.from(content).toString('base64') }, policy);

// The lengths sit right at the limits: 39 characters are one short of the least résumé text, and
// 30,001 are one more than the most.
test.for([
  ['unknown', 'a.txt', 'text', 'Choose a supported document type.'],
  ['passport', 'a.exe', 'text', 'Choose a PDF, PNG, JPEG, WebP, DOCX, or TXT file.'],
  ['passport', 'a.txt', '', 'Choose a nonempty file under 5 MB.'],
  ['passport', 'a.jpg', samplePng(), MISMATCH],
  ['passport', 'a.txt', 'a\0b', MISMATCH],
  ['passport', 'a.docx', 'PK damaged', MISMATCH],
  ['photo', 'a.pdf', '%PDF-1.7', 'Choose an image for Photo.'],
  ['resume', 'a.pdf', RESUME, 'Invalid PDF file.'],
  ['resume', 'a.txt', 'x'.repeat(39), 'No readable resume text found.'],
  ['resume', 'a.txt', 'x'.repeat(30_001), 'Resume is too long.'],
] as const)(
  'refuses a %s named %s (%#) and stores nothing',
  async ([type, name, content, refusal], { root }) => {
    await expect(save(root, type, name, content)).rejects.toThrow(refusal);
    // The root stays empty, without even a folder for documents: each check comes before the first
    // write.
    expect(await readdir(root)).toEqual([]);
  },
);

test('gives up on an archive that unpacks without end', { timeout: 90_000 }, async ({ root }) => {
  await expect(save(root, 'resume', 'a.docx', docxBomb())).rejects.toThrow('too large or complex to read');
});

test('keeps a file once for each purpose, for its owner alone, and follows no link', async ({ root }) => {
  const first = await save(root, 'cover_letter', 'C:\\me\\Letter.DOCX', sampleDocx());
  // The second name is ignored, since the bytes and the purpose are the same, and the first record
  // comes back.
  expect(await save(root, 'cover_letter', 'again.docx', sampleDocx())).toEqual(first);
  const other = await save(root, 'other_document', 'other.docx', sampleDocx());
  const { filePath, filename } = await resolveDocumentFile(root, first.id);
  // The mask leaves only the permission bits; 0o600 lets the owner read and write and gives others
  // nothing.
  expect([filename, (await stat(filePath)).mode & 0o777]).toEqual(['Letter.DOCX', 0o600]);

  await removeDocument(root, other.id);
  // The copy under the other purpose has the same bytes and must survive.
  expect(await listDocuments(root)).toMatchObject([first]);
  await rm(filePath);
  expect(await listDocuments(root)).toEqual([]);
  // The link leads to a file that exists, so the refusal below is due to the link and not to a
  // missing target.
  await symlink(import.meta.filename, filePath);
  await expect(resolveDocumentFile(root, first.id)).rejects.toThrow('Invalid saved document file.');
  await expect(removeDocument(root, '../latest')).rejects.toThrow('Invalid document ID.');
});

test('a removed résumé takes along what was extracted from it, and another becomes current', async ({
  root,
}) => {
  const ada = await save(root, 'resume', 'ada.txt', RESUME);
  const later = await save(root, 'resume', 'later.txt', `${RESUME} And more.`);
  // Saving the first text again adds no third résumé but makes the first one current in place of
  // the later one.
  await save(root, 'resume', 'ada again.txt', RESUME);
  expect(await listDocuments(root)).toMatchObject([{ id: ada.id, current: true }, { current: false }]);

  const email = { field: 'email', value: 'ada@example.com', evidencePassages: [2] };
  // Passage 1 is the name and holds no such number, so this entry must not be kept.
  const invented = { field: 'phone', value: '555 0100', evidencePassages: [1] };
  const extract = vi.fn(async () =>
    parseReply('extractPageEntitiesWithAI', { ok: true, data: { contactProfile: [email, invented] } }),
  );
  // The first round asks the AI and stores the proved entry. The second finds it in the store,
  // which is why the mock is called once.
  for (const _time of [1, 2]) {
    const prepared = await prepareApplicationResume(root, (await getResume(root))!, { extract, policy });
    expect(prepared.contactProfile).toEqual([email]);
  }
  expect(extract).toHaveBeenCalledOnce();
  // An analysis that names the résumé to be removed. The empty folder at the end shows that it
  // went too.
  await writeFile(join(resumesFolder(root), 'latest-profile.json'), JSON.stringify({ resumeId: ada.id }));

  await removeDocument(root, ada.id);
  expect((await getResume(root))?.id).toBe(later.id);
  await removeDocument(root, later.id);
  expect(await readdir(resumesFolder(root))).toEqual([]);
});

test('a strength counts only where it cites or quotes the résumé', () => {
  // With three passages, 0 and 4 are out of range, 1.5 is not whole and an empty list cites
  // nothing. The repeated 2 counts once, and the order of the citation is kept.
  const claims = ['[2,2,1]', 'engines  that weave', '[0]', '[1.5]', '[4]', '[]', 'flew to the moon'];
  const entities = claims.map((evidence) => ({ name: 'Skill', evidence }));
  expect(verifiedResumeStrengths(entities, resumeEvidenceDocument(RESUME, policy))).toEqual([
    { name: 'Skill', evidence: 'ada@example.com\nAda Byron', evidencePassages: [2, 1] },
    { name: 'Skill', evidence: 'engines that weave' },
  ]);
  // The text alone has 30,000 characters, and the number put before its passage takes it further
  // over the limit.
  expect(() => resumeEvidenceDocument('x'.repeat(30_000), policy)).toThrow('shorter resume');
});

test.for([
  ['https://www.linkedin.com/in/ada/?a=1#b', 'https://www.linkedin.com/in/ada'],
  ['linkedin.com/in/ada', 'https://linkedin.com/in/ada'],
  ['http://linkedin.com/in/ada', ''],
  ['https://notlinkedin.com/in/ada', ''],
  ['https://linkedin.com/in/ada/posts', ''],
] as const)('reads %s as the profile address "%s"', ([address, expected]) => {
  expect(normalizeLinkedInProfileUrl(address)).toBe(expected);
});
