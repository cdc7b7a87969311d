import type { AreaContract, Ok } from '../contracts/area-contract.ts';

/** A blog to which content can be uploaded. */
export interface PublishingConnection {
  readonly id: string;
  readonly provider: string;
  readonly label: string;
  readonly destination: string;
}

/** A blog of the user's own, as it is stored. Its secrets are never told. */
export interface WordpressConnection {
  readonly label: string;
  readonly hosting: 'wordpress_com' | 'self_hosted';
  /** Of a blog on WordPress.com: its number or host name. */
  readonly siteId?: string;
  /** Of a blog elsewhere, with the folder that it is installed in. */
  readonly siteUrl?: string;
  readonly apiBase: string;
  readonly id: string;
}

export interface PublishingContract extends AreaContract {
  routes: {
    'GET /api/publishing/connections': { result: Ok<{ connections: readonly PublishingConnection[] }> };
    'GET /api/publishing/wordpress/connections': {
      result: Ok<{ connections: readonly WordpressConnection[] }>;
    };
    'POST /api/publishing/wordpress/connections': {
      body: {
        label: string;
        hosting: string;
        siteUrl?: string;
        siteId?: string;
        username?: string;
        applicationPassword?: string;
        accessToken?: string;
      };
      result: Ok<{ connection: WordpressConnection }>;
    };
    'DELETE /api/publishing/wordpress/connections': { body: { id: string }; result: Ok<object> };
  };
  execution: {
    wordpressPlan?: WordpressPlan | null;
  };
  task: {
    /** Whether it is published or kept as a draft. */
    status?: unknown;
    /** The address of the blog that the user named. */
    destinationUrl?: unknown;
  };
}

export interface SavedDraft {
  readonly id: string;
  readonly revision: string;
  readonly path: string;
  readonly title: string;
  readonly body: string;
  readonly html: string;
}

/** What a conversation keeps of the post that it was last about. */
export interface PostFacts {
  readonly document: Pick<SavedDraft, 'id' | 'revision' | 'path' | 'title'>;
  /** What it last put on a blog: `document` may have been refused since. */
  readonly published?: Pick<SavedDraft, 'title' | 'body'>;
}

/** A post that was prepared: what it says, and where it goes. */
export interface PreparedPost {
  readonly documentId: string;
  readonly revision: string;
  readonly connectionId: string;
  readonly connectionRevision: string;
  readonly status: string;
  readonly destination: string;
  readonly title: string;
  readonly path: string;
  readonly body: string;
  readonly format: string;
  /** What whoever approves it is told of posts like it that are on the blog, or may be. */
  readonly told: string;
  /** The part of it about one that had arrived. Empty without one: if one arrives before the approval, it is asked anew. */
  readonly toldOf: string;
}

/** What of it is published once it is approved. */
export type WordpressPlan = Pick<
  PreparedPost,
  'documentId' | 'revision' | 'connectionId' | 'connectionRevision' | 'status' | 'toldOf'
>;

/** A text that is to be published or put into an app, as a plan, an answer or a page gives it. */
export interface WrittenSource {
  readonly title?: string;
  readonly body?: string;
  readonly answer?: string;
  readonly content?: string;
  readonly format?: string;
  readonly sources?: unknown;
  /** Of a mail: who wrote it to whom. */
  readonly metadata?: unknown;
  /** A draft that was saved before. */
  readonly document?: SavedDraft;
  readonly media?: readonly unknown[];
  /** What is known of where it is from. */
  readonly kind?: string;
  readonly formattingAvailable?: boolean;
}

/** A picture that a document keeps on its way from one service to another. */
export interface ContentImageAsset {
  readonly kind: 'content_image';
  /** Both are the SHA-256 of the stored bytes. */
  readonly id: string;
  readonly sha256: string;
  readonly filename: string;
  readonly mimeType: string;
  readonly width: number;
  readonly height: number;
  readonly bytes: number;
  readonly originalBytes: number;
  readonly savedBytes: number;
  readonly lossless: true;
  readonly alt: string;
  /** The media reference, where the bytes would stand. */
  readonly fileContentBase64: string;

  // Once it is uploaded: its number and address there, and to which site of which account.
  readonly remoteId?: string;
  readonly remoteUrl?: string;
  readonly uploadedTo?: string;
}
