import { expect, test } from 'vitest';
import { formAssistanceSettings } from '#shared/autofill/form-assistance.ts';
import { DOCUMENT_MAX_BYTES } from '#shared/documents/file-types.ts';
import { createApplicationFill } from './application-fill.ts';

/** Ask beside a page with a form. `meanwhile` happens during every call to the runtime. */
async function open(given: object = {}) {
  // Also returned whole as `inspection`, which is how `eligible` reaches the code.
  const world = {
    url: 'a',
    hasForm: true,
    isOn: true,
    eligible: true,
    hasResume: false,
    meanwhile() {},
    ...given,
  };
  const calls: string[] = [];
  async function json(path: string, { method = 'GET' } = {}) {
    calls.push(`${method} ${path}`);
    world.meanwhile();
    return {
      inspection: world,
      documents: world.hasResume ? [{ documentType: 'resume', current: true }] : [],
    };
  }
  const fill = createApplicationFill({
    api: { json: json as never },
    host: {
      inspectPage: async () => ({ ok: true, formDetected: world.hasForm, fields: [{}] }) as never,
      getFormAssistance: async () => formAssistanceSettings({ formAutofillEnabled: world.isOn }),
    },
    shownPage: () => ({ viewId: 'page', url: world.url }),
    onChange() {},
  });
  await fill.refreshBrowserApplicationInspection();
  return { fill, world, calls };
}

// An `eligible: false` form ends before the kind is set again, so it stays 'form'. Switched-off
// filling is noticed ahead of a missing form and leaves the kind alone too; only a form that has
// gone clears it.
test.each([
  [{ hasResume: true }, { fill: 'application' }, 'application'],
  [{}, {}, 'applicationWithoutResume'],
  [{ eligible: false }, { fill: 'form' }, 'form'],
  [{ hasForm: false }, { error: 'No fillable fields are visible. Open the form and try again.' }, undefined],
  [{ isOn: false }, { error: 'Form filling is disabled in Autofill & Sign-in settings.' }, 'form'],
])('the chip of a form, when by then %j, comes to %j', async (change, outcome, kind) => {
  const { fill, world, calls } = await open();
  // The first inspection asks the host alone, hence no requests yet.
  expect([fill.formKind(), calls]).toEqual(['form', []]);
  Object.assign(world, change);
  expect([await fill.prepareBrowserFormFill(), fill.formKind()]).toEqual([outcome, kind]);
});

test('no form is offered while filling is switched off', async () => {
  expect((await open({ isOn: false })).fill.formKind()).toBeUndefined();
});

test('a résumé that is too large is not sent, and one saved after the page was left fills nothing', async () => {
  const { fill, world, calls } = await open();
  // Turns the kind into 'applicationWithoutResume'; with any other, `upload` is refused before the
  // size is looked at.
  await fill.prepareBrowserFormFill();
  const upload = (size: number) =>
    fill.uploadBrowserApplicationResume(new File([new Uint8Array(size)], 'cv.txt'));
  expect(await upload(DOCUMENT_MAX_BYTES + 1)).toEqual({ error: 'Choose a resume under 5 MB.' });
  // The address changes during the POST itself, so the check before saving passes and the one
  // after it fails. Exactly DOCUMENT_MAX_BYTES is still accepted.
  world.meanwhile = () => Object.assign(world, { url: 'b' });
  expect(await upload(DOCUMENT_MAX_BYTES)).toEqual({
    error: 'The resume was saved. Return to the application page to auto-fill it.',
  });
  expect(calls.filter((call) => call === 'POST /api/documents')).toHaveLength(1);
});
