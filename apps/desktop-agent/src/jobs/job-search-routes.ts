import { textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { type Documents, getResume, latestResumeSummary, saveResume } from '../documents/contract.ts';
import { withRequestCancellation } from '../execution/request-cancellation.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { queryOf } from '../runtime/route-target.ts';
import { runtimeLog } from '../runtime/runtime-log.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { JobSearchChat } from './conversation/job-search-chat.ts';
import { type PolicyReader, requirePreferenceLimits } from './preferences.ts';
import {
  acknowledgeJobSearchNotification,
  configureJobSearchSchedule,
  getJobSearchSchedule,
} from './schedule/schedule-store.ts';
import { wishesOfTask } from './wishes.ts';

const EVIDENCE_LIMIT = 128 * 1024;
const UPLOAD_LIMIT = 7 * 1024 * 1024;
const STREAM_TYPE = 'application/x-ndjson';

const SCHEDULE_REFUSED =
  'Could not save the schedule. Provide your background or a saved resume, job preferences, and daily, weekly, or off.';
const RESUME_REFUSED =
  'Could not read the resume. Use a text-based PDF, DOCX, or UTF-8 TXT under 5 MB and 30,000 characters. Scanned PDFs need OCR first.';

export interface JobSearchRouteTools {
  readonly rootDir: string;
  readonly productPolicy: PolicyReader;
  readonly chat: JobSearchChat;
  readonly inspectForm: Documents['inspectForm'];
  /** Asks for the product policy. A profile gets that with its first access, and nothing here works without it. */
  readonly requestPolicy: () => Promise<void>;
}

export function createJobSearchRouteHandler(tools: JobSearchRouteTools): RouteHandler {
  const { rootDir, productPolicy, chat, inspectForm, requestPolicy } = tools;

  const conversation = createRouteTable({
    async 'POST /api/job-search/chat'(request, reply) {
      const body = readJsonRequest(request);
      const begun = performance.now();
      const taskId = textOf(body.taskId).trim() || null;
      const logEnd = (event: string, facts: object, level?: 'error') => {
        const durationMs = Math.round(performance.now() - begun);
        runtimeLog.event({ event, taskId, durationMs, ...facts }, level);
      };
      runtimeLog.event({ event: 'job_search_route_start', taskId, choice: body.choice ?? null });

      const wantsStream = request.headers.accept?.includes(STREAM_TYPE) && request.onProgress !== undefined;
      try {
        await requestPolicy();
        const onProgress = wantsStream ? request.onProgress : undefined;
        const result = await withRequestCancellation(request.signal, () =>
          chat(body, { taskId, ...(onProgress && { onProgress }) }),
        );
        logEnd('job_search_route_complete', { ok: result.ok });
        sendJson(reply, 200, wantsStream ? { type: 'result', result } : result);
      } catch (error) {
        logEnd('job_search_route_error', { error: errorMessage(error) }, 'error');
        if (!wantsStream) throw error;
        sendJson(reply, 200, { type: 'error' });
      }
    },
    async 'POST /api/job-search/form-inspection'(request, reply) {
      const application = await inspectForm(readJsonRequest(request, EVIDENCE_LIMIT));
      sendJson(reply, 200, { ok: true, application });
    },
    async 'POST /api/job-search/notifications/ack'(request, reply) {
      await acknowledgeJobSearchNotification(rootDir, readJsonRequest(request).taskId);
      sendJson(reply, 200, { ok: true });
    },
  });

  const schedule = createRouteTable({
    async 'GET /api/job-search/schedule?'(request, reply) {
      const inputs = await wishesOfTask(rootDir, queryOf(request).get('taskId'));
      sendJson(reply, 200, { ok: true, ...(await getJobSearchSchedule(rootDir)), inputs });
    },
    async 'POST /api/job-search/schedule'(request, reply) {
      await requestPolicy();
      const limits = requirePreferenceLimits(productPolicy);
      const saved = await configureJobSearchSchedule(rootDir, readJsonRequest(request), limits);
      sendJson(reply, 200, { ok: true, ...saved });
    },
  });

  const resumes = createRouteTable({
    async 'GET /api/job-search/resume?'(request, reply) {
      const query = queryOf(request);
      if (query.get('view') !== '1') {
        return sendJson(reply, 200, { ok: true, resume: await latestResumeSummary(rootDir) });
      }
      const found = await getResume(rootDir, query.get('id') ?? undefined);
      const resume = found && {
        id: found.id,
        filename: found.filename,
        savedAt: found.savedAt,
        text: found.text,
      };
      return sendJson(reply, 200, { ok: true, resume });
    },
    async 'POST /api/job-search/resume?'(request, reply) {
      await requestPolicy();
      const resume = await saveResume(rootDir, readJsonRequest(request, UPLOAD_LIMIT), productPolicy);
      sendJson(reply, 200, { ok: true, resume });
    },
  });

  return async (request, reply) => {
    const refuse = (error: string) => Boolean(sendJson(reply, 400, { ok: false, error }));
    return (
      (await conversation(request, reply)) ||
      (await schedule(request, reply).catch(() => refuse(SCHEDULE_REFUSED))) ||
      resumes(request, reply).catch(() => refuse(RESUME_REFUSED))
    );
  };
}
