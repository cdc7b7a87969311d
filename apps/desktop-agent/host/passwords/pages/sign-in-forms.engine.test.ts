import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';

import { sharedBrowser } from '#shell/testing/shared-browser.ts';
import { isShown } from './is-shown.in-page.ts';
import { readSignInForms } from './sign-in-forms.in-page.ts';

let page: Page;
beforeAll(async () => {
  const context = await (await sharedBrowser()).newContext();
  page = await context.newPage();
  // Must be set before the page goes there: the address is answered from here with an empty
  // document. The page gets a true https origin that way, with which the reader compares where
  // forms are sent.
  await page.route('https://site.test/', (route) => route.fulfill({ contentType: 'text/html', body: '' }));
  await page.goto('https://site.test/');
  // Vitest calls the returned function after the last test. It closes just the context, as the
  // browser is shared.
  return () => context.close();
});

/** What the form with this content says of its field `x`, and which button would send it. */
async function read(content: string, form = '<form method="post">') {
  // `form` is only the opening tag, so a case may put a `<base>` in front of it. Setting the
  // content keeps the page's address, and with it its origin.
  await page.setContent(`${form}${content}</form>`);
  // Both functions are inserted as source text, so they can use nothing from their modules.
  // Elements can't leave the page, hence the button's id.
  return page.evaluate(`(() => {
    const forms = (${readSignInForms})(${isShown});
    const field = document.getElementById('x');
    return {
      kind: forms.fieldKind(field),
      isForContact: forms.isForContact(field),
      sends: forms.loginSubmitter(forms.scopeOf(field))?.id,
      rejected: forms.rejectedField(field),
    };
  })()`);
}

const PASSWORD = '<input type="password">';
const BUTTON = '<button id="go">Go</button>';

// A plain text field needs exactly one password and no rival: a second password or a second plain
// field leaves it undefined. With `autocomplete="off"` the field itself isn't counted, so no other
// identifier may be there and it must stand before the password. In the last case `position:
// fixed` takes the field out of its clipping ancestor.
test.each([
  ['<input id="x" autocomplete="section-a username webauthn">', 'username'],
  ['<input id="x" type="email">', 'username'],
  [`<input id="x">${PASSWORD}`, 'username'],
  [`<input id="x">${PASSWORD}${PASSWORD}`, undefined],
  [`<input id="x"><input>${PASSWORD}`, undefined],
  [`<input id="x" autocomplete="off">${PASSWORD}`, 'username'],
  [`<input><input id="x" autocomplete="off">${PASSWORD}`, undefined],
  [`${PASSWORD}<input id="x" autocomplete="off">`, undefined],
  ['<input id="x">', undefined],
  ['<input id="x" type="password" autocomplete="current-password webauthn">', 'password'],
  ['<input id="x" type="password" autocomplete="new-password">', 'new-password'],
  ['<input id="x" autocomplete="new-password">', 'new-password'],
  ['<input id="x" type="password" disabled>', undefined],
  ['<input id="x" type="password" readonly>', undefined],
  ['<input id="x" type="password" style="opacity: 0">', undefined],
  ['<input id="x" type="password" style="position: absolute; left: -9999px">', undefined],
  ['<input id="x" type="password" style="width: 0; height: 0; padding: 0; border: 0">', undefined],
  ['<div style="visibility: hidden"><input id="x" type="password"></div>', undefined],
  ['<div style="height: 0; overflow: hidden"><p><input id="x" type="password"></p></div>', undefined],
  ['<div style="clip-path: inset(100%)"><input id="x" type="password"></div>', undefined],
  [
    '<div style="height: 0; overflow: hidden"><div style="position: fixed"><input id="x" type="password"></div></div>',
    'password',
  ],
])('%s is for %s', async (content, kind) => {
  expect(await read(content)).toMatchObject({ kind });
});

// More than one text-like field and no visible password make a contact form. The checkbox doesn't
// count as a field that asks for text.
test.each([
  ['<input id="x" type="email">', false],
  [`<input id="x" type="email"><input type="checkbox">${PASSWORD}`, false],
  ['<input><input id="x" type="email"><input type="tel">', true],
  ['<input id="x" type="email"><textarea></textarea>', true],
])('the email field in %s is for the person’s contact details: %s', async (content, isForContact) => {
  expect(await read(content)).toMatchObject({ isForContact });
});

test.each([
  ['<form action="https://site.test/in">', 'password'],
  ['<form action="https://other.test/in">', undefined],
  ['<base href="https://other.test/"><form action="in">', undefined],
  // Fields with such names stand in the way of the form's own members.
  ['<form action="https://other.test/in"><input name="action" type="hidden">', undefined],
])('in %s a password field is for %s', async (form, kind) => {
  expect(await read('<input id="x" type="password">', form)).toMatchObject({ kind });
});

/**
 * Both purposes are marked because a form without method and action is only given a button if they
 * are.
 */
const LOGIN = '<input autocomplete="username"><input id="x" type="password" autocomplete="current-password">';
test.each([
  ['<form method="post">', BUTTON, 'go'],
  ['<form method="post">', `${BUTTON}<button>Other</button>`, undefined],
  ['<form method="post">', `${BUTTON}<input autocomplete="one-time-code">`, undefined],
  ['<form method="post">', '<button id="go" formaction="https://other.test/">Go</button>', undefined],
  ['<form method="get">', BUTTON, undefined],
  ['<form>', '<button id="go" type="button">Go</button><button type="button" title="Show"></button>', 'go'],
  ['<form action="/">', '<button id="go" type="button">Go</button>', undefined],
])('%s with %s is sent by %s', async (form, buttons, sends) => {
  // Shows that the field was recognized, so that a missing sender is due to the buttons or the
  // form's method and action.
  expect((await read(`${LOGIN}${buttons}`, form)) as object).toHaveProperty('kind', 'password');
  expect(((await read(`${LOGIN}${buttons}`, form)) as { sends?: string }).sends).toBe(sends);
});

// `nobody` is no valid email address, whereas an empty required field only lacks a value, which
// isn't a rejection. An error message counts only while it is shown.
test.each([
  ['<input id="x" type="password" aria-invalid="true">', true],
  ['<input id="x" type="email" value="nobody">', true],
  ['<input id="x" type="password" aria-errormessage="e"><p id="e">Wrong.</p>', true],
  ['<input id="x" type="password" aria-errormessage="e"><p id="e" hidden>Wrong.</p>', false],
  ['<input id="x" type="password" required>', false],
])('%s is rejected: %s', async (content, rejected) => {
  expect(await read(content)).toMatchObject({ rejected });
});
