import { isFilledText, membersOf } from '#shared/checks.ts';
import {
  cookieSettingsPatch,
  cookieSettingsSnapshot,
  unknownCookieSites,
  type WrittenCookieSettings,
} from '#shared/privacy/cookie-settings.ts';
import type { AgentBrief } from '#shared/turns/execution.ts';
import type { CookieControlsTask, CookieTurnSources } from '../../contracts/skills/settings-agents.ts';
import { settingsAgentResult } from '../skills/contract.ts';
import { getCookieControlsStore } from './agent-settings/cookie-controls-store.ts';

const OPENING =
  "Tell me how to handle cookies and banners, and I'll update your settings. You can also use the controls beside this chat.";
const UNREACHABLE =
  "I couldn't reach the Cookies agent just now. Your settings are unchanged. Try again in a moment.";

const cookiesBrief = (): AgentBrief => ({
  agentName: 'Cookies',
  cookieControls: true,
  presentation: 'settings',
  brief: {
    title: 'Cookies',
    description: 'Manage cookie blocking and automatic responses to cookie banners across your tabs.',
    capabilities: [
      'Accepts or rejects cookie banners',
      'Controls which sites can use cookies',
      'Follows your policy and site rules',
    ],
  },
});

const speaker = () =>
  ({ action: 'cookie_controls', agentName: 'Cookies', agentBrief: cookiesBrief() }) as const;

export const cookieControlsTask: CookieControlsTask = {
  init:
    ({ startNewTask }) =>
    (agent, taskId) =>
      startNewTask('Cookies', '', {
        taskId,
        agentBrief: cookiesBrief(),
        execute: async () =>
          settingsAgentResult(OPENING, { ...speaker(), agentId: agent.id || 'orvanta.cookies' }),
      }),
  createTurn:
    (sources) =>
    async ({ message }, signal, { userMessageId }) => {
      const reply = await followInstruction(sources, message, signal, userMessageId).catch((failure) => {
        if (signal.aborted) throw failure;
        return null;
      });
      return settingsAgentResult(reply ?? UNREACHABLE, speaker(), reply !== null);
    },
};

/** Has an instruction interpreted and applies it. Gives the agent's reply, or null when there is none. */
async function followInstruction(
  { bridge, apiRequest }: CookieTurnSources,
  message: string,
  signal: AbortSignal,
  userMessageId: string | undefined,
): Promise<string | null> {
  if (!bridge?.getCookieControls || !bridge.updateCookieControls) return null;
  const told = await bridge.getCookieControls();
  const response = await apiRequest('/api/cookies/instruction', {
    method: 'POST',
    headers: userMessageId ? { 'x-orvan-user-message-id': userMessageId } : {},
    body: { message, current: cookieSettingsSnapshot(told) },
    signal,
  });
  const answer = await response.json();
  // The user may have used the controls meanwhile.
  const current = await bridge.getCookieControls();
  signal.throwIfAborted();
  const said: WrittenCookieSettings = membersOf(response.ok && answer.ok && answer.result);
  if (!isFilledText(said.reply)) return null;
  if (said.understood !== true) return said.reply;

  const patch = cookieSettingsPatch(told, current, said);
  const unknown = unknownCookieSites(said);
  const reply = unknown.length > 0 ? `${said.reply}\n\n${notKept(unknown)}` : said.reply;
  if (Object.keys(patch).length === 0) return reply;
  await bridge.updateCookieControls(patch);
  // The panel beside the conversation shows them.
  await Promise.resolve()
    .then(() => getCookieControlsStore().reload())
    .catch(() => undefined);
  return reply;
}

/** The reply when nothing was saved. The agent would take what it has answered for done. */
const notKept = (sites: readonly string[]) =>
  `Nothing was saved for ${sites.join(', ')}. Name a website by its address, like example.com.`;
