import { isFilledText, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { RouteAnswer, RouteAt } from '#shared/contracts/routes.ts';
import type {
  ReportAnswer,
  ReportButton,
  ResearchReportSources,
} from '../../../../contracts/tasks/answers/result-features.ts';

const NOT_CREATED = 'The report could not be created.';
const SUCCESS_SHOWN_MS = 1800;
const FAILURE_SHOWN_MS = 2400;

/** Saves a researched answer as a document. The pressed button tells how that goes, and recovers by itself. */
export function createResearchReportDownload(sources: ResearchReportSources) {
  const { apiRequest, getExecution, getTitle, saveReport, schedule = setTimeout } = sources;

  async function download(button: ReportButton): Promise<ReportAnswer> {
    const { source, message, sources: cited } = getExecution() ?? {};
    const recoverAfter = (delay: number, textContent: string | null) =>
      schedule(() => Object.assign(button, { textContent, disabled: false }), delay);
    if (source !== 'openai_web' || !isFilledText(message) || listOf(cited).length === 0) {
      button.textContent = 'Cited research required';
      recoverAfter(FAILURE_SHOWN_MS, 'Download report');
      return { ok: false, reason: 'cited_research_required' };
    }

    const label = button.textContent;
    button.disabled = true;
    button.textContent = 'Preparing report…';
    try {
      const report = await createReport(message, listOf(cited));
      const saved = await saveReport(report);
      if (!saved?.ok) throw new Error('The report could not be saved.');
      button.textContent = 'Report saved';
      button.title = `Saved to Downloads as ${saved.filename || report.filename || 'research-report.docx'}`;
      recoverAfter(SUCCESS_SHOWN_MS, label);
      return saved;
    } catch (failure) {
      const error = errorMessage(failure) || NOT_CREATED;
      button.textContent = 'Couldn’t save report';
      button.title = error;
      recoverAfter(FAILURE_SHOWN_MS, label);
      return { ok: false, error };
    }
  }

  async function createReport(content: string, cited: unknown[]) {
    const body = { title: getTitle() || 'Research report', content, sources: cited };
    const response = await apiRequest('/api/reports/docx', { method: 'POST', body });
    const { ok, data, mimeType, filename, error } = readReply(await response.text(), response.status);
    if (!response.ok || !ok || !data) throw new Error(textOf(error) || NOT_CREATED);
    return { data: textOf(data), mimeType: textOf(mimeType), filename: textOf(filename) };
  }

  return Object.freeze({ download });
}

function readReply(text: string, status: number) {
  try {
    return membersOf(JSON.parse(text || '{}') as Unread<RouteAnswer<RouteAt<'POST', '/api/reports/docx'>>>);
  } catch {
    throw new Error(text.trim().slice(0, 240) || `Report service returned HTTP ${status}.`);
  }
}
