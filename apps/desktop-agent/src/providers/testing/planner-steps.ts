// What the hosted planner and verifier of a task in a connected app may answer.
import type { JsonRecord } from '#shared/checks.ts';

export function call(name: string, args: JsonRecord = {}, summary = '') {
  return { status: 'tool_call', tool: { name }, arguments: args, summary };
}

export function done(message = 'Done.') {
  return { status: 'completed', message };
}

export const ACCEPTED = { result: { ok: true, acceptance: { accepted: true }, data: {} } };
