// What the Codex cards need of the system: a folder from the person, and their editor.
import { canonicalFolder, rememberCodexRepository } from '#common/codex-repository.ts';
import { membersOf } from '#shared/checks.ts';
import type { MethodResult } from '#shared/contracts/host.ts';
import { type ChosenRepository, type CodexSession, isCodexSession } from '#shared/integrations/codex.ts';
import type { Dialogs, PageView, System } from '#shell/types/index.ts';
import type { LocalProfile } from '../profile/local-profile.ts';

type Profile = Pick<LocalProfile, 'activeLocalProfileId' | 'activeProfileRoot'>;

const EDITOR_SESSIONS = 'vscode://openai.chatgpt/local/';
const CANCELED = { ok: false, canceled: true } as const;

/** Makes the dialog that chooses a repository. There is one at a time, for all windows. */
export function createCodexRepositoryPicker(dialogs: Pick<Dialogs, 'openFolder'>, profile: Profile) {
  let isOpen = false;

  return async function chooseCodexRepository(
    caller: Pick<PageView, 'window' | 'state'>,
  ): Promise<ChosenRepository> {
    if (isOpen) return { ok: false, message: 'Finish choosing a repository first.' };
    isOpen = true;
    try {
      const [profileId, rootDir] = [profile.activeLocalProfileId, profile.activeProfileRoot()];
      const isOvertaken = () => caller.state.closed || profile.activeLocalProfileId !== profileId;
      const chosen = await dialogs.openFolder({
        window: caller.window,
        title: 'Choose a repository for Codex',
        buttonLabel: 'Use repository',
      });
      if (!chosen) return CANCELED;
      const cwd = await canonicalFolder(chosen);
      if (isOvertaken()) return CANCELED;
      if (!cwd) return { ok: false, message: 'Choose a repository folder.' };
      await rememberCodexRepository(rootDir, cwd);
      return isOvertaken() ? CANCELED : { ok: true, cwd };
    } catch {
      return { ok: false, message: 'The repository folder is unavailable. Choose it again.' };
    } finally {
      isOpen = false;
    }
  };
}

/** Opens only a conversation that a saved task of the open profile names. Nothing else of the page's gets into the link. */
export function createCodexHandoff(
  system: Pick<System, 'openUrl'>,
  profile: Profile,
  isSaved: (session: CodexSession) => Promise<boolean>,
) {
  return async function openCodexInVSCode(request: CodexSession): Promise<MethodResult<'openCodexInVSCode'>> {
    const { taskId, threadId } = membersOf(request);
    const session = { taskId, threadId };
    const profileId = profile.activeLocalProfileId;
    if (!profileId || !isCodexSession(session))
      return { ok: false, message: 'This Codex session is unavailable.' };
    if (!(await isSaved(session)) || profile.activeLocalProfileId !== profileId) {
      return { ok: false, message: 'Return to the original Codex task to open this session.' };
    }
    const opened = await system.openUrl(EDITOR_SESSIONS + session.threadId).catch(() => null);
    if (opened?.ok) return { ok: true };
    return {
      ok: false,
      message:
        'VS Code could not open this session. Check that VS Code and the Codex extension are installed.',
    };
  };
}
