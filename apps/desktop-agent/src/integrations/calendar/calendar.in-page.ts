// What is read inside a page of Google Calendar. Each function travels alone, as its source text.

export interface CalendarBrowserEvent {
  readonly text: string;
  readonly eventId: string | null;
  readonly dateTime: string | null;
}

/** The visible entries as they stand. Their language is not interpreted. */
export function collectCalendarBrowserEvidence(): CalendarBrowserEvent[] {
  return [...document.querySelectorAll<HTMLElement>('[data-eventid], [data-eventchip]')]
    .filter((entry) => entry.offsetWidth > 0 && entry.offsetHeight > 0)
    .filter((entry) => entry.checkVisibility({ visibilityProperty: true }))
    .map((entry) => ({
      text: [...new Set([entry.ariaLabel, entry.title, entry.innerText || entry.textContent])]
        .join(' ')
        .replace(/\s+/g, ' ')
        .trim()
        .slice(0, 2000),
      eventId: entry.dataset.eventid || entry.dataset.eventchip || null,
      dateTime: entry.querySelector('time[datetime]')?.getAttribute('datetime') ?? null,
    }))
    .filter(({ text }) => text)
    .slice(0, 100);
}

/**
 * Whether a day of the calendar is empty. A page without entries may only be unfinished: its own grid has to be drawn
 * and at rest.
 */
export function verifyEmptyCalendarBrowserDay(date: string): boolean {
  const main = document.querySelector('[role="main"], main');
  const unsettled = '[aria-busy="true"], [role="progressbar"], [data-eventid], [data-eventchip]';
  if (!main || main.querySelector(unsettled)) return false;
  return [...main.querySelectorAll<HTMLElement>('[role="grid"] [data-date]')].some(
    (cell) =>
      cell.dataset.date === date.replaceAll('-', '') &&
      cell.offsetWidth > 0 &&
      cell.offsetHeight > 0 &&
      cell.checkVisibility({ visibilityProperty: true }),
  );
}

export interface CalendarMeetingDetails {
  /** Every value of the details: the page moves its join link from one attribute to another. */
  readonly values: readonly string[];
  /** Who comes beside the account itself; empty where the page lists nobody. */
  readonly guests: readonly { readonly email: string; readonly name: string }[];
}

/** What an entry's open details hold. */
export function readCalendarMeetingDetails(details: HTMLElement): CalendarMeetingDetails {
  const elements = [details, ...details.querySelectorAll<HTMLElement>('*')];
  const values = elements.flatMap((element) => [
    ...[...element.attributes].map(({ value }) => value),
    element instanceof HTMLAnchorElement ? element.href : '',
  ]);
  const account = document.querySelector('a[href*="/SignOutOptions"]')?.ariaLabel?.toLowerCase() ?? '';
  const guests = new Map<string, string>();
  for (const element of elements) {
    const email = element.dataset.email?.trim().toLowerCase();
    if (!email || account.includes(`(${email})`) || email.endsWith('@resource.calendar.google.com')) continue;
    // A guest's picture and name may both carry the address.
    const name = (element.ariaLabel || element.innerText).replace(/\s+/g, ' ').trim().slice(0, 200);
    guests.set(email, guests.get(email) || name);
  }
  return {
    values: [...new Set([...values, details.innerText.trim()])].filter(Boolean),
    guests: [...guests].map(([email, name]) => ({ email, name })),
  };
}

export interface CalendarGuestState {
  /** The form says that an address is invalid. */
  readonly invalid: boolean;
  /** `committed` is shown as a guest; `pending` still stands in a field. */
  readonly guests: readonly {
    readonly email: string;
    readonly committed: boolean;
    readonly pending: boolean;
  }[];
  /** Who else will be invited. The form lists its own account and the rooms, too. */
  readonly others: readonly string[];
}

export function inspectCalendarInviteGuests(emails: readonly string[]): CalendarGuestState {
  const visible = (selector: string) =>
    [...document.querySelectorAll<HTMLElement>(selector)].filter(
      (element) =>
        element.offsetWidth > 0 &&
        element.offsetHeight > 0 &&
        element.checkVisibility({ visibilityProperty: true }),
    );
  const plain = (text = '') => text.replace(/\s+/g, ' ').trim().toLowerCase();
  const textOf = ({ dataset, ariaLabel, title, innerText }: HTMLElement) =>
    plain([dataset.email, dataset.guestEmail, ariaLabel, title, innerText].join(' '));

  const notices = visible('[role="alert"], [role="status"], [role="tooltip"], [aria-live], [data-tooltip]');
  const chips = visible(
    '[data-email], [data-guest-email], [data-calendar-guest], [role="gridcell"], [role="button"], [role="listitem"], [role="treeitem"]',
  ).filter(
    // A suggestion names the address too, and is no guest yet.
    (chip) => !chip.matches('input, textarea') && !chip.isContentEditable && !chip.closest('[role="option"]'),
  );
  const typed = visible('input, textarea, [contenteditable="true"], [role="textbox"], [role="combobox"]').map(
    (field) => plain('value' in field ? String(field.value) : textOf(field)),
  );
  const account = plain(document.querySelector('a[href*="/SignOutOptions"]')?.ariaLabel ?? '');
  const listed = [...document.querySelectorAll<HTMLElement>('[role="treeitem"][data-email]')]
    .map(({ dataset }) => plain(dataset.email))
    .filter((email) => !account.includes(`(${email})`) && !email.endsWith('@resource.calendar.google.com'));
  return {
    invalid: notices.some((notice) => textOf(notice).includes('invalid email address')),
    guests: emails.map((email) => ({
      email,
      committed: chips.some((chip) => ` ${textOf(chip)} `.includes(` ${email} `)),
      pending: typed.some((text) => text.includes(email)),
    })),
    others: [...new Set(listed)].filter((email) => !emails.includes(email)),
  };
}

/** Waits until somebody presses a button, and gives its name. */
export function awaitButtonPress(): Promise<string> {
  return new Promise((resolve) => {
    function note(event: Event): void {
      const isPress = !(event instanceof KeyboardEvent) || event.key === 'Enter' || event.key === ' ';
      const button = event
        .composedPath()
        .find((one) => one instanceof HTMLElement && one.matches('button, [role="button"]'));
      if (!event.isTrusted || !isPress || !(button instanceof HTMLElement)) return;
      for (const type of ['click', 'keydown']) window.removeEventListener(type, note, true);
      resolve((button.ariaLabel || button.innerText).trim());
    }
    for (const type of ['click', 'keydown']) window.addEventListener(type, note, true);
  });
}
