// What each operating system does its own way. The drivers know only this, so that the whole sequence of each can also
// run where the Linux package does.

export interface ReleaseSystem {
  /** Puts the application of a package into a folder, over an earlier one where there is one. */
  install(packageFile: string, folder: string): Promise<InstalledBuild>;
  /** The build that lies in such a folder already. */
  installed(folder: string): InstalledBuild;
  /** Makes a folder the home of whoever is started with these variables. */
  homeVariables(home: string): Readonly<Record<string, string>>;
  /** The desktop session of a process. 0 has no desktop. */
  sessionOf(pid: number): Promise<number>;
  /** What the system takes for the build's version. */
  versionOf(build: InstalledBuild): Promise<string>;
  /** Fails unless the build is as its maker signed it. */
  verifySignature(build: InstalledBuild): Promise<void>;
}

/** A packaged build that can be started. */
export interface InstalledBuild {
  /** All of it, inside the folder that it was installed to: the bundle on macOS. */
  readonly folder: string;
  /** The program and what it must be given first. Switches for the script runtime go between the two. */
  readonly program: string;
  readonly entry: readonly string[];
  /** Holds `release-config.json`. */
  readonly resourcesFolder: string;
  /** The code it runs, with its `package.json`. */
  readonly applicationFolder: string;
}
