/**
 * What the runtime has at hand once the profile is open. Route factories and other parts of the runtime name
 * the members they need: `({ rootDir, todos }: Pick<RuntimeServices, 'rootDir' | 'todos'>) => …`.
 */
export interface RuntimeServices {
  readonly environment: RuntimeEnvironment;
  /** The folder of everything the runtime keeps, whatever the profile. */
  readonly baseRootDir: string;
  /** The folder of the open profile. */
  readonly rootDir: string;
  readonly profileId: string;
  /** The runtime's own address, which authorisation callbacks come back to. */
  readonly serverOrigin: string;
  /** "desktop-" and the application's version. */
  readonly runtimeVersion: string;
}

export type RuntimeEnvironment = 'local' | 'test' | 'production';
