import { textOf } from '#shared/checks.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { parseMaybeJson } from '../utilities/text-utils.ts';

/** An email alone is no account: contacts and customers have one, too. */
const PROFILE_FIELDS = ['account_id', 'account_status', 'extended_profile'];

/** The lines of an account that a service answered as raw data, or the empty text. */
export function formatReadableJiraPayload(execution: TaskResult['execution'], fallback = ''): string {
  const text = textOf(execution?.outputText || execution?.message || fallback).trim();
  const profile = text && parseMaybeJson(text);
  if (!profile || !PROFILE_FIELDS.some((field) => profile[field])) return '';
  const shown = (field: string, missing = 'Unknown') => textOf(profile[field] || missing);
  return [
    `Name: ${shown('name')}`,
    `Email: ${shown('email')}`,
    `Status: ${shown('account_status', 'unknown')}`,
    `Nickname: ${shown('nickname')}`,
    `Account type: ${shown('account_type')}`,
    `Locale: ${shown('locale')}`,
    `Email verified: ${profile.email_verified === true ? 'yes' : 'no'}`,
  ].join('\n');
}
