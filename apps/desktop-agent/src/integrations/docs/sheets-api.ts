// One worksheet, read with the Google grant for a batch of mails.
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { GooglePermission } from '#shared/integrations/google.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import { type AccessFailure, type GoogleAccount, isAccessFailure } from '../google/account.ts';
import { GOOGLE } from '../google/addresses.ts';
import { GOOGLE_WORKSPACE_DISABLED } from '../google/oauth-config.ts';
import { googleWorkspaceHasPermissions } from '../google/permissions.ts';
import { type GoogleReply, googleFailureText } from '../google/request.ts';
import {
  googleSheetsSpreadsheetReference,
  type SheetRows,
  type SpreadsheetReference,
  widthOf,
} from './sheet-text.ts';

export type SheetsApi = ReturnType<typeof createSheetsApi>;

type Refusal = TaskExecution & { readonly ok: false };
type Worksheet = {
  readonly ok: true;
  readonly rows: SheetRows;
  readonly sheetId: number;
  readonly sheetTitle: string;
};

const LOGIN_REQUIRED = 'google_sheets_login_required';
const SMALLER = 'Use a smaller worksheet and try again.';

export function createSheetsApi(
  account: GoogleAccount,
  productPolicy: Pick<ProductPolicy, 'requireFeatureProductPolicy'>,
) {
  async function readGoogleSheetRowsWithApi(
    address: unknown,
    permissions: readonly GooglePermission[] = ['sheets'],
  ): Promise<Worksheet | Refusal> {
    const { mode, configured } = account.config();
    if (mode === 'disabled') return GOOGLE_WORKSPACE_DISABLED;
    const reference = googleSheetsSpreadsheetReference(address);
    if (!reference) {
      return refuse(
        'google_sheet_url_invalid',
        'Open the Google Sheet containing the recipients and try again.',
      );
    }
    if (!configured) {
      return refuse(
        'google_sheets_oauth_not_configured',
        'Google Sheets API access is not configured in this build.',
      );
    }
    const grant = await account.readGrant();
    const missing = permissions.filter((one) => !googleWorkspaceHasPermissions(grant, [one]));
    if (missing.length > 0) return signIn('Connect', permissions, missing);
    try {
      return await fetchWorksheet(reference, permissions);
    } catch (error) {
      throwIfRequestCancelled();
      return errorMessage(error) === 'The external response is too large.'
        ? tooLarge('The active worksheet response is too large to review safely.')
        : refuse(
            'google_sheets_api_unavailable',
            'Google Sheets could not be reached. Try again before approving any messages.',
          );
    }
  }

  async function signIn(
    verb: string,
    permissions: readonly GooglePermission[],
    missing = permissions,
  ): Promise<Refusal> {
    const apps = missing.map((one) => (one === 'sheets' ? 'Google Sheets' : 'Gmail'));
    const refusal = refuse(
      LOGIN_REQUIRED,
      `${verb} ${apps.join(' and ')} before preparing this email batch.`,
    );
    const offer = await account.offerSignIn(permissions, textOf(refusal.message));
    return {
      ...refusal,
      ...offer,
      loginService: apps[0],
      externalLogin: true,
      requiredPermissions: [...permissions],
    };
  }

  async function fetchWorksheet(
    { spreadsheetId, sheetId }: SpreadsheetReference,
    permissions: readonly GooglePermission[],
  ): Promise<Worksheet | Refusal> {
    const { maxWorksheetRows, maxWorksheetColumns } =
      productPolicy.requireFeatureProductPolicy('workspaceOperations');
    const get = (path: string, query: Record<string, string>) =>
      account.request({ permissions }, `${GOOGLE.sheets}/${spreadsheetId}${path}`, { query });
    const failed = (reply: GoogleReply | AccessFailure, operation: string) =>
      isAccessFailure(reply) ? signIn('Reconnect', permissions) : sheetsFailure(reply, operation);

    const book = await get('', { fields: 'sheets(properties(sheetId,title,index))' });
    if (!book.ok) return failed(book, 'read the spreadsheet tabs');
    const tab = listOf(book.data.sheets)
      .map((sheet) => membersOf(membersOf(sheet).properties))
      .toSorted((one, other) => Number(one.index ?? 0) - Number(other.index ?? 0))
      .find((one) => sheetId === null || Number(one.sheetId ?? 0) === sheetId);
    const sheetTitle = textOf(tab?.title);
    if (!sheetTitle.trim()) {
      return refuse(
        'google_sheet_tab_missing',
        'The worksheet tab from the open Google Sheets URL could not be found.',
      );
    }

    const cells = await get(`/values/${encodeURIComponent(`'${sheetTitle.replaceAll("'", "''")}'`)}`, {
      majorDimension: 'ROWS',
      valueRenderOption: 'FORMATTED_VALUE',
      dateTimeRenderOption: 'FORMATTED_STRING',
    });
    if (!cells.ok) return failed(cells, 'read the active worksheet');
    const rows = listOf(cells.data.values).map((row) => listOf(row).map(textOf));
    if (rows.length > maxWorksheetRows || widthOf(rows) > maxWorksheetColumns) {
      return tooLarge(
        `The active worksheet is larger than the supported ${maxWorksheetRows}-row by ${maxWorksheetColumns}-column review limit.`,
      );
    }
    return { ok: true, rows, sheetId: Number(tab?.sheetId ?? 0), sheetTitle };
  }

  return Object.freeze({ readGoogleSheetRowsWithApi });
}

function sheetsFailure(reply: GoogleReply, operation: string): Refusal {
  if (reply.status === 401) {
    const text = 'Google Sheets authorization expired. Reconnect Google Workspace, then retry.';
    return { ...refuse('google_sheets_authorization_expired', text), needsLogin: true, needsUserInput: true };
  }
  const said = googleFailureText(reply);
  const text = `Google Sheets could not ${operation}${said ? `: ${said}` : '.'}`;
  if (reply.status !== 403) return refuse('google_sheets_api_failed', text);
  return { ...refuse('google_sheets_access_denied', text), needsUserInput: true };
}

const tooLarge = (text: string): Refusal => ({
  ...refuse('google_sheet_too_large', `${text} ${SMALLER}`),
  needsUserInput: true,
});

function refuse(reason: Reason, text: string): Refusal {
  return { ok: false, reason, message: `${text} Nothing was sent.` };
}
