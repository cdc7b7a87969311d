// Which API a goal means, with which credential, and what is read there before any program is written.
import {
  isFilledText,
  isRecord,
  type JsonRecord,
  listOf,
  matches,
  membersOf,
  textOf,
} from '#shared/checks.ts';
import type { GooglePermission } from '#shared/integrations/google.ts';
import {
  captureGmailMessagePage,
  GOOGLE_WORKSPACE_DISABLED,
  isGmailSourceUrl,
  jiraSiteOrigin,
} from '../../integrations/contract.ts';
import type { ApiGoal, GoalOptions } from '../dynamic-programs.ts';
import { normalizeProviderRequest, performProviderRequest } from '../requests/provider-request.ts';
import {
  builtInProvider,
  normalizeEphemeralProviderDefinition,
  PROVIDERS,
  type ProviderDefinition,
  providerSession,
} from '../requests/providers.ts';
import { signInRequest } from '../runs/results.ts';
import { PROGRAM_RESULT, type ProgramResult, type ProgramTools } from '../runs/types.ts';
import { dynamicApiExecutionFailure, failure } from './failures.ts';

interface SelectedMessage {
  readonly id: string;
  readonly threadId: unknown;
  readonly subject: unknown;
}

export interface ResolvedProvider {
  readonly definition: ProviderDefinition;
  readonly credential: JsonRecord;
  readonly isSupplied?: true;
  readonly google?: { readonly oauthPermission: GooglePermission; readonly accountEmail: string | null };
  /** The mail that the user has open, as the account confirms it. */
  readonly selectedGmailMessage?: SelectedMessage;
}

/** The API that a goal is for. A result in its place says what the user has to do first. Null when no API applies. */
export async function resolveProvider(
  tools: ProgramTools,
  goal: ApiGoal,
  options: GoalOptions,
): Promise<ResolvedProvider | ProgramResult | null> {
  const found = await findProvider(tools, goal, options);
  if (!found || 'ok' in found) return found;
  let { definition } = found;
  const site = jiraSiteOrigin(goal.activeUrl);
  if (
    definition.id === 'jira' &&
    !found.isSupplied &&
    site &&
    site !== jiraSiteOrigin(found.credential.siteUrl)
  ) {
    const message =
      'The saved Jira API connection belongs to a different site. Save credentials for the requested site, then retry.';
    return failure(definition, { reason: 'provider_site_mismatch', needsUserInput: true, message });
  }

  const session = providerSession(definition, found.credential);
  async function read(path: string, query?: JsonRecord): Promise<JsonRecord> {
    const request = normalizeProviderRequest(session, { path, query });
    return membersOf((await performProviderRequest(session, request, () => tools.google().gmail)).data);
  }

  try {
    const repository = membersOf(definition.apiContext?.repository);
    if (definition.id === 'github' && repository.owner && repository.repository) {
      const home = `/repos/${encodedPath(`${repository.owner}/${repository.repository}`)}`;
      const defaultBranch = (await read(home)).default_branch;
      if (!isFilledText(defaultBranch))
        throw new Error('GitHub did not return a default branch for the selected repository.');
      definition = {
        ...definition,
        apiContext: { ...definition.apiContext, repository: { ...repository, defaultBranch } },
      };
      if (repository.filePath)
        await read(`${home}/contents/${encodedPath(repository.filePath)}`, { ref: defaultBranch });
    }
    const id =
      found.google && definition.id === 'gmail' && goal.effect === 'read'
        ? await openMessageId(goal, options)
        : null;
    if (!id) return { ...found, definition };
    const query = { format: 'metadata', metadataHeaders: ['Subject', 'From', 'To', 'Date'] };
    const message = await read(`/gmail/v1/users/me/messages/${id}`, query);
    if (message.id !== id)
      throw new Error('The selected Gmail message could not be verified through the connected account.');
    const subject = listOf(membersOf(message.payload).headers)
      .map(membersOf)
      .find(({ name }) => matches(name, /^subject$/i));
    return {
      ...found,
      selectedGmailMessage: { id, threadId: message.threadId ?? null, subject: subject?.value ?? null },
    };
  } catch (error) {
    return dynamicApiExecutionFailure(definition, error);
  }
}

const encodedPath = (path: unknown) => textOf(path).split('/').map(encodeURIComponent).join('/');

/** The message that the open tab shows. Null unless it is exactly one, and still is when it has been read. */
async function openMessageId(
  { activeUrl }: ApiGoal,
  { activeBrowserPage: page }: GoalOptions,
): Promise<string | null> {
  if (!page || !activeUrl || !isGmailSourceUrl(activeUrl) || page.url() !== activeUrl) return null;
  const captured = await captureGmailMessagePage(page).catch(() => null);
  const [message, ...others] = listOf(membersOf(captured?.metadata).messages).map(membersOf);
  const isOnly = others.length === 0 && captured?.url === activeUrl && page.url() === activeUrl;
  return isOnly && matches(message?.messageId, /^[0-9a-f]+$/i) ? message.messageId : null;
}

async function findProvider(
  tools: ProgramTools,
  goal: ApiGoal,
  options: GoalOptions,
): Promise<ResolvedProvider | ProgramResult | null> {
  const { credential, providerDefinition } = options;
  if (providerDefinition) {
    const definition = normalizeEphemeralProviderDefinition(providerDefinition);
    return isRecord(credential) ? { definition, credential, isSupplied: true } : null;
  }
  const host = `.${URL.parse(goal.activeUrl ?? '')?.hostname}`;
  const definition =
    builtInProvider(goal.service, tools.productPolicy) ??
    PROVIDERS.find(({ domains }) => domains.some((domain) => host.endsWith(`.${domain}`)));
  if (!definition) return null;
  const permissions = definition.oauthPermissions;
  if (permissions)
    return withGoogleGrant(
      tools,
      definition,
      permissions[goal.effect === 'read' ? 'read' : 'write'],
      options,
    );
  const saved = credential ?? (await tools.credentials.getCredential('jira'));
  return isRecord(saved) ? { definition, credential: saved } : null;
}

async function withGoogleGrant(
  { google }: ProgramTools,
  definition: ProviderDefinition,
  permission: GooglePermission,
  { existingAccessOnly, expectedAccountEmail, readOnly }: GoalOptions,
): Promise<ResolvedProvider | ProgramResult | null> {
  const { account } = google();
  const { label } = definition;
  const { action } = PROGRAM_RESULT;
  if (account.googleWorkspaceApisDisabled()) return { ...GOOGLE_WORKSPACE_DISABLED, action };
  if (!account.config().configured) {
    const message = `${label} OAuth access is not configured in this build. No account changes were made.`;
    const refusal = {
      reason: 'google_workspace_oauth_not_configured',
      routeUnavailable: true,
      message,
    } as const;
    return existingAccessOnly ? null : failure(definition, refusal);
  }
  const permissions = [permission];
  const access = await account.googleWorkspaceAccessToken({ permissions, expectedAccountEmail, readOnly });
  if (!access.ok) {
    if (existingAccessOnly) return null;
    return signInRequest({ google }, definition, permission);
  }
  const accountEmail = (await account.readGrant())?.email ?? null;
  const credential = { scheme: 'bearer', value: access.value, email: accountEmail };
  return { definition, credential, google: { oauthPermission: permission, accountEmail } };
}
