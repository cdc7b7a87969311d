import { expect, test } from 'vitest';
import { codexResumeCommand } from './codex-resume-command.ts';

const threadId = '0b1c2d3e-4f50-4a6b-8c7d-9e0f1a2b3c4d';
const onWindows = (folder: string) =>
  `Set-Location -LiteralPath '${folder}'; if ($?) { codex resume ${threadId} }`;

test.each([
  ['darwin', "/projects/it's", `cd '/projects/it'\\''s' && codex resume ${threadId}`],
  ['linux', 'work', ''],
  ['linux', '/projects\nrm -r x', ''],
  ['win32', "C:\\it's", onWindows("C:\\it''s")],
  ['win32', '\\\\host\\share\\’; calc; ‘‚‛', onWindows('\\\\host\\share\\’’; calc; ‘‘‚‚‛‛')],
  ['win32', '\\work', ''],
])('on %s the folder %j cannot leave its quotes', (platform, cwd, command) =>
  expect(codexResumeCommand({ threadId, taskId: 'task-0001', cwd }, platform)).toBe(command),
);
