import { expect, test } from 'vitest';
import { withoutCredentials, withoutSignIn } from './typed-login.ts';

test.each([
  ['admin:secret@nas/my photos', 'nas/my photos'],
  ['admin:secret@nas:5000 is down', 'nas:5000 is down'],
  ['admin:sec ret@nas/my photos', 'nas/my photos'],
  ['admin:s@c ret@nas/my photos', 'nas/my photos'],
  ['https://admin:s@c ret@nas/my photos', 'https://nas/my photos'],
  ['ftp://admin:secret@nas/my photos', 'ftp://nas/my photos'],
  ['https://admin:sec/ret@nas is down', 'https://nas is down'],
  ['open admin:sec/ret@nas please', 'open nas please'],
  [
    'open localhost:3000/@me or https://site.example/@me',
    'open localhost:3000/@me or https://site.example/@me',
  ],
  ['npm:lodash@latest or app@next', 'npm:lodash@latest or app@next'],
  ['open me:se cret@nas', 'open nas'],
  ['try https://anna:my pass@nas.local/x', 'try https://nas.local/x'],
  ['https://nas:5000 is down, ask ann@example.com', 'https://nas:5000 is down, ask ann@example.com'],
  ['12:30 lunch with bob@example.com', '12:30 lunch with bob@example.com'],
])('of %j others learn %j', (text, told) => expect(withoutCredentials(text)).toBe(told));

test.each([
  ['mongodb://ada:secret@db.local/x - write this down', 'mongodb://ada:secret@db.local/x - write this down'],
  ['admin:secret@nas/my photos', 'admin:secret@nas/my photos'],
  ['https://me:sec/ret@nas/my photos', 'https://nas/my photos'],
  ['to:ann@example.com say hello', 'to:ann@example.com say hello'],
  ['todo:write to ann@example.com', 'todo:write to ann@example.com'],
])('of the message %j the agent gets %j', (text, told) => expect(withoutSignIn(text)).toBe(told));
