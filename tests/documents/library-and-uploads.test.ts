import { createHash } from 'node:crypto';

import { startTestSite } from '#shell/testing/test-site.ts';
import { printHandbook } from '../../apps/desktop-agent/src/documents/testing/sample-pdf.ts';
import { expect } from '../fixture/test.ts';
import { test } from '../page-tools/browsing-fixture.ts';

const FORM = `<title>Apply</title><form><label>Cover letter <input type="file" id="letter" accept=".pdf"></label>
<label>Scan <input type="file" id="scan" accept="image/*"></label><output></output></form>
<script>
  const output = document.querySelector('output');
  scan.onclick = (event) => { event.preventDefault(); output.value = 'own picker ' + navigator.userActivation.isActive; };
  letter.onchange = async () => {
    const [file] = letter.files;
    const hash = new Uint8Array(await crypto.subtle.digest('SHA-256', await file.arrayBuffer()));
    output.value = [file.name, file.type, btoa(String.fromCharCode(...hash))].join(' ');
  };
</script>`;

test('a saved document goes into a form only after its review, byte for byte', { timeout: 240_000 }, async ({
  desk,
  service,
}) => {
  const fields = [
    { id: 'control-0', fieldType: 'document_upload', documentType: 'cover_letter', confidence: 1 },
  ];
  service.reply('classifyFormWithAI', () => ({
    result: { ok: true, data: { formType: 'job_application', fields } },
  }));
  await using site = await startTestSite({ '/apply': FORM });
  const settings = await desk.visit('orvanta://preferences/documents', 'route=documents');
  const library = settings.getByRole('article', { name: 'Saved documents' });
  await library.getByText('No documents uploaded.').waitFor();
  await library.getByRole('combobox').selectOption('cover_letter');
  const upload = (buffer: Buffer) =>
    library.locator('input').setInputFiles({ name: 'letter.pdf', mimeType: 'application/pdf', buffer });
  await upload(Buffer.from('no PDF'));
  await library.getByText('The file contents do not match its extension.').waitFor();
  // The largest file that the library takes.
  const printed = await printHandbook(1);
  const letter = Buffer.concat([printed, Buffer.alloc(5 * 2 ** 20 - printed.length, ' ')]);
  await upload(letter);
  await library.getByRole('row', { name: /Cover letter .*5120 KB/ }).waitFor();

  const form = await desk.visit(`${site.origin}/apply`);
  const output = () => form.locator('output').textContent();
  await form.locator('#scan').click();
  await expect.poll(output).toBe('own picker true');

  await form.locator('#letter').click();
  const review = await desk.find('Review file upload');
  const approve = review.getByRole('button', { name: 'Attach document' });
  await review.getByRole('button', { name: /letter\.pdf/ }).click();
  await review.getByAltText('Preview of letter.pdf').waitFor();
  const rename = (name: string) =>
    form.locator('#letter').evaluate((input: HTMLInputElement, name) => (input.name = name), name);
  await rename('other');
  await approve.click();
  await review.getByText('The form changed.').waitFor();
  expect(await form.locator('#letter').inputValue()).toBe('');

  await rename('');
  await Promise.all([
    review.waitForEvent('close'),
    approve.evaluate((button: HTMLElement) => void setTimeout(() => button.click())),
  ]);
  const hash = createHash('sha256').update(letter).digest('base64');
  await expect.poll(output).toBe(`letter.pdf application/pdf ${hash}`);

  await form.locator('#letter').click();
  const second = await desk.find('Review file upload');
  await Promise.all([second.waitForEvent('close'), form.goto(`${site.origin}/elsewhere`)]);
});
