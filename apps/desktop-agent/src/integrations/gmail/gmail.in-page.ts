// What is read inside Gmail's page. Each function travels alone, as its source text.

export interface MailContact {
  readonly name: string;
  readonly address: string;
}

export interface RenderedMail {
  readonly messageId: string;
  /** The rows of its table of details, under the labels that Gmail shows. */
  readonly headerFields?: readonly { readonly label: string; readonly contacts: readonly MailContact[] }[];
  readonly bodyVisible: boolean;
  readonly from?: MailContact;
  readonly recipients?: readonly MailContact[];
  bodyComplete?: boolean;
}

export interface MailMetadata {
  readonly provider: 'gmail';
  readonly threadId: string | null;
  readonly subject?: string;
  readonly messages: readonly RenderedMail[];
}

/** The one open conversation. Rows of a list are never taken for messages, nor their contacts for senders. */
export function readOpenConversation() {
  const all = (within: ParentNode | null | undefined, selector: string) => [
    ...(within?.querySelectorAll<HTMLElement>(selector) ?? []),
  ];
  const isVisible = (element: HTMLElement) =>
    element.getClientRects().length > 0 && getComputedStyle(element).visibility === 'visible';
  const only = <Item>(items: readonly Item[]) => (items.length === 1 ? items[0] : undefined);
  const textOf = (element?: HTMLElement) => element?.innerText.trim() ?? '';
  /** Gmail's own elements. What a sender writes into the body must not pass for a header. */
  const own = (within: ParentNode | null | undefined, selector: string) =>
    all(within, selector).filter((element) => !element.closest('.a3s'));
  const contactsOf = (chips: readonly HTMLElement[]): MailContact[] =>
    chips
      .map((chip) => ({
        name: chip.getAttribute('name') || textOf(chip),
        address: chip.getAttribute('email') ?? '',
      }))
      .filter(({ address }) => /^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/.test(address));

  const root = only(own(document, 'main, [role="main"]').filter(isVisible));
  const isInList = (element: HTMLElement) => {
    const row = element.closest('[role="row"], tr.zA');
    return row !== null && !row.closest('[data-legacy-message-id]');
  };
  const shown = (selector: string) => own(root, selector).filter((one) => isVisible(one) && !isInList(one));
  const threads = shown('[data-legacy-thread-id]');
  const threadId = only([...new Set(threads.map(({ dataset }) => dataset.legacyThreadId))]) ?? null;
  const headings = threads.filter((thread) => thread.matches('h1, h2, [role="heading"]'));
  const subject = only([...new Set(headings.map(textOf).filter(Boolean))]);
  const elements = threadId ? shown('[data-legacy-message-id]') : [];

  const messages = elements.map((message): RenderedMail => {
    const sender = only(own(message, 'h3 [email]').filter(isVisible));
    const [from] = contactsOf(sender ? [sender] : []);
    const header = sender?.closest('table.gJ');
    const chips = contactsOf(
      header && message.contains(header) ? all(header, '.hb [email]').filter(isVisible) : [],
    );
    const recipients = chips.filter(
      ({ address }, index) =>
        chips.findIndex((chip) => chip.address.toLowerCase() === address.toLowerCase()) === index,
    );
    const details = own(message, '.ajB table.ajC').filter((table) =>
      all(table, '.gD').some((chip) => from && chip.getAttribute('email') === from.address),
    );
    const headerFields = all(only(details), 'tr')
      .map((row) => ({ label: textOf(all(row, '.gG')[0]), contacts: contactsOf(all(row, '.gL [email]')) }))
      .filter(({ label, contacts }) => label && contacts.length > 0);
    return {
      messageId: message.dataset.legacyMessageId ?? '',
      ...(headerFields.length > 0 && { headerFields }),
      bodyVisible: all(message, '.a3s').some(isVisible),
      ...(from && { from }),
      ...(recipients.length > 0 && { recipients }),
    };
  });

  const bodies = elements
    .filter(textOf)
    .map(
      (message) => `${JSON.stringify({ messageId: message.dataset.legacyMessageId })}\n${textOf(message)}`,
    );
  return {
    url: location.href,
    title: document.title,
    metadata: { provider: 'gmail', threadId, ...(subject && { subject }), messages } satisfies MailMetadata,
    text: threads.length === 0 ? textOf(root) : bodies.join('\n\n'),
  };
}

export function readFrameText(): string {
  return document.body.innerText.trim();
}
