/** The blogs stand in the `integrations` area, among the other connections. */
export interface PublishingContract {
  features: object;
}
