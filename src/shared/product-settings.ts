/** What stands in the shipped settings for all who use the application. Empty: there is none yet. */
export interface ProductSettings {
  website: string
  supportEmail: string
  /** Origin of the only pages that may ask for a payment. */
  paymentGateway: string
  /** Where these pages and what they load may come from, as names of hosts; `*` stands for any beginning. */
  paymentHosts: string[]
}
