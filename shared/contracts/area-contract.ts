/**
 * What an area promises across process boundaries, written in its `shared/<area>/contract.ts`. It names only the
 * sections it has. What stands in no contract can be neither answered nor called.
 */
export interface AreaContract {
  /**
   * Host methods as pages call them on `orvanBrowser`, each with its plain result, without the promise:
   * `revealDownload(path: string): Done`.
   */
  readonly methods?: object;
  /** Events that the host pushes to pages, each with its payload: `notice: string`, `newTab: undefined`. */
  readonly events?: object;
  /**
   * Routes of the runtime, each as `{ query?, body?, progress?, result }` under its verb and path. `result` is every answer
   * but a plain `ApiFailure`. The path says which calls are the route's:
   *
   * - `GET /api/things`: just that, without a query string
   * - `GET /api/things?`: with or without one, whose names are those of `query`
   * - `POST /api/things/:id/close`: one segment is open, and a query string may follow
   * - `GET /api/things/*`: whatever begins so
   */
  readonly routes?: object;
  /** Members that the area's executors add to a `TaskExecution`, all optional. */
  readonly execution?: object;
  /** Members that it adds to a `PlannedTurn`, all optional. What the planner may have written is `unknown`. */
  readonly plan?: object;
  /** The same for a `PlannedTask`, and so for a `PendingTask`. */
  readonly task?: object;
}

/** The result of an operation that only says whether it worked. */
export interface Done {
  readonly ok: boolean;
}

/** The result of an operation that worked, with what it gives. */
export type Ok<Members> = { readonly ok: true } & Readonly<Members>;
