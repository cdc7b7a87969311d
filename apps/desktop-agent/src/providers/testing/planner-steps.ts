// What the hosted planner and verifier of a task in a connected app may answer.
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';

export function call(name: string, args: JsonRecord = {}, summary = '') {
  return { status: 'tool_call', tool: { name }, arguments: args, summary };
}

export function done(message = 'Done.') {
  return { status: 'completed', message };
}

export const ACCEPTED = { result: { ok: true, acceptance: { accepted: true }, data: {} } };

/** A planner that makes one call, and answers with what it gave. */
export function answersWith(tool: string) {
  return ({ facts }: { readonly facts: unknown }) => {
    const [made] = listOf(membersOf(facts).transcript);
    return { result: { ok: true, ...(made ? done(textOf(membersOf(made).result)) : call(tool)) } };
  };
}
