import { isThreadId } from '../turns/thread-id.ts';
import { hasUserInfo } from './web-url.ts';

export interface AgentDocumentAddress {
  agentId: string;
  /** The empty text when the address names no task. */
  taskId: string;
  url: string;
}

/** The address of an agent's page, opened at one of its tasks if one is given, or the empty text. */
export function agentDocumentUrl(agentId: unknown, taskId?: unknown): string {
  const agent = String(agentId ?? '');
  const task = String(taskId ?? '');
  if (!/^(?:orvanta|community)\.[a-z0-9][a-z0-9._-]{0,149}$/.test(agent)) return '';
  if (task && !isThreadId(task)) return '';
  return `orvanta://agents/${agent}${task && `?task=${encodeURIComponent(task)}`}`;
}

export function parseAgentDocumentUrl(value: unknown): AgentDocumentAddress | null {
  const text = String(value ?? '');
  // The parser would resolve these and hide that they were there.
  if (/(?:^|\/)(?:\.|%2e){1,2}(?:\/|$)/i.test(text)) return null;
  const url = URL.parse(text);
  if (url?.protocol !== 'orvanta:' || url.host !== 'agents' || url.hash || hasUserInfo(url)) return null;
  const agentId = onlySegment(url.pathname);
  const taskId = onlyTask(url.searchParams);
  if (agentId === null || taskId === null) return null;
  const canonical = agentDocumentUrl(agentId, taskId);
  return canonical ? { agentId, taskId, url: canonical } : null;
}

function onlySegment(path: string): string | null {
  const segment = path.match(/^\/([^/]+)$/)?.[1];
  if (!segment) return null;
  try {
    return decodeURIComponent(segment);
  } catch {
    return null;
  }
}

function onlyTask(query: URLSearchParams): string | null {
  const pairs = [...query];
  if (pairs.length === 0) return '';
  const [name, task] = pairs[0]!;
  return pairs.length === 1 && name === 'task' && task ? task : null;
}
