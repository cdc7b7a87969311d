import type { AreaContract, Done } from '../contracts/area-contract.ts';

export const DOWNLOAD_STATES = ['progressing', 'completed', 'cancelled', 'interrupted'] as const;

export type DownloadAction = 'pause' | 'resume' | 'cancel' | 'retry';

/** How an interrupted download goes on: from where it stopped, or from the beginning. */
export const DOWNLOAD_RECOVERIES = ['resume', 'retry'] as const satisfies readonly DownloadAction[];

/** One file that a page downloaded, or that the application saved. */
export interface DownloadRecord {
  readonly id: string;
  /** The tab that began it. Only events carry it. */
  readonly sourceId?: string;
  readonly filename: string;
  readonly state: (typeof DOWNLOAD_STATES)[number];
  readonly receivedBytes: number;
  /** 0 while the size is unknown. */
  readonly totalBytes: number;
  readonly paused: boolean;
  /** Why it is interrupted, in a sentence; empty in every other state. */
  readonly reason: string;
  /** How the rest can be had; empty where nothing can bring it. */
  readonly recovery: (typeof DOWNLOAD_RECOVERIES)[number] | '';
  /** Empty unless it is completed. */
  readonly savePath: string;
  /** A web address without secrets, or the empty text. */
  readonly sourceUrl: string;
  /** ISO 8601. */
  readonly updatedAt: string;
}

/** How the saving of a file ended. */
export interface SavedFile extends Done {
  readonly path?: string;
  readonly filename?: string;
}

/** A DOCX file in base64. */
export interface ResearchReportFile {
  readonly data: string;
  readonly mimeType: string;
  readonly filename: string;
}

export interface DownloadsContract extends AreaContract {
  methods: {
    downloadTaskPdf(options: {
      readonly title: string;
      readonly landscape: boolean;
    }): Done & { readonly canceled?: boolean; readonly filePath?: string; readonly fileUrl?: string };
    saveResearchReport(report: ResearchReportFile): SavedFile;
    saveSocialImage(dataUrl: string, filename: string): SavedFile;
    saveGeneratedImage(bytes: Uint8Array, filename: string): SavedFile;
    /** Shows a saved file where it lies. */
    revealDownload(path: string): Done;
    /** The newest first. */
    getDownloads(options?: {
      readonly limit?: number;
    }): Done & { readonly entries: readonly DownloadRecord[] };
    /** This and `removeDownload` change only the list; the files stay. */
    clearDownloads(): Done;
    removeDownload(id: string): Done;
    controlDownload(id: string, action: DownloadAction): Done;
  };
  events: {
    download: DownloadRecord;
  };
}
