// The apps that the person has connected, as the planner sees and names them.
import { type JsonRecord, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';
import { labelWithoutAddress } from '#shared/providers/namesakes.ts';
import type { Facts } from './facts.ts';

const TOOL_CHARS = 100;

/**
 * A connected app with a line for each tool and no more than the beginning of what its maker says of it. Some have dozens,
 * which would fill a small context at every question. One text can also be shortened to the tools that are meant.
 */
export function withBriefTools(app: unknown): JsonRecord {
  const { tools, ...others }: JsonRecord = membersOf(app);
  const lines = listOf(tools).map((tool) => {
    const { name, description }: JsonRecord = membersOf(tool);
    const [about = ''] = textOf(description)
      .trim()
      .split(/(?<=[.!?])\s|\n/, 1);
    const brief = about.length > TOOL_CHARS ? `${about.slice(0, TOOL_CHARS).toWellFormed()}…` : about;
    return `${textOf(name)}${brief && `: ${brief}`}`;
  });
  return { ...others, tools: lines.join('\n') };
}

/** All tools of all connected apps. */
export const appTools = ({ mcpConnections }: Facts) =>
  listOf(mcpConnections).flatMap((app) => {
    const { label, tools }: JsonRecord = membersOf(app);
    return listOf(tools as Unread<readonly JsonRecord[]>).map((one) => ({
      label: textOf(label),
      tool: textOf(membersOf(one).name),
    }));
  });

/** Whether Jira is connected as an app, and not only by a token. */
export function hasJiraApp({ mcpConnections }: Facts): boolean {
  return listOf(mcpConnections).some((app) => {
    const { aliases, signedIn }: JsonRecord = membersOf(app);
    return signedIn !== false && listOf(aliases).includes('Jira');
  });
}

/** Whether a step is in one of the connected apps, by any of its names. */
export function namesConnectedApp(
  { service }: { readonly service?: string | undefined },
  { mcpConnections }: Facts,
): boolean {
  const names = listOf(mcpConnections)
    .map(membersOf)
    .flatMap(({ label, domain, aliases }) => [label, domain, ...listOf(aliases)]);
  return (
    Boolean(service) &&
    names.some((name) => providerIdentity(textOf(name)) === providerIdentity(textOf(service)))
  );
}

/** Names that several apps share, and that their labels therefore tell apart: "Ledger (example.com)". */
export function namesakesAmong({ mcpConnections }: Facts): string[] {
  const names = listOf(mcpConnections).map((app) => labelWithoutAddress(textOf(membersOf(app).label)));
  const alike = Map.groupBy(names.filter(Boolean), (name) => name.toLowerCase());
  return [...alike.values()].flatMap(([name = '', ...others]) => (others.length > 0 ? [name] : []));
}

/** The labels of the apps that share a name. */
export function labelsOf(name: string, { mcpConnections }: Facts): string[] {
  const labels = listOf(mcpConnections).map((app) => textOf(membersOf(app).label));
  return labels.filter((label) => labelWithoutAddress(label).toLowerCase() === name.toLowerCase());
}
