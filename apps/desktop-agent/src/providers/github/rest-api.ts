import { listOf } from '#shared/checks.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { GenericApiCredential } from '../types.ts';
import { GITHUB_API, GITHUB_WEB } from './requests.ts';

const NAME = /^[\w.-]+$/;

/**
 * GitHub's REST API as API programs take it, for a personal access token and the first link to a repository.
 * Null without either. That GitHub is meant, the caller decides.
 */
export function resolveWellKnownApiConnection({
  credential,
  urls,
}: {
  readonly credential?: { readonly value: string } | null;
  readonly urls?: unknown;
}) {
  const repository = listOf(urls).map(repositoryAt).find(Boolean);
  if (!credential || !repository) return null;
  const name = 'GitHub REST API';
  return {
    credential: {
      ...credential,
      scheme: 'bearer',
      headerName: 'authorization',
    } satisfies GenericApiCredential,
    providerDefinition: {
      id: 'github',
      label: name,
      baseUrl: GITHUB_API,
      pathPrefixes: ['/repos/'],
      apiContext: { name, requestShape: 'api.request({ method, path, query?, body? })', repository },
    },
  };
}

function repositoryAt(link: unknown) {
  const url = parseWebUrl(link);
  const [owner = '', repository = '', kind, branch = '', ...file] =
    url?.pathname.split('/').filter(Boolean) ?? [];
  if (`https://${url?.hostname}` !== GITHUB_WEB || !NAME.test(owner) || !NAME.test(repository)) return null;
  const isFile = kind === 'blob' && NAME.test(branch) && file.length > 0;
  return {
    owner,
    repository,
    url: `${GITHUB_WEB}/${owner}/${repository}`,
    ...(isFile && { filePath: file.join('/'), requestedBranch: branch }),
  };
}
