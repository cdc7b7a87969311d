import { randomInt } from 'node:crypto';

const LENGTH = 24;
/** The characters of a password, by kind, without those that look alike. */
const GROUPS = ['ABCDEFGHJKLMNPQRSTUVWXYZ', 'abcdefghijkmnopqrstuvwxyz', '23456789', '!@#$%*-_'];
const ALPHABET = GROUPS.join('');

/** A new strong password with something of every kind that sites ask for. */
export function generatePassword(): string {
  const pick = (characters: string) => characters.charAt(randomInt(characters.length));
  const password = GROUPS.map(pick);
  while (password.length < LENGTH) password.push(pick(ALPHABET));
  for (let last = password.length - 1; last > 0; last -= 1) {
    const other = randomInt(last + 1);
    [password[last], password[other]] = [password[other] ?? '', password[last] ?? ''];
  }
  return password.join('');
}
