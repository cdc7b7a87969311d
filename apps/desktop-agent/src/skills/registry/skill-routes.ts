import { errorCode, errorMessage } from '#shared/coded-error.ts';
import { answerWith } from '../../routes/answer-bad-request.ts';
import { readJsonRequest } from '../../runtime/body-readers.ts';
import type { RouteTable } from '../../runtime/route-table.ts';
import { sendJson } from '../../runtime/send-json.ts';
import type { AutomationClient } from '../hosted/automation-client.ts';
import { installLocalSkill } from './local-skills.ts';
import { DESKTOP_UPDATE_REQUIRED, type SkillPackages } from './packages.ts';
import { type Registry, summarizeSkill } from './registry.ts';

export function skillRoutes(rootDir: string, registry: Registry): RouteTable {
  return {
    'GET /api/skills': async (_request, reply) =>
      sendJson(reply, 200, { ok: true, registry: await registry.listKnownSkills() }),
    'POST /api/skills/install': answerWith('The skill could not be installed.', async ({ path }) => {
      const installed = await installLocalSkill(rootDir, path);
      return { ...installed, skill: summarizeSkill(installed.skill) };
    }),
  };
}

export function skillCatalogRoutes(client: AutomationClient, packages: SkillPackages): RouteTable {
  const unavailable = 'The skill catalog is unavailable.';
  return {
    'POST /api/skills/search': answerWith(unavailable, async (wanted) => ({
      packages: await client.searchSkillCatalog(wanted),
    })),
    async 'POST /api/skills/install-catalog'(request, reply) {
      const { id } = readJsonRequest(request);
      try {
        const envelope = await client.downloadSkillPackage(id);
        if (!envelope) throw new Error(unavailable);
        sendJson(reply, 200, { ok: true, installed: await packages.installDownloadedSkillPackage(envelope) });
      } catch (error) {
        const reason = errorCode(error) || 'skill_install_failed';
        sendJson(reply, reason === DESKTOP_UPDATE_REQUIRED ? 409 : 400, {
          ok: false,
          reason,
          error: errorMessage(error),
        });
      }
    },
  };
}
