// Lists of Jira projects: as a connected tool server gives them, and as the user reads them.
import { isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ProviderToolDescriptor } from '#shared/providers/tools.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { type Providers, providerLoginExecution } from '../../providers/contract.ts';
import { attempt } from '../../turns/executors/attempt.ts';

export interface JiraProject {
  readonly key: string | null;
  readonly name: string;
  readonly id?: string | null;
  readonly url?: string | null;
}

const LISTS_PROJECTS = /list[_\s-]?projects?/i;

/** The projects that a connected server lists. Null when none gives a list, so that another way is tried. */
export async function listJiraProjectsViaMcp({
  directory,
  client,
  redirectUrl,
}: Pick<Providers, 'directory' | 'client' | 'redirectUrl'>): Promise<TaskExecution | null> {
  const connection = await attempt(() => directory.discoverProviderConnection('Jira'));
  if (!connection) return null;
  const listing = await attempt(() => client.listProviderTools(connection, { redirectUrl }));
  if (listing?.authorizationUrl) {
    return providerLoginExecution(connection, { request: 'List Jira projects' }, listing);
  }
  const tool = projectTool((listing?.tools ?? []).filter(({ name }) => name !== connection.setupTool));
  const call =
    tool &&
    (await attempt(() =>
      client.callProviderTool(connection, tool.name, {}, { redirectUrl, readOnly: true }),
    ));
  if (!call?.result || call.result.isError) return null;

  const { content, structuredContent } = call.result;
  const output = structuredContent ?? { content };
  const projects = [output, { content }].map(extractMcpProjects).find(({ length }) => length > 0);
  if (!projects) return null;
  const outputText = contentText(content).trim() || JSON.stringify(structuredContent, null, 2);
  return {
    ok: true,
    source: 'jira_mcp',
    projects,
    output,
    outputText,
    message: formatJiraProjects(projects),
  };
}

/**
 * The tool that lists projects. Nobody reviews this call, so it must say that it only reads, or be named for
 * that.
 */
function projectTool(tools: readonly ProviderToolDescriptor[]): ProviderToolDescriptor | undefined {
  const callable = tools.filter(({ inputSchema }) => !listOf(inputSchema.required).some(Boolean));
  return (
    callable.find(({ name, title, annotations }) =>
      LISTS_PROJECTS.test(annotations.readOnlyHint ? `${name} ${title}` : name),
    ) ??
    callable.find(
      ({ title, description, annotations }) =>
        annotations.readOnlyHint && /\bprojects?\b/i.test(`${title} ${description}`),
    )
  );
}

function extractMcpProjects(value: unknown): unknown[] {
  if (typeof value !== 'object' || value === null) return [];
  const { projects, values, content, text } = membersOf(value);
  // `values` is how Jira's own API pages them, and some servers pass that on.
  const listed = projects ?? values;
  if (Array.isArray(listed)) return listed;
  const told = contentText(content) || textOf(text);
  const data = parseJson(told);
  if (Array.isArray(data)) return data;
  if (isRecord(data)) return extractMcpProjects(data);
  const found = extractProjectsFromText(told);
  if (found.length > 0) return found;
  return (
    Object.values(value)
      .map(extractMcpProjects)
      .find(({ length }) => length > 0) ?? []
  );
}

function contentText(content: unknown): string {
  return listOf(content)
    .map((item) => textOf(membersOf(item).text))
    .join('\n');
}

export function extractProjectsFromText(text: string): JiraProject[] {
  return text
    .split(/\r?\n/)
    .map((line) => line.replace(/^\s*[-*•]\s*/, '').trim())
    .map((line) => {
      const [, name = line, key = null] = /^(.*)\(([A-Z][A-Z\d_-]{1,20})\)$/.exec(line) ?? [];
      return { key, name: name.trim(), url: null };
    })
    .filter(({ name }) => name);
}

export function formatJiraProjects(projects: readonly unknown[]): string {
  return projects.map((project) => `- ${projectLabel(project)}`).join('\n');
}

export function projectsSentence(projects: readonly JiraProject[]): string {
  return `Jira projects available to you: ${projects.map(projectLabel).join(', ')}. Reply with a project name or key to continue.`;
}

function projectLabel(project: unknown): string {
  if (typeof project === 'string') return project;
  const { name, key, id } = membersOf(project);
  return name && key ? `${name} (${key})` : textOf(name || key || id) || 'Unnamed project';
}
