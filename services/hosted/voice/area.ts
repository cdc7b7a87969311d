import { membersOf } from '#shared/checks.ts';
import type { AreaGuides } from '../ai/guides/guides.ts';
import { planningGuide } from '../ai/guides/planner/planner.ts';
import type { HostedArea } from '../area.ts';
import { browseGuide } from './browse-guide.ts';

export const guides: AreaGuides = {
  planConversationTurn: (question) =>
    membersOf(question.facts).entrySurface === 'auto_browse' ? browseGuide : planningGuide(question),
};

export function create(): HostedArea {
  return {};
}
