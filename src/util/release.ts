/** What the build tells the service worker about the release that it belongs to. All paths begin with "/". */

export interface Release {
  app: string
  /** Tells two builds of one version apart. */
  build: string
  /** Stored at installation: the app's page and all that it can load. */
  precache: string[]
  /** Stored at first use. */
  onDemand: string[]
  /** Other people's files keep their names from one release to the next; their SHA-256 begins with these digits. */
  vendor: Record<string, string>
  /** Of those: the ones stored at installation, and the large ones that follow it. */
  vendorPrecache: string[]
  heavyVendor: string[]
}
