// One finished mail for every address in a column of a worksheet.

import { textOf } from '#shared/checks.ts';
import type { EmailMessage } from '#shared/integrations/contract.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { columnName, type SheetRows, widthOf } from '../docs/sheet-text.ts';
import { emailAddressOf } from './send.ts';

export interface CampaignRequest {
  readonly rows: SheetRows;
  readonly subject?: unknown;
  readonly body?: unknown;
  /** Its letters, its header, or the choice as it was offered. */
  readonly emailColumn?: unknown;
}

export type Campaign =
  | {
      readonly ok: true;
      readonly column: string;
      readonly header: string | null;
      readonly recipientCount: number;
      readonly duplicateCount: number;
      /** The numbers of the rows that hold something, but no address in the column. */
      readonly rowsWithoutAddress: readonly number[];
      readonly messages: readonly EmailMessage[];
    }
  | {
      readonly ok: false;
      readonly reason: Reason;
      readonly message: string;
      readonly needsUserInput?: true;
      readonly choices?: readonly string[];
    };

export function prepareSheetEmailCampaign(request: CampaignRequest, maxBatchMessages: number): Campaign {
  const refuse = (reason: Reason, text: string) =>
    ({ ok: false, reason, message: `${text} Nothing was sent.` }) as const;
  const [subject = '', body = '', wanted = ''] = [request.subject, request.body, request.emailColumn].map(
    (text) => textOf(text).trim(),
  );
  if (!subject || !body) {
    const text = 'Finalize the email subject and message before preparing the recipient batch.';
    return refuse('email_campaign_draft_incomplete', text);
  }
  const columns = googleSheetEmailColumns(request.rows);
  if (columns.length === 0) {
    const text = 'I could not find any valid email addresses in the active worksheet.';
    return refuse('google_sheet_email_addresses_missing', text);
  }

  const chosen = columns.find(({ column, header, choice }) =>
    wanted
      ? [column, header, choice].some((name) => name?.toLowerCase() === wanted.toLowerCase())
      : columns.length === 1,
  );
  if (!chosen) {
    const choices = columns.map(({ choice }) => choice);
    const where = choices.length > 1 ? 'multiple columns' : 'another column';
    const text = `I found email addresses in ${where}: ${choices.join(', ')}. Which column should I use?`;
    return { ...refuse('google_sheet_email_column_required', text), needsUserInput: true, choices };
  }
  const { index, column, header, emails } = chosen;
  const recipients = [...new Set(emails)];
  const recipientCount = recipients.length;
  if (recipientCount > maxBatchMessages) {
    const text = `The selected worksheet column contains ${recipientCount} unique email addresses, but one approved batch can contain at most ${maxBatchMessages}. Reduce the list and try again.`;
    return { ...refuse('gmail_batch_too_large', text), needsUserInput: true };
  }
  const messages = recipients.map((recipient) => ({ recipient, subject, body }));
  return {
    ok: true,
    column,
    header,
    recipientCount,
    duplicateCount: emails.length - recipientCount,
    rowsWithoutAddress: request.rows.flatMap((row, at) => {
      const isMissing = row.some((cell) => textOf(cell).trim()) && !emailAddressOf(row[index]);
      return isMissing && !(header && at === 0) ? [at + 1] : [];
    }),
    messages,
  };
}

function googleSheetEmailColumns(rows: SheetRows) {
  return Array.from({ length: widthOf(rows) }, (_, index) => {
    const first = textOf(rows[0]?.[index]).trim();
    const header = first && !emailAddressOf(first) ? first : null;
    const column = columnName(index);
    const emails = rows.map((row) => emailAddressOf(row[index])).filter(Boolean);
    return { index, column, header, choice: header ? `${column} (${header})` : column, emails };
  }).filter(({ emails }) => emails.length > 0);
}
