import type { AreaContract, Done } from '../contracts/area-contract.ts';

/** How the saving of a file ended. */
export interface SavedFile extends Done {
  readonly path?: string;
  readonly filename?: string;
}

export interface DownloadsContract extends AreaContract {
  methods: {
    downloadTaskPdf(options: {
      readonly title: string;
      readonly landscape: boolean;
    }): Done & { readonly canceled?: boolean; readonly fileUrl?: string };
    saveResearchReport(report: unknown): SavedFile;
    saveSocialImage(dataUrl: string, filename: string): SavedFile;
    saveGeneratedImage(bytes: Uint8Array, filename: string): SavedFile;
    /** Shows a saved file where it lies. */
    revealDownload(path: string): Done;
  };
}
