// Written advice on how to reach the services that have no MCP server.
import { membersOf, textOf, type Unread } from '#shared/checks.ts';
import { providerIdentity } from '#shared/policy/execution/connected-providers.ts';
import type { DiscoveryQuestions, ServiceAccessGuide } from '#shared/providers/site-access.ts';
import type { RequireAccess } from '../accounts/require-access.ts';
import { accept } from '../http/replies.ts';
import type { Routes } from '../http/route.ts';

const DAY_MS = 86_400_000;

const JIRA_TOKEN = {
  title: 'Create an Atlassian API token',
  url: 'https://id.atlassian.com/manage-profile/security/api-tokens',
  linkLabel: 'Open API tokens',
  steps: [
    'Sign in to your Atlassian account and open API tokens.',
    'Choose Create API token, the one without scopes.',
    'Name the token, choose when it expires and create it.',
    'Copy the token and enter it here, with your email address and your Jira site.',
  ],
  sources: [
    'https://support.atlassian.com/atlassian-account/docs/manage-api-tokens-for-your-atlassian-account/',
  ],
};

const GUIDES: readonly {
  names: readonly string[];
  guide: Omit<ServiceAccessGuide, 'reviewedAt' | 'expiresAt'>;
}[] = [
  {
    names: ['codex', 'openaicodex'],
    guide: {
      id: 'codex',
      label: 'Codex',
      nativeAction: 'run_codex_task',
      connectionSummary:
        'Codex works on this computer, in a repository folder that you choose. Ask for a task with Codex, and you are led through its sign-in.',
      website: {
        url: 'https://chatgpt.com/codex',
        documentationUrl: 'https://developers.openai.com/codex',
        steps: ['Open Codex and sign in.', 'Choose the repository to work in.'],
        unavailableHelp: 'If Codex is not offered there, check whether your plan includes it.',
      },
    },
  },
  {
    names: ['wordpress', 'wordpresscom'],
    guide: {
      id: 'wordpress',
      label: 'WordPress',
      nativeAction: 'publish_wordpress_document',
      requiresDocumentSource: true,
      connectionSummary:
        'Connect your blog under Connections to publish documents to it. You approve each post first.',
      website: {
        url: 'https://wordpress.com/log-in',
        documentationUrl:
          'https://developer.wordpress.org/advanced-administration/security/application-passwords/',
        steps: [
          'Sign in to your blog.',
          'On a blog that you host yourself, create an application password in your profile.',
        ],
        unavailableHelp:
          'If your profile offers no application passwords, ask the blog’s administrator to allow them.',
      },
    },
  },
];

export function guidanceRoutes(requireAccess: RequireAccess, now: () => number): Routes {
  const after = (ms: number) => new Date(now() + ms).toISOString();
  return {
    'POST /discovery/v1/api-setup-guidance': requireAccess(({ body }) => {
      const isJira = ['atlassian.net', 'atlassian.com'].includes(
        textOf(membersOf(body as Unread<DiscoveryQuestions['api-setup-guidance']>).domain),
      );
      return accept(
        isJira
          ? { available: true, ...JIRA_TOKEN, checkedAt: after(0), expiresAt: after(DAY_MS) }
          : { available: false },
      );
    }),
    'POST /discovery/v1/service-access-guidance': requireAccess(({ body }) => {
      const identity = providerIdentity(
        textOf(membersOf(body as Unread<DiscoveryQuestions['service-access-guidance']>).service),
      );
      const known = GUIDES.find(({ names }) => names.includes(identity));
      return accept(
        known && { guide: { ...known.guide, reviewedAt: after(-DAY_MS), expiresAt: after(DAY_MS) } },
      );
    }),
  };
}
