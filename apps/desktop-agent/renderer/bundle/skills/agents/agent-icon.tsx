import {
  BriefcaseBusiness,
  ChartColumn,
  Clapperboard,
  Cookie,
  FileSearch,
  Globe,
  type LucideIcon,
  Music,
  NotebookPen,
  PenLine,
  Plug,
  Share2,
  Sparkles,
  Users,
} from 'lucide-preact';
import './agent-icon.css';

const ICONS: Readonly<Record<string, LucideIcon>> = {
  notes: NotebookPen,
  spark: Sparkles,
  job: BriefcaseBusiness,
  social: Share2,
  research: FileSearch,
  jira: ChartColumn,
  movie: Clapperboard,
  mcp: Plug,
  cookies: Cookie,
  music: Music,
  career: BriefcaseBusiness,
  people: Users,
  website: Globe,
  writing: PenLine,
};

/** The picture of an agent. `color` is one of those that personal agents have. */
export function AgentAvatar({ icon = 'notes', color }: { readonly icon?: string; readonly color?: string }) {
  const Icon = (Object.hasOwn(ICONS, icon) && ICONS[icon]) || NotebookPen;
  return (
    <span className="agent-avatar" data-color={color} aria-hidden="true">
      <Icon />
    </span>
  );
}
