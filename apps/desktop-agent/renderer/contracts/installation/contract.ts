/** Updates and the default browser. */
export interface InstallationContract {
  features: object;
}
