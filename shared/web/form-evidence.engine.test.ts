import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';

import { sharedBrowser } from '#shell/testing/shared-browser.ts';
import { collectFormEvidence, type FormEvidence } from './form-evidence.in-page.ts';

let page: Page;

beforeAll(async () => {
  const browser = await sharedBrowser();
  page = await browser.newPage();
});

afterAll(() => page?.close());

/** As the host does it: the procedure goes into the page as text. */
async function evidenceOf(html: string): Promise<FormEvidence> {
  await page.setContent(html);
  return page.evaluate(`(${collectFormEvidence})()`) as Promise<FormEvidence>;
}

test('describes what a form asks for, never what was entered', async () => {
  const evidence = await evidenceOf(`<!doctype html><title>Apply</title>
    <h1> Join
      us </h1><h2 hidden>Secret</h2>
    <iframe srcdoc="<h1>Frame</h1><input name=framed>"></iframe>
    <span id="hint">As in your</span><span id="more">passport</span>
    <form>
      <label for="mail">E-mail</label><label for="mail">(work)</label>
      <input id="mail" type="EMAIL" name="mail" value="ada@example.com" autocomplete="email" required>
      <input type="password" name="password"><input name="fixed" readonly><input name="gone" style="display:none">
      <fieldset disabled><input name="disabled"></fieldset>
      <select name="country" aria-describedby="hint missing more" aria-required="true"><option>IN</select>
      <input type="file" accept=".pdf" hidden>
      <button>Send</button>
    </form>`);

  const blank = { name: '', domId: '', label: '', ariaLabel: '', labelledBy: '', placeholder: '' };
  const field = { ...blank, kind: 'field', description: '', autocomplete: '', accept: '', required: false };
  expect(evidence).toEqual({
    url: 'about:blank',
    title: 'Apply',
    headings: ['Join us'],
    fields: [
      {
        ...field,
        id: 'control-0',
        index: 0,
        type: 'email',
        name: 'mail',
        domId: 'mail',
        label: 'E-mail (work)',
        autocomplete: 'email',
        required: true,
      },
      {
        ...field,
        id: 'control-5',
        index: 5,
        type: 'select-one',
        name: 'country',
        description: 'As in your passport',
        required: true,
      },
      { ...field, id: 'control-6', index: 6, kind: 'file', type: 'file', accept: '.pdf' },
    ],
    formDetected: true,
  });
});

test.each([
  ['a search box with its button', '<form><input><button>Go</button></form>', false],
  ['a search marked as one', '<form role="search"><input><input></form>', false],
  ['two text boxes', '<form><input><input></form>', true],
  ['boxes that stand outside their form', '<form id="f">x</form><input form="f"><input form="f">', true],
  ['two lists', '<form><select></select><select></select><button>Go</button></form>', false],
  ['an e-mail box without a button', '<form><input type="email"></form>', false],
  ['an upload that nobody sees', '<form><input type="file" hidden><button>Go</button></form>', false],
  [
    'boxes out of reach',
    '<div inert><form><input><input type="email"><button>Go</button></form></div>',
    false,
  ],
  ['boxes in no group', '<input><input type="email"><button>Go</button>', false],
  ['a dialog', '<div role="dialog"><textarea></textarea><button>Send</button></div>', true],
])('%s: %#', async (_, html, expected) => {
  expect((await evidenceOf(html)).formDetected).toBe(expected);
});

test('reports as much of a huge page as anyone can use', async () => {
  const { fields, headings } = await evidenceOf('<h3>x</h3><input>'.repeat(150));
  expect([fields.length, headings.length]).toEqual([100, 20]);
});
