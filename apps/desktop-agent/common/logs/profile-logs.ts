import { join } from 'node:path';

import {
  appendLogLine,
  DEFAULT_ROTATION,
  deleteLog,
  type RotationLimits,
  readLogEnd,
} from './rotated-log.ts';

/** The logs of a profile, in the "data" folder of its own folder. */
export const PROFILE_LOGS = {
  action: 'action-log.jsonl',
  aiExchange: 'ai-exchange-log.jsonl',
  service: 'service-diagnostics.jsonl',
  resource: 'resource-diagnostics.jsonl',
} as const;

export type LogEntry<Fields extends object> = { timestamp: string } & Fields;
export type ActionLogEntry<Fields extends object = Record<string, unknown>> = {
  id: string;
} & LogEntry<Fields>;

/** What a command or agent turn did. */
export async function appendActionLog<Fields extends object>(
  profileFolder: string,
  fields: Fields,
  limits: Partial<RotationLimits> = {},
): Promise<ActionLogEntry<Fields>> {
  const now = Date.now();
  const id = `${now}-${Math.random().toString(36).slice(2, 8)}`;
  const entry = { id, timestamp: new Date(now).toISOString(), ...fields };
  await appendLogLine(logFile(profileFolder, 'action'), entry, {
    maximumBytes: bounded(limits.maximumBytes, DEFAULT_ROTATION.maximumBytes, 1024, 100 * 1024 * 1024),
    archiveCount: bounded(limits.archiveCount, DEFAULT_ROTATION.archiveCount, 1, 10),
  });
  return entry;
}

/** What passed between a turn and the AI. The writer leaves secrets out. */
export const appendAIExchangeLog = appenderOf('aiExchange');

/** Failed access to the hosted service, enrollment reports, page-load diagnostics. */
export const appendDiagnosticEvent = appenderOf('service');

/** Samples of what the application uses of the machine. */
export const appendResourceDiagnostic = appenderOf('resource');

/** The newest entries, oldest first. */
export function readRecentActionLog(profileFolder: string, limit?: number): Promise<ActionLogEntry[]> {
  return readLogEnd(logFile(profileFolder, 'action'), bounded(limit || undefined, 50, 1, 500));
}

export function clearActionLog(profileFolder: string): Promise<void> {
  return deleteLog(logFile(profileFolder, 'action'));
}

function appenderOf(log: keyof typeof PROFILE_LOGS) {
  return async <Fields extends object>(profileFolder: string, fields: Fields): Promise<LogEntry<Fields>> => {
    const entry = { timestamp: new Date().toISOString(), ...fields };
    await appendLogLine(logFile(profileFolder, log), entry);
    return entry;
  };
}

function logFile(profileFolder: string, log: keyof typeof PROFILE_LOGS): string {
  return join(profileFolder, 'data', PROFILE_LOGS[log]);
}

function bounded(value: unknown, fallback: number, least: number, most: number): number {
  const rounded = Math.round(Number(value ?? Number.NaN));
  return Number.isNaN(rounded) ? fallback : Math.min(Math.max(rounded, least), most);
}
