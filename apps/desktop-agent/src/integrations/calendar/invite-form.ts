// An invitation in Calendar's own event form: the plan that fills it, and the steps that only this form needs.
import type { Locator, Page } from 'playwright-core';

import { BRAND_NAME } from '#shared/brand-config.ts';
import type { BrowserPlanStep, SandboxBrowserPlan } from '#shared/browser/plan.ts';
import { type RunPlanStep, type StepDone, StepRefused } from '../../browser/contract.ts';
import { type CalendarGuestState, inspectCalendarInviteGuests } from './calendar.in-page.ts';
import { type CalendarInviteFields, SEND_INVITE } from './invite-fields.ts';

/**
 * Tried from top to bottom: guestField takes the first selector with a visible match, so the
 * specific “Add guests” labels must stay ahead of the broader “Guests” ones. The i flag ignores
 * case, but the words are English, so a form in another language matches none of them.
 */
const GUEST_FIELDS = [
  'input[aria-label*="Add guests" i]',
  '[role="combobox"][aria-label*="Add guests" i]',
  '[contenteditable="true"][aria-label*="Add guests" i]',
  'input[placeholder*="Add guests" i]',
  'input[aria-label*="Guests" i]',
  '[role="combobox"][aria-label*="Guests" i]',
];
/**
 * Passed to clicks, fills and key presses, so that a control that isn't ready fails the step after
 * 3 seconds instead of Playwright's much longer default.
 */
const INPUT = { timeout: 3000 };
const KEY_DELAY_MS = 12;
const LOOK_EVERY_MS = 100;
const SUGGESTION_MS = 1800;
const COMMIT_MS = 4000;
const SAVE_MS = 10_000;
const NOTHING_SENT = 'Nothing was saved or sent.';

/** The steps up to the last fill the form; the last waits for the user's approval. */
export function calendarInviteDraftPlan(fields: CalendarInviteFields, formUrl: string): SandboxBrowserPlan {
  const { title, start, durationMinutes, description } = fields;
  // Lowercased once here, so that the step that adds the guests and the step that checks them
  // before saving work with the same spelling.
  const emails = fields.attendees.map((email) => email.toLowerCase());
  // Both ends are formatted as UTC, so the form gets the digits that start encodes, whatever zone
  // this machine is in. A start of 23:30 on Mar 4 with 60 minutes ends at 00:30 on Mar 5, which is
  // why the end has a date of its own.
  const end = start + durationMinutes * 60_000;
  const date = (time: number) =>
    new Date(time).toLocaleDateString('en-US', { timeZone: 'UTC', dateStyle: 'medium' });
  // “2:05 PM” becomes “2:05pm”. The pattern removes any white space, because some ICU versions put
  // a narrow no-break space before AM and PM.
  const clock = (time: number) =>
    new Date(time)
      .toLocaleTimeString('en-US', { timeZone: 'UTC', timeStyle: 'short' })
      .replace(/\s/g, '')
      .toLowerCase();
  const fill = (label: string, value: string): BrowserPlanStep => ({
    op: 'fill_label',
    effect: 'input',
    label,
    value,
    purpose: `Set the meeting ${label.toLowerCase()}`,
  });
  const guests = `Add ${emails.join(', ')} as ${emails.length === 1 ? 'a guest' : 'guests'}`;
  const save = 'Save the reviewed calendar event and send its invitations';
  return {
    action: SEND_INVITE,
    goal: `Create and send “${title}”`,
    page_url: formUrl,
    risk: 'state_change',
    requires_confirmation: true,
    final_submit_blocked: false,
    steps: [
      fill('Title', title),
      fill('Start date', date(start)),
      fill('Start time', clock(start)),
      fill('End date', date(end)),
      fill('End time', clock(end)),
      { op: 'calendar_add_guests', effect: 'input', emails, purpose: guests },
      fill('Description', description),
      { op: 'calendar_submit_invite', effect: 'submit', emails, value: title, purpose: save },
    ],
  };
}

/**
 * Guests go in one after another, and the first refusal stops the rest. One guest can take many
 * seconds of waiting, so renew is called before each instead of once for the whole list.
 */
export const addCalendarInviteGuests: RunPlanStep = async ({ emails = [] }, { page, renew }) => {
  if (emails.length === 0) throw new StepRefused('calendar_guest_missing', 'No guest emails were supplied.');
  for (const email of emails) {
    renew();
    await addCalendarInviteGuest(page, email);
  }
};

/** Adds a guest. Enter is pressed on the field and never on the page, where it could meet Save or Discard. */
async function addCalendarInviteGuest(page: Page, email: string): Promise<void> {
  const inspect = () => guestState(page, [email]);
  const isIn = ({ guests }: CalendarGuestState) => guests[0]?.committed === true;
  // Ends early on a committed guest or an invalid mark. Text that is merely pending doesn't end
  // the wait; after 4 seconds the last state comes back and the caller must judge it.
  const outcome = () => lookUntil(page, COMMIT_MS, inspect, (state) => isIn(state) || state.invalid);
  // A guest who is already in the form is left alone, so running the step again doesn't type the
  // address a second time.
  if (isIn(await inspect())) return;
  const field = await guestField(page);
  // A failed key press is swallowed on purpose: the state read afterwards decides whether the
  // guest is in.
  const enter = () => field.press('Enter', INPUT).catch(() => {});

  await field.click(INPUT);
  for (let tries = 0; tries < 2; tries++) {
    // Cleared before each try, or the second would append to what was left of the first.
    await field.fill('', INPUT);
    await field.pressSequentially(email, { delay: KEY_DELAY_MS });
    // The page may take a known contact by itself, while its suggestions are still coming.
    await page.waitForTimeout(LOOK_EVERY_MS);
    const state = await inspect();
    if (isIn(state)) return;
    // A busy page may lose a key, and Enter would then invite a stranger.
    if (state.guests[0]?.pending) break;
  }

  const suggestion = page
    .getByRole('option')
    .filter({
      hasText: new RegExp(`(?:^|[^\\w.+-])${email.replace(/\W/g, '\\$&')}(?![\\w.-])`, 'i'),
      visible: true,
    })
    .first();
  const isOffered = await lookUntil(page, SUGGESTION_MS, () => suggestion.isVisible(), Boolean);
  // An option that is both disabled and selected stands for a guest already taken. Neither a click
  // nor Enter follows then; the code goes straight to waiting for the outcome.
  const isChosen =
    isOffered && (await suggestion.and(page.locator('[aria-disabled="true"][aria-selected="true"]')).count());
  if (!isChosen) await (isOffered ? suggestion.click(INPUT) : enter());
  let state = await outcome();
  // Enter is repeated at most twice, and only while the address still waits in the field. Once it
  // is committed, marked invalid or gone from there, another Enter has nothing to commit.
  for (let tries = 0; tries < 2 && !isIn(state) && !state.invalid && state.guests[0]?.pending; tries++) {
    await enter();
    state = await outcome();
  }
  // Tested before the commit, so an invalid mark refuses the step even if the guest also counts as
  // committed.
  if (state.invalid) {
    const message = `${BRAND_NAME} could not add ${email} because Google Calendar marked the address invalid.`;
    throw new StepRefused('calendar_guest_invalid', `${message} ${NOTHING_SENT}`);
  }
  if (!isIn(state)) {
    const message = `${BRAND_NAME} could not confirm that Google Calendar committed ${email} as a guest.`;
    throw new StepRefused('calendar_guest_uncommitted', `${message} ${NOTHING_SENT}`);
  }
}

async function guestField(page: Page): Promise<Locator> {
  for (const selector of GUEST_FIELDS) {
    const field = page.locator(selector).filter({ visible: true }).first();
    // count() answers at once without waiting, so the field must already be visible when this
    // runs.
    if (await field.count()) return field;
  }
  const message = `${BRAND_NAME} could not find Google Calendar's guest field. ${NOTHING_SENT}`;
  throw new StepRefused('calendar_guest_field_missing', message);
}

/** Saves the form once, and answers Calendar's questions whether to send and whether to invite outsiders. */
export const submitCalendarInvite: RunPlanStep = async ({ emails = [], value: title }, { page }) => {
  // Other fields are filled after the guests, so the guests are read again right before saving. A
  // mismatch refuses the step while the form is still unsaved.
  await verifyCalendarInviteGuests(page, emails);
  const save = page.getByRole('button', { name: 'Save', exact: true });
  // Exactly one match is required: with two Save buttons it would be unclear which belongs to the
  // form.
  if ((await save.count()) !== 1) {
    throw new StepRefused(
      'calendar_save_missing',
      `${BRAND_NAME} could not find Google Calendar's Save button. ${NOTHING_SENT}`,
    );
  }
  // The refusals that promise nothing was saved all come before this click. Later failures are
  // plain errors, because the event may exist by then.
  await save.click(INPUT);
  // Buttons are looked for only inside dialogs, so one of the same name elsewhere on the page
  // isn't pressed.
  const question = (name: RegExp) =>
    page.getByRole('dialog').or(page.getByRole('alertdialog')).getByRole('button', { name });
  await question(/^Send$/).click({ timeout: SAVE_MS });
  const outsiders = question(/^Invite (?:all|external) guests$/);
  // Leaving the form's address is the sign that Calendar accepted the event; no message on the
  // page is read for it.
  const hasLeft = async () => !page.url().includes('/eventedit');
  // Waits for whichever comes first, the form closing or the question about outsiders. The result
  // is dropped, since the next lines look at the page again.
  await lookUntil(page, SAVE_MS, async () => (await hasLeft()) || outsiders.isVisible(), Boolean);
  if (await outsiders.isVisible()) await outsiders.click(INPUT);
  if (!(await lookUntil(page, SAVE_MS, hasLeft, Boolean)))
    throw new Error('Calendar did not leave its form.');
  return { confirmed: `Calendar invitation sent for “${title}”.` } satisfies StepDone;
};

async function verifyCalendarInviteGuests(page: Page, emails: readonly string[]): Promise<void> {
  const { invalid, guests } = await guestState(page, emails);
  if (invalid) {
    const message = `${BRAND_NAME} could not verify the Calendar guests because Google Calendar shows “Invalid email address.”`;
    throw new StepRefused('calendar_guest_invalid', `${message} ${NOTHING_SENT}`);
  }
  // Gathers every guest who isn't committed, so that one message names them all.
  const missing = guests.filter(({ committed }) => !committed).map(({ email }) => email);
  if (missing.length > 0) {
    const message = `${BRAND_NAME} could not verify the committed Calendar guests (${missing.join(', ')}).`;
    throw new StepRefused('calendar_guest_uncommitted', `${message} ${NOTHING_SENT}`);
  }
}

/**
 * A failed read, for instance while the page navigates, counts as nobody committed and nothing
 * invalid. Callers then look again or refuse, and never take it for success.
 */
function guestState(page: Page, emails: readonly string[]): Promise<CalendarGuestState> {
  return page.evaluate(inspectCalendarInviteGuests, emails).catch(() => ({
    invalid: false,
    guests: emails.map((email) => ({ email, committed: false, pending: false })),
    others: [],
  }));
}

/** What was seen last: the first that will do, or whatever is there when the time is up. */
async function lookUntil<Seen>(
  page: Page,
  ms: number,
  look: () => Promise<Seen>,
  willDo: (seen: Seen) => boolean,
) {
  // Looks at least once, whatever the limit. Running out of time doesn't throw, so a caller has to
  // test the returned value, but an error from look itself passes through.
  const deadline = Date.now() + ms;
  for (;;) {
    const seen = await look();
    if (willDo(seen) || Date.now() > deadline) return seen;
    await page.waitForTimeout(LOOK_EVERY_MS);
  }
}
