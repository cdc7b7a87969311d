// The form on the page beside Ask: whether there is one, whether it is a job application, and the résumé for that.
import { errorMessage } from '#shared/coded-error.ts';
import { DOCUMENT_MAX_BYTES } from '#shared/documents/file-types.ts';
import type { FormKind } from '../../contracts/ask/suggestions.ts';
import type { ApiGlobal } from '../../contracts/globals/api.ts';
import type { HostBridge } from '../../contracts/globals/host.ts';

const PAGE_CHANGED = 'This application page changed. Reopen Ask and try again.';
const NOT_INSPECTED = 'Could not inspect the form. Try again.';
const JSON_BODY = { 'content-type': 'application/json' };

export interface FormPage {
  readonly viewId: string;
  readonly url: string;
}

export interface ApplicationFillSources {
  readonly api: Pick<ApiGlobal, 'json'>;
  readonly host: Pick<HostBridge, 'inspectPage' | 'getFormAssistance'> | undefined;
  /** The web page beside the open panel; never a private one. */
  readonly shownPage: () => FormPage | null;
  /** What is known of the form has changed. */
  readonly onChange: () => void;
}

/** What a step came to: the kind of form to fill in now, or why not, in words for the user. */
export type FillOutcome = { readonly fill?: 'form' | 'application'; readonly error?: string };

export function createApplicationFill({ api, host, shownPage, onChange }: ApplicationFillSources) {
  /** A new record for each page: a step that finds another one after a wait was overtaken. */
  let context: (FormPage & { kind?: FormKind }) | null = null;

  function current(): typeof context {
    const page = shownPage();
    return page && page.viewId === context?.viewId && page.url === context.url ? context : null;
  }

  function setKind(form: NonNullable<typeof context>, kind: FormKind | undefined): void {
    form.kind = kind;
    onChange();
  }

  /** Why the user's settings forbid filling; nothing when they allow it. */
  async function refusal(): Promise<string | undefined> {
    try {
      const settings = await host?.getFormAssistance?.();
      const isOn = !settings || (settings.enabled && settings.formFilling);
      return isOn ? undefined : 'Form filling is disabled in Autofill & Sign-in settings.';
    } catch {
      return "Couldn't load Autofill & Sign-in settings. Reopen Ask and try again.";
    }
  }

  async function evidenceOf({ viewId }: FormPage) {
    const evidence = await host?.inspectPage?.({ id: viewId });
    return evidence?.ok && evidence.formDetected && evidence.fields.length > 0 ? evidence : null;
  }

  /** Looks whether the page has a form: once for each page, unless `again`. Nothing leaves the machine for that. */
  async function refreshBrowserApplicationInspection({ again = false } = {}): Promise<void> {
    const [page, known] = [shownPage(), current()];
    if (known && (known.kind || !again)) return;
    const form = known ?? (page && { ...page });
    context = form;
    if (!form || (await refusal())) return;
    const evidence = await evidenceOf(form).catch(() => null);
    if (evidence && current() === form && !context?.kind) setKind(form, 'form');
  }

  /** Has the form classified. An application without a résumé is not filled yet: its chip asks for one. */
  async function prepareBrowserFormFill(): Promise<FillOutcome> {
    const form = current();
    if (!form?.kind) return { error: 'Reopen Ask on the form and try again.' };
    const obstacle = async () =>
      (await refusal()) ?? (current() === form ? undefined : 'The active page changed. Try again.');

    const evidence = await evidenceOf(form);
    let error = await obstacle();
    if (error) return { error };
    if (!evidence) {
      setKind(form, undefined);
      return { error: 'No fillable fields are visible. Open the form and try again.' };
    }
    const { inspection } = await api.json('/api/documents/inspect-form', {
      method: 'POST',
      headers: JSON_BODY,
      body: evidence,
    });
    const { documents } = inspection.eligible ? await api.json('/api/documents') : { documents: [] };
    error = await obstacle();
    if (error) return { error };
    if (!inspection.eligible) return { fill: 'form' };
    const hasResume = documents.some((saved) => saved.documentType === 'resume' && saved.current);
    setKind(form, hasResume ? 'application' : 'applicationWithoutResume');
    return hasResume ? { fill: 'application' } : {};
  }

  async function prepareBrowserApplicationFill(): Promise<FillOutcome> {
    const form = current();
    const error =
      (await refusal()) ?? (form?.kind === 'application' && current() === form ? undefined : PAGE_CHANGED);
    return error ? { error } : { fill: 'application' };
  }

  async function uploadBrowserApplicationResume(file: File | undefined): Promise<FillOutcome> {
    const form = current();
    if (!file || form?.kind !== 'applicationWithoutResume')
      return { error: 'This application page is no longer active. Reopen Ask and try again.' };
    if (file.size > DOCUMENT_MAX_BYTES) return { error: 'Choose a resume under 5 MB.' };
    const content = new Uint8Array(await file.arrayBuffer());
    const error = (await refusal()) ?? (current() === form ? undefined : PAGE_CHANGED);
    if (error) return { error };

    try {
      await api.json('/api/documents', {
        method: 'POST',
        body: { documentType: 'resume', filename: file.name, content },
      });
    } catch (failure) {
      return { error: errorMessage(failure) || 'Could not save the resume.' };
    }
    setKind(form, 'application');
    if (await refusal())
      return { error: 'The resume was saved. Form filling is now disabled in Autofill & Sign-in settings.' };
    if (current() !== form)
      return { error: 'The resume was saved. Return to the application page to auto-fill it.' };
    return { fill: 'application' };
  }

  const failingWith = (error: string) => (): FillOutcome => ({ error });
  return Object.freeze({
    formKind: () => current()?.kind,
    refreshBrowserApplicationInspection,
    prepareBrowserApplicationFill,
    prepareBrowserFormFill: () => prepareBrowserFormFill().catch(failingWith(NOT_INSPECTED)),
    uploadBrowserApplicationResume: (file?: File) =>
      uploadBrowserApplicationResume(file).catch(
        failingWith('Could not save the resume. Try a PDF, DOCX, or TXT file.'),
      ),
  });
}
