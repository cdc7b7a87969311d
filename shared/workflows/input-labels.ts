import { membersOf, textOf } from '../checks.ts';

/** What the user sees a field of a schema called: its title, else its name in words. */
export function inputLabel(name: string, schema: unknown): string {
  const words = (name || 'Input').replace(/([a-z0-9])([A-Z])/g, '$1 $2').replace(/[_-]+/g, ' ');
  return textOf(membersOf(schema).title) || words.charAt(0).toUpperCase() + words.slice(1);
}
