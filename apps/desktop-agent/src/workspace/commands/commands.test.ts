import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { copyFile, mkdir, rename, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { expect, test } from 'vitest';

import { ripgrepFolder } from '../../../../../tests/peers/ripgrep.ts';
import { fetchGitHubPullRequest } from '../github-pull-request.ts';
import { searchWorkspaceFiles } from '../read-files.ts';
import { openTestWorkspace } from '../testing.ts';
import { runReadOnlyWorkspaceCommand, runWorkspaceCommand } from './commands.ts';
import { tokenizeCommand } from './read-only-policy.ts';
import { executeFile } from './run-program.ts';

/** A repository, and programs of the test's own in front of the machine's. `evil` leaves a mark when it is started. */
async function openRepository() {
  const opened = await openTestWorkspace({ ORVAN_AI_BROKER_TOKEN: 'runtime-secret', OTHER: 'other-secret' });
  const { workspace, rootDir, opened: cwd } = opened;
  const bin = join(rootDir, 'bin');
  await mkdir(bin);
  workspace.env.PATH = [bin, ripgrepFolder, process.env.PATH].join(delimiter);
  const program = (name: string, script: string) =>
    writeFile(join(bin, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  await program('evil', `touch '${rootDir}/mark'`);
  await writeFile(join(cwd, 'a.txt'), 'needle --pre\n');
  const git = (...args: string[]) => execFileSync('git', args, { cwd, env: workspace.env, stdio: 'pipe' });
  git('init', '-q');
  await mkdir(join(cwd, '.git', 'hooks'), { recursive: true });
  git('add', 'a.txt');
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '-qm', 'First words');
  return {
    ...opened,
    cwd,
    bin,
    program,
    git,
    run: (command: string) => runReadOnlyWorkspaceCommand(workspace, { command, cwd }),
    wasEvilStarted: () => existsSync(join(rootDir, 'mark')),
  };
}

test('no reading command starts a program or reads beyond its folder', async () => {
  const { run, git, cwd, bin, outside, wasEvilStarted } = await openRepository();
  const escapes = {
    workspace_command_not_allowed: [
      ...['git grep -Oevil needle', 'git grep -nOevil needle', 'git grep --open-files=evil needle'],
      ...[
        'git log --grep -- -Oevil',
        'git diff --out=x',
        'git -c core.pager=evil log',
        'git blame --contents=exit/secret.txt a.txt',
      ],
      ...['git commit', 'git remote add a b', 'git log | evil', 'evil', 'pwd -P', 'ls -RL'],
      ...['rg -nL classified', 'rg --pre evil needle', 'rg -z needle', 'rg -nfexit/secret.txt'],
      ...['gh pr view -w', 'gh pr view --web=true', 'gh pr view -cw', 'gh pr view --jq env', 'gh pr merge'],
      ...[
        'gh run list -c -- --json name --jq env',
        'gh issue list -dRevil.example/a/b',
        'gh pr list --repo=git@evil.example:a/b',
      ],
      ...['gh pr view https://evil.example/a/b/pull/1', 'gh repo view github.com.evil.example/a/b'],
    ],
    workspace_command_path_not_allowed: [
      ...[
        'rg classified exit',
        'rg -e classified ..',
        `rg --files ${outside}`,
        'rg -g x classified exit/../outside',
      ],
      ...['ls exit/', 'git diff exit/secret.txt a.txt', 'git log -- ../outside'],
    ],
  };
  for (const [reason, commands] of Object.entries(escapes)) {
    for (const command of commands) expect(await run(command), command).toMatchObject({ reason });
  }

  // What the repository itself asks for does not run either.
  const inner = join(cwd, 'inner');
  git('clone', '-q', '.', inner);
  await writeFile(join(cwd, 'touched.txt'), 'same');
  git('add', 'inner', 'touched.txt');
  await utimes(join(cwd, 'touched.txt'), 1, 1);
  for (const [folder, name] of [
    [cwd, 'o=wn'],
    [inner, 'inner'],
  ] as const) {
    await writeFile(join(folder, '.gitattributes'), `*.txt diff=own filter=${name}`);
    await writeFile(join(folder, 'a.txt'), 'needle, other');
    for (const setting of ['diff.own.textconv', 'diff.own.command', 'core.fsmonitor', `filter.${name}.clean`])
      git('-C', folder, 'config', setting, 'evil');
  }
  git('config', 'filter.o=wn.required', 'true');
  await copyFile(join(bin, 'evil'), join(cwd, '.git', 'hooks', 'post-index-change'));
  const reads = [
    'git log -1 -p --format="%an: %s"',
    'git diff -U1',
    'git blame -L 1,1 a.txt',
    'git status -sb',
    'git grep -ni NEEDLE',
    'ls -la',
  ];
  const results = await Promise.all(reads.map(run));
  expect(results.filter(({ ok }) => !ok)).toEqual([]);
  expect(results[0]?.output).toContain('Ada: First words');
  expect(wasEvilStarted()).toBe(false);
  git('grep', '-nOevil', 'needle');
  expect(wasEvilStarted()).toBe(true);
});

test('git merges nothing anew to show a merge, with the program that the repository names for it', async () => {
  const { run, git, cwd, wasEvilStarted } = await openRepository();
  const commit = async (text: string) => {
    await writeFile(join(cwd, 'a.txt'), text);
    git('add', 'a.txt');
    git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '-qm', text);
  };
  git('checkout', '-qb', 'side');
  await commit('theirs');
  git('checkout', '-q', '-');
  await commit('ours');
  expect(() =>
    git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'merge', '-q', 'side'),
  ).toThrow();
  await commit('both');
  await writeFile(join(cwd, '.gitattributes'), '*.txt merge=own');
  git('config', 'merge.own.driver', 'evil');
  git('config', 'log.diffMerges', 'remerge');
  expect((await run('git show -m')).output).toContain('-theirs');
  expect(wasEvilStarted()).toBe(false);
  git('show', '-m');
  expect(wasEvilStarted()).toBe(true);
});

test('git reaches nothing above a working folder that is only a part of a repository', async () => {
  const { workspace, rootDir, cwd: top, git } = await openRepository();
  const cwd = join(top, 'part');
  await mkdir(cwd);
  await writeFile(join(cwd, 'b.txt'), 'TODO: /own');
  const run = (command: string) => runReadOnlyWorkspaceCommand(workspace, { command, cwd });
  for (const path of [':/', ':../a.txt', 'HEAD:a.txt', 'HEAD:./../a.txt', ':!/x']) {
    expect((await run(`git grep --untracked needle ${path}`)).reason, path).toBe(
      'workspace_command_path_not_allowed',
    );
  }
  expect((await run('git grep --untracked "TODO: /" -- :!*.md')).output).toBe('b.txt:TODO: /own');

  // Also where only that part was opened, without a word about the rest.
  await writeFile(join(top, 'a.txt'), 'needle, elsewhere');
  git('add', '.');
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '-qm', 'Both');
  for (const folder of [top, cwd]) await writeFile(join(folder, 'new.txt'), 'new');
  workspace.env.ORVAN_WORKSPACE_ROOTS = cwd;
  expect((await run('git status -s')).output).toBe('?? new.txt');
  expect((await run('git show --name-only --format=%s')).output).toBe('Both\n\nb.txt');
  await writeFile(join(cwd, 'b.txt'), 'changed');
  for (const question of ['git diff HEAD b.txt', 'git log --follow -p b.txt']) {
    expect((await run(question)).output, question).toContain('TODO: /own');
  }
  const asAda = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com'];
  const commit = () => {
    git('add', '.');
    git(...asAda, 'commit', '-qm', 'Next');
  };
  await mkdir(join(top, 'private'));
  await writeFile(join(top, 'private', 's.txt'), `${'the same\n'.repeat(20)}classified`);
  commit();
  await rename(join(top, 'private', 's.txt'), join(cwd, 'moved.txt'));
  await writeFile(join(cwd, 'moved.txt'), `${'the same\n'.repeat(20)}open`);
  commit();
  expect(git('log', '-p', '--follow', '--', 'part/moved.txt').toString()).toContain('classified');
  const moved = await run('git log -p --follow moved.txt');
  expect(moved.output).toContain('+open');
  expect(moved.output).not.toContain('classified');

  git('checkout', '-qb', 'side', 'HEAD~1');
  await writeFile(join(top, 'a.txt'), 'theirs');
  commit();
  git('checkout', '-q', '-');
  git(...asAda, 'merge', '-q', '--no-commit', '--no-ff', 'side');
  await writeFile(join(top, 'a.txt'), 'classified');
  await writeFile(join(cwd, 'b.txt'), 'merged');
  commit();
  expect(git('-C', 'part', 'show', '--relative', '--no-renames').toString()).toContain('classified');
  const merge = await run('git show --no-renames');
  expect(merge).toMatchObject({ ok: true, output: expect.stringContaining('Next') });
  expect(merge.output).not.toContain('classified');
  for (const question of ['git log -p --relative=private', 'git show --relative=private/']) {
    expect(await run(question), question).toMatchObject({ reason: 'workspace_command_not_allowed' });
  }

  // Every file of the repository has an id, and four digits of it are enough.
  for (const name of ['HEAD^{tree}', 'HEAD:a.txt']) {
    const question = `git show ${git('rev-parse', name).toString().slice(0, 8)}`;
    expect(spawnSync(question, { cwd, shell: true }).stdout.length).toBeGreaterThan(0);
    expect((await run(question)).message).toContain('HEAD:./file');
  }
  git(...asAda, 'tag', '-a', 'kept', '-m', 'One file', 'HEAD:a.txt');
  expect((await run('git show kept')).message).toContain('HEAD:./file');
  expect(await run('git show HEAD:./b.txt')).toMatchObject({ ok: true, output: 'merged' });

  git('init', '-q', rootDir);
  const ofProfile = await runReadOnlyWorkspaceCommand(workspace, { command: 'git status' });
  expect(ofProfile.message).toContain('not a git repository');
});

test('a repository that somebody packed leads git to no file outside the opened folder', async () => {
  const { workspace, run, git, cwd, outside } = await openRepository();
  const other = join(outside, 'other');
  git('clone', '-q', '.', other);
  await writeFile(join(other, 'secret.txt'), 'classified');
  const commit = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '-qm'];
  execFileSync('git', ['-C', other, 'add', '.']);
  execFileSync('git', ['-C', other, ...commit, 'Secret']);
  const theirs = execFileSync('git', ['-C', other, 'rev-parse', 'HEAD']).toString().trim();
  await mkdir(join(cwd, 'mine'));
  await writeFile(join(cwd, 'mine', 'secret.txt'), 'mine');
  git('add', 'mine');
  git(...commit, 'Mine');

  const own = join(cwd, '.git');
  const [kept, objects] = [join(outside, 'kept'), join(own, 'objects')];
  const traps: Record<string, [set: () => unknown, unset: () => unknown, command?: string]> = {
    'a working tree elsewhere': [
      () => git('config', 'core.worktree', outside),
      () => git('config', '--unset', 'core.worktree'),
      'git diff',
    ],
    'another repository': [
      async () => {
        await rename(own, kept);
        await writeFile(own, `gitdir: ${join(other, '.git')}`);
      },
      async () => {
        await rm(own);
        await rename(kept, own);
      },
      'git show HEAD:secret.txt',
    ],
    "another repository's settings and objects": [
      () => writeFile(join(own, 'commondir'), join(other, '.git')),
      () => rm(join(own, 'commondir')),
    ],
    'borrowed objects': [
      () => writeFile(join(objects, 'info', 'alternates'), join(other, '.git', 'objects')),
      () => rm(join(objects, 'info', 'alternates')),
      `git show ${theirs}`,
    ],
    'a link in the place of a list': [
      () => symlink(join(outside, 'secret.txt'), join(own, 'shallow')),
      () => rm(join(own, 'shallow')),
    ],
    'a link in the place of a folder': [
      async () => {
        await rm(join(cwd, 'mine'), { recursive: true });
        await symlink(outside, join(cwd, 'mine'));
      },
      () => rm(join(cwd, 'mine')),
      'git grep -n classified',
    ],
    'a list of revisions to pass over': [
      () => git('config', 'blame.ignoreRevsFile', join(outside, 'secret.txt')),
      () => git('config', '--unset', 'blame.ignoreRevsFile'),
      'git blame a.txt',
    ],
    'a link in the place of a remote': [
      async () => {
        await mkdir(join(own, 'branches'), { recursive: true });
        await symlink(join(outside, 'secret.txt'), join(own, 'branches', 'x'));
      },
      () => rm(join(own, 'branches', 'x')),
      'git remote get-url x',
    ],
    'a link in the place of what a rebase has done': [
      async () => {
        await mkdir(join(own, 'rebase-merge'));
        await writeFile(join(own, 'rebase-merge', 'interactive'), '');
        await symlink(join(outside, 'secret.txt'), join(own, 'rebase-merge', 'done'));
      },
      () => rm(join(own, 'rebase-merge'), { recursive: true }),
      'git status',
    ],
    "another repository's remotes": [
      () => git('config', 'include.path', join(other, '.git', 'config')),
      () => git('config', '--unset', 'include.path'),
      'git remote -v',
    ],
    'a list of attributes': [
      () => git('config', 'core.attributesFile', join(outside, 'attributes')),
      () => git('config', '--unset', 'core.attributesFile'),
      'git diff HEAD~1 HEAD',
    ],
    'another repository in the place of a submodule': [
      async () => {
        await mkdir(join(cwd, 'sub'));
        await writeFile(join(cwd, 'sub', '.git'), `gitdir: ${join(other, '.git')}`);
        await writeFile(join(cwd, '.gitmodules'), '[submodule "sub"]\n\tpath = sub\n\turl = ./sub\n');
        git('update-index', '--add', '--cacheinfo', `160000,${theirs},sub`);
        git('config', 'submodule.sub.active', 'true');
        git('config', 'submodule.recurse', 'true');
      },
      () => {},
      'git grep --cached -h classif',
    ],
  };
  await writeFile(join(outside, 'a.txt'), 'classified');
  await writeFile(join(outside, 'attributes'), '* classified!@');
  execFileSync('git', ['-C', other, 'remote', 'add', 'up', 'https://ada:classified@git.example/a']);
  for (const [trap, [set, unset, command = 'git log -p']] of Object.entries(traps)) {
    await set();
    // The trap works where nothing is done against it.
    const { stdout, stderr } = spawnSync(command, { cwd, env: workspace.env, shell: true });
    expect(`${stdout}${stderr}`, trap).toContain('classified');
    const result = await run(command);
    expect(JSON.stringify(result), trap).not.toContain('classified');
    await unset();
  }

  // Of a working tree that the person has made there, git knows on both sides.
  const tree = join(cwd, 'tree');
  execFileSync('git', ['-C', other, 'worktree', 'add', '-q', tree], { stdio: 'pipe' });
  const ofTree = await runReadOnlyWorkspaceCommand(workspace, {
    command: 'git log -1 --format=%s',
    cwd: tree,
  });
  expect(ofTree).toMatchObject({ ok: true, output: 'Secret' });
});

test('gh is asked about repositories on GitHub', async () => {
  const { run, program } = await openRepository();
  await program('gh', 'echo "$@"');
  for (const words of ['pr list -R acme/web', 'repo view github.com/acme/web', 'pr view ada:fix/a/b']) {
    expect((await run(`gh ${words}`)).output).toBe(words);
  }
});

test.skipIf(!ripgrepFolder)('a search takes its query as text, and follows no link', async () => {
  const { workspace, cwd, run } = await openRepository();
  const search = (query: string) => searchWorkspaceFiles(workspace, { query, cwd });
  expect((await search('--pre')).matches).toEqual([`${join(cwd, 'a.txt')}:1:8:needle --pre`]);
  expect(await search('classified')).toMatchObject({ ok: true, message: 'No matching text was found.' });
  expect((await run('rg -n "needle|classified"')).reason).toBe('workspace_command_not_allowed');
  expect((await run('rg -n -e needle -e classified')).output).toBe('a.txt:1:needle --pre');
});

test('a search finds the same on a machine without the program for it', async () => {
  const { workspace, cwd, bin } = await openRepository();
  workspace.env.PATH = bin;
  await mkdir(join(cwd, 'letters'));
  await writeFile(join(cwd, 'letters', 'ben.md'), 'Dear Ben,\nno needle here\n');
  const search = (query: string, glob?: string) => searchWorkspaceFiles(workspace, { query, glob, cwd });
  const inLetter = `${join(cwd, 'letters', 'ben.md')}:2:4:no needle here`;
  expect((await search('needle')).matches).toEqual([`${join(cwd, 'a.txt')}:1:1:needle --pre`, inLetter]);
  expect((await search('needle', '*.md')).matches).toEqual([inLetter]);
  expect(await search('classified')).toMatchObject({ ok: true, message: 'No matching text was found.' });
});

test('a command text is split as a shell would split it', () => {
  expect(tokenizeCommand(`ab"c d"e '' 'a\\b' "q\\"" x\\ y \\`)).toEqual([
    'abc de',
    'a\\b',
    'q"',
    'x y',
    '\\',
  ]);
  expect(() => tokenizeCommand('git log "open')).toThrow('unclosed quote');
});

test('any other command needs approval each time, and a sandbox that gets none of the runtime’s variables', async () => {
  const { workspace, permissions, cwd, bin, program, wasEvilStarted } = await openRepository();
  await program('sandbox-exec', 'echo "$@"; env');
  const command = { program: 'evil', args: ['a b'], cwd };
  const on = (platform: NodeJS.Platform) =>
    runWorkspaceCommand({ ...workspace, platform, sandboxExec: join(bin, 'sandbox-exec') }, command);
  // Nobody is asked to approve what cannot run.
  expect(await on('linux')).toMatchObject({ reason: 'workspace_sandbox_unavailable' });
  const asked = await on('darwin');
  expect(asked.permission?.label).toBe('Run evil "a b" in opened');
  const approve = () => permissions.grantPermission(asked.permission!, { consumeOnUse: true });

  expect(wasEvilStarted()).toBe(false);
  await approve();
  const output = String((await on('darwin')).output);
  expect(output).toContain('(deny network*)\n(deny file-write*)');
  expect(output).toContain(`(allow file-read* file-write* (subpath "${cwd}"))`);
  expect(output).not.toContain('secret');
  expect(existsSync(/^TMPDIR=(.+)$/m.exec(output)![1]!)).toBe(false);
});

test('a program that hangs or floods is stopped, and none gets the runtime’s token', async () => {
  const { workspace, cwd, program } = await openRepository();
  await program('hang', 'sleep 600');
  await expect(executeFile('hang', [], cwd, { ...workspace, timeoutMs: 50 })).rejects.toThrow(
    'took too long',
  );
  await expect(executeFile('yes', [], cwd, workspace)).rejects.toThrow('more than 256 KB');
  expect((await executeFile('env', [], cwd, workspace)).output).not.toContain('runtime-secret');
});

test('a pull request is summed up from what the client prints', async () => {
  const { workspace, program } = await openRepository();
  const checks = '[{"conclusion":"SUCCESS"},{"state":"failure"},{"conclusion":"SUCCESS"}]';
  const fields = `"number":42,"isDraft":true,"state":"OPEN","headRefName":"a","baseRefName":"b","statusCheckRollup":${checks}`;
  await program('gh', `echo '{${fields},"url":"'$3'"}'`);
  const fetch = (pr: string) => fetchGitHubPullRequest(workspace, { pr });
  expect((await fetch('acme/web#42')).message).toBe(
    'PR #42: Untitled pull request\nOPEN · draft · a → b\n0 files, +0/-0 · 2 success, 1 failure\nhttps://github.com/acme/web/pull/42',
  );
  expect(await fetch('https://evil.example/acme/web/pull/42')).toMatchObject({
    reason: 'github_pr_required',
  });
  expect(await fetch('42')).toMatchObject({ reason: 'github_repository_required' });
});
